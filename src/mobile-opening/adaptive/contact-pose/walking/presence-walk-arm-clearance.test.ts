import { Float32BufferAttribute, type Mesh, Vector3 } from "three";
import { expect, it } from "vitest";
import { skinnedMeshes } from "../../../../lib/game/character/character-rig.ts";
import { openAdaptiveBoxRoom } from "../../../room-model/testing/adaptive-room.ts";
import { block } from "../../../room-model/testing/box-room.ts";
import { floorOfRoom, sampleCharacter } from "../testing/sample-resident.ts";
import { createSlowSkinCheck, posedVertices } from "../testing/slow-check.ts";
import { createPresenceWalkArmClearance } from "./presence-walk-arm-clearance.ts";

/** A person whose left fingertips hang over a box that is made for the place where they are. */
async function handOver(box: (tip: Vector3, outermost: number) => Mesh) {
  const character = await sampleCharacter();
  character.rotate("LeftForeArm", -0.4);
  const skin = posedVertices(character);
  const hand = skin.filter(({ bone }) => bone === "LeftHand");
  const tip = hand.reduce((low, { at }) => (at.y < low.y ? at : low), new Vector3(0, 9, 0));
  const thing = box(tip, Math.max(...skin.map(({ at }) => at.x)));
  const { room } = await openAdaptiveBoxRoom([thing], { spawn: new Vector3(-1, 0.006, 0) });
  const arms = createPresenceWalkArmClearance(character);
  const overlaps = createSlowSkinCheck(room.geometryRoot);
  const depth = () =>
    overlaps(character).find(({ bone }) => /Left(Hand|ForeArm)/.test(bone))?.depth ?? 0;
  return { character, arms, floor: floorOfRoom(room), depth, thing };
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

it("draws a hand sideways out of a cupboard that is too tall to lift it over", async () => {
  const { arms, floor, depth } = await handOver((_, outermost) =>
    block(1, [outermost - 0.01, 0, -0.4], [0.8, 1.8, 0.4]),
  );
  expect(depth()).toBeGreaterThan(0.008);
  expect(arms.apply(floor)).toMatchObject({
    status: "posed",
    hands: { Left: { remainingIntersections: 0 } },
  });
  expect(depth()).toBeLessThan(0.0021);
});

it("sees skin that only a morph brings to the furniture, until the morphs are exchanged", async () => {
  const { character, floor } = await handOver(topAbove(1, -0.08));
  const meshes = skinnedMeshes(character.model);
  for (const mesh of meshes) {
    mesh.geometry = mesh.geometry.clone();
    const { count } = mesh.geometry.attributes.position;
    const sagging = Array.from({ length: count }, () => [0.1, -0.1, 0]).flat();
    mesh.geometry.morphAttributes = { position: [new Float32BufferAttribute(sagging, 3)] };
    mesh.geometry.morphTargetsRelative = true;
    mesh.updateMorphTargets();
  }
  const arms = createPresenceWalkArmClearance(character);
  expect(arms.apply(floor).status).toBe("unchanged");
  for (const mesh of meshes) mesh.morphTargetInfluences![0] = 1;
  expect(arms.apply(floor).status).toMatch(/posed|unresolved/);
  for (const { geometry } of meshes) geometry.morphAttributes = {};
  expect(arms.apply(floor)).toMatchObject({ reason: "walk-arm-original-context-unavailable" });
});
