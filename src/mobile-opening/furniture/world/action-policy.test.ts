import { Group } from "three";
import { expect, test } from "vitest";
import { selectHomeMarkerCandidates } from "../dots/marker-density.ts";
import {
  furnitureActorCandidates,
  type PolicyResident,
  selectHomeFurnitureActions,
} from "./action-policy.ts";
import {
  capabilityOf,
  type FurnitureAction,
  type FurnitureActionCapability,
} from "./furniture-action.ts";

const COMMANDS: Record<string, FurnitureAction["command"]> = {
  bed: "sleep",
  sofa: "relax",
  chair: "relax",
  plant: "plant",
  watering: "plant",
};

/** "bed:1 lamp:2" */
const actions = (list: string) =>
  list.split(" ").map((id): FurnitureAction => {
    const [kind, key] = id.split(":");
    return {
      id,
      kind,
      label: kind,
      sourceInstance: Number(key),
      anchorKey: key,
      command: COMMANDS[kind],
      worldPosition: [0, 0, 0],
    };
  });

/** Can be prepared for all furniture but 13; the bed 14 is still being tried. */
const resident = {
  actor: new Group(),
  room: {
    anchors: { beds: [], plants: [], seats: [{ key: "9" }] },
    furniture: ["9", "12", "13"].map((key) => ({ key, category: "椅子" })),
  },
  peekPreparedRequest() {},
  canPrepareFurniture: () => true,
  furnitureDisplayAvailability: (_: string, key: string) => ({
    ready: false,
    preparable: key !== "13",
  }),
  furniturePreflight: (_: string, key: string) => ({ status: "ready", ready: key !== "14" }),
} as unknown as PolicyResident;

const select = (
  list: FurnitureAction[],
  facts: Partial<FurnitureActionCapability> = { operation: true },
) =>
  selectHomeFurnitureActions(list, {
    resident,
    capabilityFor: (action) => ({ ...capabilityOf(action, {}), ...facts }),
  })
    .map(({ id }) => id)
    .join(" ");

test.each([
  [
    "chair:1 chair:2 chair:3 chair:4 bed:5 bed:6 bed:7 sofa:8 sofa:9 plant:20 plant:21 plant:22",
    "bed:5 sofa:8 chair:1 plant:20 plant:21 bed:6 bed:7 sofa:9 chair:2 chair:3",
  ],
  ["lamp:1 curtain:2 album:3 gramophone:4 cd-player:5", "album:3 cd-player:5 curtain:2 lamp:1"],
  [
    "photo:1 lamp:2 curtain:3 album:4 guestbook:5 graffiti:6 computer:7",
    "album:4 computer:7 graffiti:6 curtain:3 photo:1",
  ],
  ["plant:1 watering:1 plant:2", "watering:1 plant:2"],
  ["chair:13 bed:14 inspect:1 sofa:2", "sofa:2"],
])("of %s the home shows %s, in whatever order they come", (candidates, shown) => {
  expect([select(actions(candidates)), select(actions(candidates).reverse())]).toEqual([
    shown,
    shown,
  ]);
});

test.each<[Partial<FurnitureActionCapability>, boolean]>([
  [{}, false],
  [{ content: true }, true],
  [{ content: true, actionId: "other" }, false],
  [{ content: true, adapter: false }, false],
  [{ state: "loading", operation: true }, false],
  [{ state: "loading", pending: true }, true],
  [{ state: "error", content: true }, false],
  [{ state: "empty", operation: true }, true],
])("a prop that answers %j has a dot: %s", (facts, isShown) => {
  expect(select(actions("album:1"), facts)).toBe(isShown ? "album:1" : "");
});

test("a category alone makes no candidate, and an action must name its own anchor", () => {
  expect(furnitureActorCandidates(resident, "seats", "relax").map(({ key }) => key)).toEqual([
    "9",
    "12",
  ]);
  expect(select([{ ...actions("chair:1")[0], anchorKey: "9" }])).toBe("");
});

test.each([
  ["radio:1 lamp:2 chair:3 chair:4 bed:5 plant:6", "bed:5 chair:3 lamp:2 radio:1 chair:4 plant:6"],
  ["inspect:1 inspect:2 inspect:3 inspect:4 inspect:5", "inspect:1 inspect:2 inspect:3 inspect:4"],
  ["bed:1 sofa:1 sofa:2", "bed:1 sofa:2"],
  ["plant:4 plant:2 plant:1 plant:9", "plant:1 plant:9 plant:4 plant:2"],
])("of the projected dots %s, %s are drawn", (list, drawn) => {
  const markers = actions(list).map(({ kind, id, sourceInstance: y }) => ({
    ...{ kind, key: id },
    worldPosition: [0, y, 0] as [number, number, number],
  }));
  const chosen = selectHomeMarkerCandidates(markers, {
    overlaps: (a, b) => a.worldPosition[1] === b.worldPosition[1],
  });
  expect(chosen.map(({ key }) => key).join(" ")).toBe(drawn);
});
