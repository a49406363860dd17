import { Vector3 } from "three";
import { describe, expect, test, vi } from "vitest";
import { motionDocuments } from "../../../../../sample-world/motions/motion-files.ts";
import { presenceHumanMotions } from "../../../../lib/game/human-motions.ts";
import { motionDefinition } from "../../../../lib/game/motion/motion-catalog.ts";
import { yawRotation } from "../../../body/standing.ts";
import { openAdaptiveBoxRoom } from "../../../room-model/testing/adaptive-room.ts";
import { block } from "../../../room-model/testing/box-room.ts";
import { samplePresenceStandingTurnQuaternion } from "../../contact-pose/standing/turn-recipe.ts";
import { FRAME, floorOfRoom, poseOf } from "../../contact-pose/testing/sample-resident.ts";
import { openRehearsal, ready } from "../testing/rehearsal.ts";

/** A bare floor with a wall from x = 1 on. */
async function openHall(person?: Parameters<typeof openRehearsal>[1]) {
  const { room } = await openAdaptiveBoxRoom([block(-2, [1, 0, -2], [1.6, 2.4, 2])]);
  return { ...(await openRehearsal(room, person)), floor: floorOfRoom(room) };
}

describe("a sample", () => {
  test.each(["xiaoman", "nitro-preview"] as const)(
    "of %s pushed into a wall is refused, and leaves no trace in the frames after it",
    async (person) => {
      const [tried, plain] = [await openHall(person), await openHall(person)];
      const [pushed, waving] = [tried, plain].map((hall) => hall.begin({ id: "wave" }));
      for (let frame = 0; frame < 10; frame++) for (const run of [pushed, waving]) run.show();
      const [shown, clock] = [poseOf(tried.character), tried.copies[0].mixer.time];

      const refused = pushed.sample({ rootPose: { position: [1.2, tried.root.position.y, 0] } });
      expect(refused).toMatchObject({
        reason: "pose-original-skin-penetration",
        rollback: { status: "discarded" },
      });
      const meshId = refused.status === "blocked" && refused.firstCollision?.actor.sourceMeshId;
      expect(tried.root.getObjectByProperty("uuid", meshId)).toBeDefined();
      expect([poseOf(tried.character), tried.copies[0].mixer.time]).toEqual([shown, clock]);

      for (let frame = 0; frame < 10; frame++) {
        for (const run of [pushed, waving]) run.show({ frame: { time: 1 + frame * FRAME } });
        expect(poseOf(tried.character)).toEqual(poseOf(plain.character));
      }
      expect(poseOf(tried.character)).not.toEqual(shown);
    },
  );

  test("lapses with the next one, and can't be taken back once it was shown", async () => {
    const { context, motion, copies, commit, begin } = await openHall();
    const { own, sample, release } = begin({ id: "idle" });
    const [older, newer] = [ready(sample()), ready(sample())];
    expect(motion.commitPlannedPose(older.candidate, older).status).toBe("blocked");
    expect(context.discardExecutionPose(older, own).reason).toBe("newer-execution-sample");
    expect(context.discardExecutionPose(newer, { sessionId: 9 }).reason).toBe(
      "unowned-execution-sample",
    );
    commit(newer);
    expect(copies[0].mixer.time).toBeCloseTo(FRAME);

    const spoilt = { reason: "accepted-execution-pose-not-reversible" };
    expect([context.discardExecutionPose(newer, own), sample()]).toMatchObject([spoilt, spoilt]);
    release();
    expect(sample()).toMatchObject({ reason: "execution-session-released" });
    begin({ id: "idle" }).show();
    expect(copies.map(({ disposed }) => disposed)).toEqual([true, false]);
  });

  test("looks over the room's meshes once", async () => {
    const { room, begin } = await openHall();
    const { show, sample } = begin({ id: "idle" });
    show();
    const looks = vi.spyOn(room.geometryRoot.children[0], "updateWorldMatrix");
    ready(sample());
    expect(looks.mock.calls.length).toBeLessThan(2);
  });

  test("starts from the visible pose even if the first adoption was refused", async () => {
    const { character, copies, begin } = await openHall();
    const waving = begin({ id: "wave" });
    for (let frame = 0; frame < 25; frame++) waving.show();
    waving.release();
    const adopt = vi.spyOn(copies[0].planningMotion, "acceptVisiblePoseAdoption");
    adopt.mockReturnValueOnce({ status: "blocked", reason: "moved" });
    const hand = () => character.bones.RightHand!.getWorldPosition(new Vector3());
    const [raised, idle] = [hand(), begin({ id: "idle" })];
    expect(idle.sample()).toMatchObject({ reason: "moved" });
    idle.show();
    expect(adopt).toHaveBeenCalledTimes(2);
    expect(hand().distanceTo(raised)).toBeLessThan(0.1);
  });
});

