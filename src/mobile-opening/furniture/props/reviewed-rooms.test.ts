import { BoxGeometry, Mesh } from "three";
import { expect, it } from "vitest";
import { OPEN_BOOK } from "../../../../sample-world/rooms/reviewed.ts";
import { getMemoryObjectActions } from "../memory/books/memory-actions.ts";
import { getSoundObjectActions } from "../sound/sound-pilots.ts";
import type { FurnitureWorld } from "../world/furniture-world.ts";
import { getObjectActions } from "../world/object-focus.ts";
import { verifiedObject } from "./prop-scene.ts";
import { reviewedWorld } from "./testing/reviewed-world.ts";

const kinds = (world: FurnitureWorld) =>
  [getObjectActions, getMemoryObjectActions, getSoundObjectActions]
    .flatMap((find) => find(world))
    .map(({ kind }) => kind);

it.each([
  ["studio", ["photo", "graffiti", "album", "guestbook"]],
  ["records", ["digital-album", "gramophone"]],
  ["cafe", ["album", "guestbook", "cd-player"]],
  ["study", ["computer"]],
] as const)("the sample %s passes the proofs of its props", async (key, expected) => {
  const world = await reviewedWorld(key);
  expect(kinds(world)).toEqual(expected);
  expect(verifiedObject(world, OPEN_BOOK) !== undefined).toBe(key === "study");
});

const bar = ({ model }: FurnitureWorld) => model.getObjectByName("Instance_14_atlas_01")!;
const barRow = ({ storyObjects }: FurnitureWorld) =>
  storyObjects.find(({ sourceInstance }) => sourceInstance === 14)!;
const barItem = ({ furniture }: FurnitureWorld) => furniture.find(({ key }) => key === "14")!;
const cup = () => new Mesh(new BoxGeometry(0.05, 0.05, 0.05).translate(-1.03, 1.07, 1.6));

it.each<[string, (world: FurnitureWorld) => unknown, string[]]>([
  ["its root has moved", ({ root }) => root.translateX(0.001), []],
  ["its bar is another asset", (world) => Object.assign(barRow(world), { assetId: "other" }), []],
  ["its bar stands 4 mm off", (world) => bar(world).translateZ(0.004), ["cd-player"]],
  [
    "its bar is measured 2 cm off",
    (world) => barItem(world).bounds.expandByScalar(0.02),
    ["album", "guestbook", "cd-player"],
  ],
  [
    "its bar is measured 4 cm off",
    (world) => barItem(world).bounds.expandByScalar(0.04),
    ["album", "guestbook"],
  ],
  [
    "its bar is hidden",
    (world) => Object.assign(bar(world).parent!, { visible: false }),
    ["album", "guestbook"],
  ],
  ["a cup stands in the guestbook's place", ({ root }) => root.add(cup()), ["album", "cd-player"]],
  [
    "it was baked anew",
    ({ metadata }) => Object.assign(metadata, { modelSha256: "1" }),
    ["album", "guestbook"],
  ],
])("the café keeps only what still holds when %s", async (_, change, expected) => {
  const world = await reviewedWorld("cafe");
  change(world);
  expect(kinds(world)).toEqual(expected);
});
