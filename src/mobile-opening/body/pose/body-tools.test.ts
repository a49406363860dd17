import { Quaternion, Vector3 } from "three";
import { beforeAll, describe, expect, test } from "vitest";
import type { Character } from "../../../lib/game/character/character.ts";
import { nodesOf } from "../../../lib/game/character/character-rig.ts";
import {
  jointAt,
  poseOf,
  sampleCharacter,
} from "../../adaptive/contact-pose/testing/sample-resident.ts";
import { posedVertices } from "../../adaptive/contact-pose/testing/slow-check.ts";
import { locateSkin, measureAnatomicalSole } from "./anatomical-sole.ts";
import { createPresenceFootPlant } from "./presence-contact.ts";
import { samePresenceLocalTransforms } from "./presence-local-transform-stamp.ts";
import { createPresencePoseSession } from "./presence-pose-session.ts";
import { createPresenceReach } from "./presence-reach.ts";

beforeAll(() => sampleCharacter());

const holds = ({ root }: Character, pose: number[]) =>
  samePresenceLocalTransforms(nodesOf(root), pose);

async function turnedCharacter() {
  const actor = await sampleCharacter();
  actor.root.position.set(1, 0, 2);
  actor.root.rotation.y = 2;
  return actor;
}

describe("a pose session", () => {
  test("carries a pose to another actor of the rig, bit for bit, and to no other", async () => {
    const [actor, twin, stranger] = [
      await turnedCharacter(),
      await sampleCharacter(),
      await sampleCharacter("nitro-preview"),
    ];
    actor.animate(0.3, 0.3, "idle", 1);
    actor.model.position.y += 0.1;
    const candidate = createPresencePoseSession(actor).exportCandidate()!;
    const session = createPresencePoseSession(twin);
    expect(session.applyCandidate(candidate, { preserveRoot: true })).toBe(true);
    expect(twin.root.position.x).toBe(0);
    session.applyCandidate(candidate);
    expect(holds(twin, poseOf(actor))).toBe(true);
    expect(holds(twin, [...poseOf(actor), 0])).toBe(false);
    expect(createPresencePoseSession(stranger).applyCandidate(candidate)).toBe(false);
  });

  test("keeps an evaluated pose only when it is ready and committed", async () => {
    const actor = await sampleCharacter();
    const session = createPresencePoseSession<{ by: string }>(actor);
    const before = poseOf(actor);
    const nod = () => actor.rotate("Head", 0.4);
    const ready = () => ({ status: "ready" as const });
    const broken = (): { status: "ready" } => {
      throw new Error("No verdict");
    };
    session.evaluate(nod, { commit: true, check: () => ({ status: "blocked" }) });
    expect(() => session.evaluate(nod, { commit: true, check: broken })).toThrow("No verdict");
    session.evaluate(nod, { check: ready });
    expect(holds(actor, before)).toBe(true);

    const result = session.evaluate(nod, {
      commit: true,
      check: ready,
      candidateMetadata: () => ({ by: "test" }),
    });
    expect(holds(actor, before)).toBe(false);
    expect(
      result.status === "ready" && result.committed && session.metadata(result.candidate),
    ).toEqual({ by: "test" });
  });

  test("blends along the arc, and restores until the token is released or the rig changes", async () => {
    const actor = await sampleCharacter();
    const session = createPresencePoseSession(actor);
    const [start, spare] = [session.capture()!, session.capture()!];
    const upright = actor.bones.Head!.quaternion.clone();
    actor.rotate("Head", 2);
    session.applyCandidate(
      session.interpolateCandidates(
        session.exportCandidate(start)!,
        session.exportCandidate()!,
        0.25,
      )!,
    );
    expect(actor.bones.Head!.quaternion.angleTo(upright)).toBeCloseTo(0.5, 6);

    const answers = [
      session.restore(start),
      session.restore(start),
      session.release(start),
      session.restore(start),
    ];
    expect(answers).toEqual([true, true, true, false]);
    actor.bones.Hips!.add(actor.bones.Head!);
    expect([session.restore(spare), session.capture()]).toEqual([false, null]);
  });
});

test("a reach arrives, keeps the hand's rotation, and lifts the elbow when asked", async () => {
  const actor = await turnedCharacter();
  const reach = createPresenceReach(actor);
  const target = actor.root.localToWorld(new Vector3(-0.12, 1.1, 0.25));
  const rotation = () => actor.bones.RightHand!.getWorldQuaternion(new Quaternion());
  const before = rotation();
  reach("Right", target);
  expect(rotation().angleTo(before)).toBeLessThan(1e-6);
  const minimumElbowY = jointAt(actor, "RightForeArm").y + 0.06;
  reach("Right", target, { minimumElbowY });
  expect(jointAt(actor, "RightHand").distanceTo(target)).toBeLessThan(1e-6);
  expect(jointAt(actor, "RightForeArm").y - minimumElbowY).toBeGreaterThanOrEqual(0);
  expect(jointAt(actor, "RightForeArm").y - minimumElbowY).toBeLessThan(0.005);
});

test("a sole is sampled at the bottom of its shoe, from heel to toe", async () => {
  const actor = await sampleCharacter();
  const points = locateSkin(measureAnatomicalSole(actor, "Left")!.refs);
  const shoe = posedVertices(actor)
    .filter(({ bone }) => /^Left(Foot|Toe)/.test(bone))
    .map(({ at }) => at);
  const length = (of: Vector3[]) =>
    Math.max(...of.map(({ z }) => z)) - Math.min(...of.map(({ z }) => z));
  expect(Math.max(...points.map(({ y }) => y))).toBeLessThan(0.01);
  expect(length(points)).toBeGreaterThan(0.65 * length(shoe));
});

describe("the foot plant", () => {
  test("keeps the feet where they stood while the hips sink, and tells what it can't reach", async () => {
    const actor = await turnedCharacter();
    const plant = createPresenceFootPlant(actor);
    const stood = jointAt(actor, "LeftFoot");
    actor.bones.Hips!.position.y -= 0.2;
    expect(plant(0)).toBeLessThan(1e-6);
    expect(jointAt(actor, "LeftFoot").distanceTo(stood)).toBeLessThan(0.001);
    expect(actor.root.worldToLocal(jointAt(actor, "LeftLeg")).z).toBeGreaterThan(0.15);
    expect(plant(-0.5)).toBeCloseTo(0.3, 1);
  });

  test("turns a knee out past an obstacle, and leaves it there", async () => {
    const actor = await sampleCharacter();
    const plant = createPresenceFootPlant(actor);
    actor.bones.Hips!.position.y -= 0.2;
    const kneeX = (geometry?: Parameters<typeof plant>[1]) => {
      plant(0, geometry);
      return jointAt(actor, "LeftLeg").x;
    };
    const straight = kneeX();
    const around = kneeX({
      capsuleClear: (start, end) => Math.max(start.x, end.x) > straight + 0.07,
    });
    expect(around).toBeGreaterThan(straight + 0.07);
    expect(kneeX({ capsuleClear: () => true })).toBeCloseTo(around, 9);
    expect(kneeX({ capsuleClear: () => false })).toBeCloseTo(around, 9);
    expect(kneeX()).toBeCloseTo(straight, 9);
  });
});
