import { type Mesh, Vector3 } from "three";
import { beforeAll, expect, test } from "vitest";
import { createSkinSampler } from "../../../body/pose/body-skin.ts";
import { yawRotation } from "../../../body/standing.ts";
import {
  openAdaptiveBoxRoom,
  openAdaptiveRoom,
} from "../../../room-model/testing/adaptive-room.ts";
import { block } from "../../../room-model/testing/box-room.ts";
import { createSeatedFootContact } from "../seat/presence-seat-foot-contact.ts";
import { floorOfRoom, sampleCharacter } from "../testing/sample-resident.ts";
import { createSlowSkinCheck, isTrunk } from "../testing/slow-check.ts";
import { createCollisionSurfaces } from "./collision-surfaces.ts";
import type { PoseContext, RefusedPose } from "./pose-proof.ts";
import { createPresencePoseEvaluator } from "./presence-pose-evaluator.ts";
import { coveredVertices } from "./skin-overlap.ts";

beforeAll(() => sampleCharacter());

/** A person stands at x = 1 and faces +z. */
async function standAmong(things: Mesh[]) {
  const [{ room }, actor] = [await openAdaptiveBoxRoom(things), await sampleCharacter()];
  const evaluator = createPresencePoseEvaluator(actor, {
    inspectFloor: createSeatedFootContact(actor).inspect,
  });
  actor.root.position.set(1, 0.004, 0);
  const judge = (context: PoseContext = {}) =>
    evaluator.evaluate({ room, floorAnchor: floorOfRoom(room), ...context });
  return { actor, room, judge };
}

const wallAt = (z: number, thickness: number) => block(-2, [0.5, 0, z], [1.8, 2.4, z + thickness]);

test.each([
  ["a thick wall, before the spine meets it", wallAt(0.06, 1), "blocked"],
  ["a thin wall that has hardly any skin inside it", wallAt(-0.01, 0.02), "soft-contact"],
  ["a shelf through the chest", block(1, [0.5, 1.1, -0.4], [1.5, 1.12, 0.4]), "soft-contact"],
])("a pose pushed into %s is refused", async (_, obstacle, policy) => {
  const { actor, judge } = await standAmong([obstacle]);
  const verdict = judge();
  expect(verdict).toMatchObject({
    reason: "pose-original-skin-penetration",
    skinPolicy: { status: policy },
    firstCollision: { world: { meshKey: obstacle.uuid } },
  });
  const { position, depth, actor: culprit } = (verdict as RefusedPose).firstCollision!;
  const mesh = actor.model.getObjectByProperty("uuid", culprit.meshId) as Mesh;
  const vertex = mesh
    .getVertexPosition(culprit.vertex, new Vector3())
    .applyMatrix4(mesh.matrixWorld);
  expect(vertex.distanceTo(new Vector3(...position))).toBeLessThan(1e-5);
  expect(depth).toBeGreaterThan(0.03);

  actor.root.position.z = -0.7;
  expect(judge()).toMatchObject({ status: "ready", skinPolicy: { count: 0 } });
});

test("legs in a box, and a nose on a wall, are noted and allowed", async () => {
  const { actor, room, judge } = await standAmong([
    block(1, [0.6, 0.35, -0.3], [1.4, 0.6, 0.3]),
    wallAt(0.13, 1),
  ]);
  const inside = createSlowSkinCheck(room.geometryRoot)(actor);
  expect(inside.filter(isTrunk).length).toBeGreaterThan(0);
  expect(inside[0].depth).toBeGreaterThan(0.1);
  const verdict = judge();
  expect(verdict.status).toBe("ready");
  expect(verdict.skinPolicy?.count).toBeGreaterThan(0.9 * inside.length);
});

test("furniture that is moved onto a pose is noticed, and one that left the scene refuses all", async () => {
  const crate = block(1, [-1.8, 0, -0.4], [-1, 1.8, 0.4]);
  const { judge } = await standAmong([crate]);
  expect(judge().status).toBe("ready");
  crate.position.x = 1;
  expect(judge().reason).toBe("pose-original-skin-penetration");
  crate.removeFromParent();
  expect(judge().reason).toMatch(/^pose-original-world-/);
});

test("a pose needs what carries it, and bones of their own length", async () => {
  const { actor, judge } = await standAmong([]);
  const at = (x: number, y: number, context?: PoseContext) => {
    actor.root.position.set(x, y, 0);
    return judge(context);
  };
  expect(at(1, 0.03).reason).toBe("pose-floor-support-missing");
  expect(at(1, -0.04).reason).toBe("pose-sole-under-floor");
  expect(at(2, 0.004).reason).toBe("pose-floor-support-missing");
  expect(at(1, 0.004, { requiredRoles: ["walk-support"] }).reason).toBe(
    "pose-walk-support-unproven",
  );
  expect(at(1, 0.004, { requiredRoles: ["seat-support"] }).reason).toBe(
    "pose-furniture-support-missing",
  );

  const freeStandingSupport = {
    authorizedStandingMotion: true,
    sourceCurrent: true,
    rootInside: true,
    unsupportedSeconds: 0,
  };
  const floating = at(1, 0.016, { phase: "free", freeStandingSupport });
  expect(floating.reason).toBe("free-standing-height-correction-required");
  const corrected = 0.016 + floating.roles!["floor-feet"]!.standingPolicy!.correctionY!;
  expect(at(1, corrected, { phase: "free", freeStandingSupport }).status).toBe("ready");

  actor.bones.LeftHand!.position.multiplyScalar(1.1);
  expect(judge().reason).toBe("pose-original-bone-length");
});

test("the quick search finds the skin that the slow check finds, in real furniture", async () => {
  const [{ room }, actor] = [await openAdaptiveRoom("living"), await sampleCharacter()];
  const surfaces = createCollisionSurfaces()({ room }, room.actionGeometry)!;
  const [skin, slowCheck] = [createSkinSampler(actor), createSlowSkinCheck(room.geometryRoot)];
  let compared = 0;
  for (const [at, { bounds }] of room.furniture
    .filter(({ bounds }) => bounds.min.y < 0.1)
    .slice(0, 8)
    .entries()) {
    actor.animate(0.13, 0, "idle", 1.2);
    bounds.getCenter(actor.root.position).setY(-0.3);
    actor.root.quaternion.copy(yawRotation(at));
    skin.pose();
    const quick = surfaces.flatMap((surface) => coveredVertices(skin.patches, surface));
    const found = quick.map(({ position }) => new Vector3(...position));
    const inside = slowCheck(actor).filter(({ depth }) => depth > 0.003);
    const missed = inside.filter(
      ({ at }) => !found.some((point) => point.distanceToSquared(at) < 1e-10),
    );
    expect(missed.length).toBeLessThanOrEqual(0.01 * inside.length);
    expect(quick.length).toBeLessThan(2 * inside.length);
    compared += inside.length;
  }
  expect(compared).toBeGreaterThan(5000);
});