test("a checkpoint brings the shown pose back, but not into a room that has changed", async () => {
  const { context, character, room, begin } = await openHall();
  const { show } = begin({ id: "wave" });
  show();
  const [token, shown] = [context.captureExecutionCheckpoint()!, poseOf(character)];
  for (const _ of ["once", "again"]) {
    show();
    expect([context.restoreExecutionCheckpoint(token), poseOf(character)]).toEqual([true, shown]);
  }
  show();
  room.geometryRoot.children[1].position.x += 0.1;
  expect(context.restoreExecutionCheckpoint(token)).toBe(false);
  expect(poseOf(character)).not.toEqual(shown);
});

test("a gesture that was loaded late plays, and returns to the supported pose", async () => {
  const { context, character, root, begin } = await openHall();
  const idle = begin({ id: "idle" });
  const { token } = ready(context.captureSupportedPose(idle.show(), idle.own));
  const supported = poseOf(character);
  idle.release();

  const { id } = presenceHumanMotions[0];
  character.installMotion(Object.values(motionDocuments(motionDefinition(id)!))[0]);
  const { own, sample, show } = begin({ id });
  const frame = { supportedPoseToken: token };
  let highest = 0;
  for (let at = 0; at < 45; at++) {
    show({ frame });
    for (const hand of [character.bones.LeftHand!, character.bones.RightHand!]) {
      highest = Math.max(highest, hand.getWorldPosition(new Vector3()).y);
    }
  }
  expect(highest).toBeGreaterThan(1.2);

  const { handle } = ready(context.beginSupportedPoseReturn(token, own));
  const stepTo = (progress: number) => ({ supportedPoseReturn: { handle, progress } });
  expect(sample(stepTo(0.5))).toMatchObject({
    reason: "supported-return-source-or-progress-changed",
  });
  // A restore in the middle, as after a refused frame, doesn't end the return.
  context.restoreExecutionCheckpoint(context.captureExecutionCheckpoint()!);
  const steps = Array.from({ length: 12 }, (_, at) => show(stepTo((at + 1) / 12)));
  expect(steps.map((step) => step.return?.complete).indexOf(true)).toBe(11);
  expect(poseOf(character)).toEqual(supported);

  expect(context.restoreSupportedPose(token).status).toBe("ready");
  root.position.y += 0.03;
  expect(context.restoreSupportedPose(token)).toMatchObject({
    reason: "supported-pose-root-domain-changed",
  });
  expect([context.releaseSupportedPose(token), context.releaseSupportedPoseReturn(handle)]).toEqual(
    [true, false],
  );
});

