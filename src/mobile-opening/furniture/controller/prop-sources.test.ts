import { expect, test } from "vitest";
import { DOT_DEFINITIONS } from "../dots/dot-entry.ts";
import { boxRoom } from "../testing/box-room.ts";
import type { FurnitureAction } from "../world/furniture-action.ts";
import { fetchProps, PROP_SOURCES } from "./prop-sources.ts";
import type { PropHost, PropSource, RoomProp } from "./room-prop.ts";

test("every kind of dot has its row, but for the resident's and the one that is never offered", () => {
  const routed = PROP_SOURCES.flatMap(({ kinds }) => kinds);
  const others = DOT_DEFINITIONS.map(({ kind }) => kind).filter((kind) => !routed.includes(kind));
  expect(others).toEqual(["chair", "plant", "sofa", "bed", "inspect"]);
});

test("a room gets the props that it wants and that arrive, each for the kinds of its row only", async () => {
  const offered = ["lamp", "radio", "curtain"].map((kind) => ({ kind }) as FurnitureAction);
  class Lamp {
    readonly #offered = offered;
    actions() {
      return this.#offered;
    }
    dispose() {
      this.#offered.length = 0;
    }
  }
  const load = async () => () => new Lamp() as unknown as RoomProp;
  const sources: PropSource[] = [
    { kinds: ["radio"] },
    { kinds: ["curtain"], wanted: () => false, load },
    { kinds: ["curtain"], wanted: () => true, load: () => Promise.reject(new TypeError()) },
    { kinds: ["lamp"], wanted: () => true, load },
  ];
  const makers = await fetchProps(boxRoom().world, sources);
  const props = makers.map((create) => create({} as PropHost)!);
  expect(props.flatMap((prop) => prop.actions())).toEqual([{ kind: "lamp" }]);
  props[0].dispose();
  expect(offered).toEqual([]);
});
