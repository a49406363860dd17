import type { Mesh } from "three";
import { expect, it, vi } from "vitest";
import { testDevice } from "../testing/device.ts";
import { reviewedWorld } from "../testing/reviewed-world.ts";
import { WINDOW } from "./curtain-window.ts";
import { createHomeCurtain } from "./home-curtain.ts";

const KEY = "marquil-curtain-v1:studio-window-1118";
const record = (fields: object) =>
  JSON.stringify({ version: 1, roomKey: "studio", sourceInstance: -1118, open: 0.4, ...fields });

async function hang(stored?: string) {
  const world = await reviewedWorld("studio");
  const { texts, storage } = testDevice();
  if (stored) texts.set(KEY, stored);
  const onError = vi.fn();
  const curtain = createHomeCurtain({ world, storage, onError });
  return {
    world,
    texts,
    storage,
    onError,
    curtain,
    window: world.model.getObjectByName(WINDOW.node) as Mesh,
  };
}

it("eases to the opening that it stores, and rests while its window is cut away", async () => {
  const { curtain, texts, window, world } = await hang();
  expect(createHomeCurtain({ world }).snapshot().reason).toBe("unverified-window");
  expect([curtain.setOpen(7), texts.get(KEY), curtain.actions[0].label]).toEqual([
    true,
    record({ open: 1 }),
    "合上纱帘",
  ]);
  curtain.update(5);
  expect(curtain.snapshot().open).toBeCloseTo(0.528, 3);
  window.visible = false;
  expect([curtain.update(0.1), curtain.update(0.1), curtain.actions.length]).toEqual([
    true,
    false,
    1,
  ]);
  window.visible = true;
  for (let frame = 0; frame < 12; frame++) curtain.update(0.1);
  expect(curtain.snapshot()).toMatchObject({ open: 1, moving: false });
  const { min, max } = (curtain.root.children[0] as Mesh).geometry.boundingBox!;
  expect(max.z - min.z).toBeCloseTo(0.18);
  expect(max.x).toBeLessThan(1.955);
});

it.each([record({ open: 1.5 }), record({ version: 2 }), record({}).padEnd(1025), "{"])(
  "leaves an unreadable record alone and offers nothing (%#)",
  async (stored) => {
    const { curtain, texts, onError } = await hang(stored);
    expect([curtain.actions, curtain.setOpen(1), texts.get(KEY), curtain.root.parent]).toEqual([
      [],
      false,
      stored,
      null,
    ]);
    expect(onError.mock.calls).toEqual([["窗帘状态暂时无法读取，原记录保留"]]);
  },
);

it("doesn't move for a full store, over another page's record, or in a changed window", async () => {
  const { curtain, texts, storage, onError, window } = await hang(record({}));
  vi.spyOn(storage, "setItem").mockImplementation(() => {
    throw new Error("full");
  });
  expect(curtain.setOpen(1)).toBe(false);
  texts.set(KEY, record({ open: 0.9 }));
  expect(curtain.setOpen(1)).toBe(false);
  expect(curtain.snapshot()).toMatchObject({ open: 0.4, targetOpen: 0.4 });
  window.geometry.attributes.position.needsUpdate = true;
  expect([curtain.available, curtain.available, curtain.root.visible]).toEqual([
    false,
    false,
    false,
  ]);
  expect(onError.mock.calls.flat()).toEqual([
    "窗帘未保存，请重试",
    "窗帘状态已更新，请重新打开空间",
    "窗边状态已变化，请重新打开空间",
  ]);
});
