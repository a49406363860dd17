import { type Mesh, Vector3 } from "three";
import { expect, it } from "vitest";
import { openAdaptiveBoxRoom } from "../../room-model/testing/adaptive-room.ts";
import { block } from "../../room-model/testing/box-room.ts";
import { floorOfRoom, sampleCharacter } from "../testing/sample-resident.ts";
import { createSlowSkinCheck, posedVertices } from "../testing/slow-check.ts";
import { createPresenceWalkArmClearance } from "./presence-walk-arm-clearance.ts";

/** A person whose left fingertips hang over a box that is made for the place where they are. */
async function handOver(box: (tip: Vector3) => Mesh) {
  const character = await sampleCharacter();
  character.rotate("LeftForeArm", -0.4);
  const hand = posedVertices(character).filter(({ bone }) => bone === "LeftHand");
  const tip = hand.reduce((low, { at }) => (at.y < low.y ? at : low), new Vector3(0, 9, 0));
  const thing = box(tip);
  const { room } = await openAdaptiveBoxRoom([thing], { spawn: new Vector3(-1, 0.006, 0) });
  const arms = createPresenceWalkArmClearance(character);
  const overlaps = createSlowSkinCheck(room.geometryRoot);
  const depth = () => overlaps(character).find(({ bone }) => bone === "LeftHand")?.depth ?? 0;
  return { arms, floor: floorOfRoom(room), depth, thing };
}

const topAbove = (instance: number, rise: number) => (tip: Vector3) =>
  block(instance, [0.17, 0, -0.4], [0.8, tip.y + rise, 0.4]);

it.each([
  ["a table", 1],
  ["a built-in ledge", -2],
])("lifts a hand off %s, and gives it back", async (_, instance) => {
  const { arms, floor, depth } = await handOver(topAbove(instance, 0.012));
  expect(depth()).toBeGreaterThan(0.008);
  expect(arms.apply(floor)).toMatchObject({
    status: "posed",
    hands: { Left: { remainingIntersections: 0 }, Right: { beforeIntersections: 0, attempts: [] } },
  });
  expect(depth()).toBeLessThan(0.0021);
  arms.restore();
  expect(depth()).toBeGreaterThan(0.008);
});

it("goes no farther than a few centimetres, and reads no skin where nothing is near", async () => {
  const { arms, floor, depth, thing } = await handOver(topAbove(1, 0.09));
  const result = arms.apply(floor);
  expect(result.status).toBe("unresolved");
  expect("hands" in result && result.hands.Left!.handDistance).toBeLessThan(0.026);
  expect(depth()).toBeGreaterThan(0.01);
  arms.restore();
  thing.position.x += 1;
  expect(arms.apply(floor)).toMatchObject({ status: "unchanged", work: { sourceVerticesRead: 0 } });
});

it("proposes nothing against a room of which a part is missing", async () => {
  const { arms, floor, thing } = await handOver(topAbove(-2, 0.012));
  thing.removeFromParent();
  expect(arms.apply(floor)).toMatchObject({ reason: "walk-arm-original-world-mesh-unavailable" });
  floor.geometryRoot!.add(thing);
  expect(arms.apply(floor).status).toBe("posed");
});