test("a turn is stepped on the spot, and its shown frames can be proved again", async () => {
  const { context, character, root, floor, commit, begin } = await openHall();
  const { own, plan, sample, show } = begin({ id: "walk", destination: new Vector3(-1, 0, 0) });
  show({ frame: { id: "idle" } });
  const [from, targetQuaternion] = [root.quaternion.clone(), yawRotation(-1.5)];
  const { recipe } = ready(
    context.executionStandingTurnRecipe(plan, { ...own, rootPose: root, targetQuaternion }),
  );
  const turnTo = (progress: number, key: object = recipe) => ({
    phase: "departure-turn",
    rootPose: { quaternion: samplePresenceStandingTurnQuaternion(recipe, from, progress) },
    frame: { id: "walk", standingTurn: { key, progress, targetQuaternion, floorAnchor: floor } },
  });
  const states = [0, 0.03, 0.06, 0.09].map((progress) => {
    const { checkpoint } = ready(
      context.captureAcceptedExecutionState(show(turnTo(progress)), own),
    );
    return { checkpoint, pose: poseOf(character) };
  });
  expect([
    sample(turnTo(0.1, {})),
    sample({ ...turnTo(0.1), phase: "free" }),
    sample({ ...turnTo(0.1), rootPose: { position: [0.01, 0, 0] } }),
    context.replayExecutionState(states[0].checkpoint, { ...own, phase: "approach" }),
  ]).toMatchObject([
    { reason: "execution-standing-turn-owner-active" },
    { reason: "execution-standing-turn-phase-conflict" },
    { reason: "execution-standing-turn-root-proposal-changed" },
    { reason: "execution-replay-phase-unavailable" },
  ]);
  for (const { checkpoint, pose } of states.reverse()) {
    commit(ready(context.replayExecutionState(checkpoint, { ...own, phase: "departure-turn" })));
    expect(poseOf(character)).toEqual(pose);
  }
});

test("a walk resumes only on the rest of its own route, from the stop that is shown", async () => {
  const { context, root, room, begin } = await openHall();
  const { own, plan, show } = begin({ id: "walk", destination: new Vector3(0, 0, 1.5) });
  const [older, sample] = [show({ frame: { id: "idle" } }), show({ frame: { id: "idle" } })];
  const revision = room.actionGeometry!.getRevision();
  const query = {
    ...own,
    lease: plan,
    sample,
    from: root.position,
    path: plan.path.slice(1),
    revision,
  };
  const reasonOf = (change: object) =>
    Reflect.get(context.validateExecutionRouteSuffix(plan, { ...query, ...change }), "reason");
  const shifted = query.path.map((point) => point.clone().addScalar(1e-7));
  expect(
    [{}, { sample: older }, { path: shifted }, { path: plan.path.slice(-1) }].map(reasonOf),
  ).toEqual([
    undefined,
    "execution-route-stop-not-current-accepted",
    "execution-route-suffix-changed",
    "execution-route-stop-outside-admitted-segment",
  ]);
});

test("after a thousand frames and disposal, nothing is held", async () => {
  const { context, motion, copies, begin } = await openHall();
  const held = new Set<unknown>();
  function watch<Owner>(owner: Owner, capture: keyof Owner, release: keyof Owner) {
    const [take, give] = [owner[capture], owner[release]] as ((token?: unknown) => unknown)[];
    Object.assign(owner as object, {
      [capture]: () => {
        const token = take();
        held.add(token);
        return token;
      },
      [release]: (token: unknown) => held.delete(token) && give(token),
    });
  }
  watch(motion, "captureExecutionCheckpoint", "releaseExecutionCheckpoint");
  const first = begin({ id: "idle" });
  first.show();
  first.release();
  const planning = copies[0].planningMotion;
  watch(planning, "capturePlanningCheckpoint", "releasePlanningCheckpoint");

  for (let session = 0; session < 20; session++) {
    const { own, show, sample, release } = begin({ id: session % 2 ? "idleLook" : "idle" });
    for (let frame = 0; frame < 49; frame++) show();
    const shown = show();
    ready(context.captureAcceptedExecutionState(shown, own));
    const { token } = ready(context.captureSupportedPose(shown, own));
    ready(context.beginSupportedPoseReturn(token, own));
    context.captureExecutionCheckpoint();
    ready(sample());
    if (session < 19) release();
  }
  expect(held.size).toBe(41);
  context.dispose();
  expect([held.size, copies.map(({ disposed }) => disposed)]).toEqual([0, [true]]);
});
