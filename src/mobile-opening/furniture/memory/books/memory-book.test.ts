import { type Mesh, type MeshBasicMaterial, Texture } from "three";
import { expect, it } from "vitest";
import { bookAction } from "../testing/desk.ts";
import { createMemoryBookProp } from "./memory-book.ts";

function album() {
  const waiting: (() => void)[] = [];
  const released: string[] = [];
  const book = createMemoryBookProp(bookAction("album"), {
    imageLoader(name, onLoad) {
      const texture = Object.assign(new Texture(), { name });
      texture.addEventListener("dispose", () => released.push(name));
      waiting.push(() => onLoad(texture));
    },
  });
  const arrive = () => waiting.splice(0).map((deliver) => deliver());
  book.setEntries([..."0123456"].map((src) => ({ src })));
  return { book, arrive, released };
}

it("swaps the leaf's picture while it faces away", () => {
  const { book, arrive } = album();
  const [page, hinge] = book.group.children.slice(-2);
  const shown = () =>
    [page, hinge.children[0]].map(
      (mesh) => ((mesh as Mesh).material as MeshBasicMaterial).map?.name,
    );
  const pass = (frames: number) =>
    Array.from({ length: frames }, () => book.update(2, { open: true }));
  arrive();
  expect([book.setPage(0), book.setPage(0.5), book.setPage(1), book.setPage(2)]).toEqual([
    false,
    false,
    true,
    false,
  ]);
  pass(3);
  expect(shown()).toEqual(["1", "0"]);
  pass(1);
  expect(shown()).toEqual(["1", "1"]);
  expect(hinge.rotation.x).toBeGreaterThan(2.5);
  pass(4);
  expect([book.snapshot().flipping, hinge.visible, hinge.rotation.x]).toEqual([false, false, 0]);
});

it("keeps three pictures, and releases every other once, however late it comes", () => {
  const { book, arrive, released } = album();
  arrive();
  for (const page of [2, 4]) book.setPage(page, { animate: false });
  arrive();
  expect([book.snapshot().loadedPages, released]).toEqual([
    [3, 4, 5],
    ["0", "1", "2"],
  ]);
  book.setPage(5);
  book.dispose();
  book.dispose();
  arrive();
  expect(released.slice(3).sort()).toEqual(["3", "4", "5", "6"]);
});
