import { expect, test } from "vitest";
import { PET_RIGS } from "../../../../mobile-opening/feed/room-cast.ts";
import { catMotions, catTravel } from "./cat-motions.ts";
import { priorityMotions } from "./dog-motions.ts";
import { huskyTravel, petMotions } from "./husky-motions.ts";
import { petCatalog } from "./pet-catalog.ts";
import { motionsForPet, petMotionUrl } from "./pet-motions.ts";

test("a room's cast admits exactly the pets of the catalogue", () => {
  expect(petCatalog.map((pet) => [pet.id, pet.motionLibrary])).toEqual([...PET_RIGS]);
});

test.each([
  ["red-deer-husky", 113],
  ["cat-white", 123],
  ["free-husky", 5],
  ["free-shiba_inu", 10],
  ["hamster", 0],
])("%s has %i different motions", (id, count) => {
  expect(new Set(motionsForPet(id).map((motion) => motion.id)).size).toBe(count);
});

test("a group is served by the extension, by the library, or not at all", () => {
  expect(petMotionUrl("move", "free-shiba_inu")).toBe("./assets/pets/shiba-priority/priority.glb");
  expect(petMotionUrl("rest")).toBe("./assets/pets/husky-motions/rest.glb?v=full-v2");
  expect(petMotionUrl("swim", "cat-white")).toBe(
    "./assets/pets/user-cat/motions/swim.glb?v=native-v1",
  );
  for (const id of ["free-shiba_inu", "free-boxer", "hamster"]) {
    expect(() => petMotionUrl("life", id)).toThrow("这个宠物暂不支持该动作");
  }
});

test("travel agrees with the motions' lengths and turns", () => {
  for (const [motions, travel] of [
    [catMotions, catTravel],
    [petMotions, huskyTravel],
  ] as const) {
    for (const [id, { x, z, speed }] of travel) {
      const { duration } = motions.find((motion) => motion.id === id)!;
      expect(Math.hypot(x, z) / duration, id).toBeCloseTo(speed, 3);
    }
  }
  for (const { travel } of priorityMotions) {
    expect(travel!.heading!.values.at(-1)).toBeCloseTo(travel!.turn, 3);
  }
});
