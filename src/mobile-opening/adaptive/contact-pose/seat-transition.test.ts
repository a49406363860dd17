import { Box3, Group, Vector3 } from "three";
import { describe, expect, it } from "vitest";
import { MIXED_SEAT, PELVIS_SEAT } from "../../body/pose/presence-seat-load-mode.ts";
import { yawRotation } from "../../body/standing.ts";
import type { ContactAnchor } from "./anchors.ts";
import { createSeatTrajectoryFacts } from "./seat-trajectory.ts";
import { createSeatTransition } from "./seat-transition.ts";

const hip = new Vector3(0, 0.9, 0.05);

function setUp({
  method = "front",
  supportMode = MIXED_SEAT,
  isStepped = false,
  entering = true,
} = {}) {
  const root = new Group();
  const seat = { entry: { role: "seat", method }, seatConstraint: { supportMode } };
  const producer = {
    seatBody: true,
    arrivalSupportVersion: 1,
    seatTurnSupportVersion: isStepped ? 1 : null,
  } as const;
  const anchor = {
    ...seat,
    bounds: new Box3(),
    surface: 0.45,
    quaternion: yawRotation(1.5),
    contactTrajectory: createSeatTrajectoryFacts(seat, producer),
  } as ContactAnchor;
  const owner = { turnComplete: !isStepped, seatAcquired: false, floorAcquired: false };
  const create = (other = anchor) =>
    createSeatTransition({ root, bones: {} }, { hip }, other, entering, { supportOwner: owner });
  const path = {
    from: new Vector3(1, 0, 1),
    fromQ: yawRotation(0),
    to: new Vector3(1, -0.35, 0.5),
    q: yawRotation(1.5),
  };
  return { root, anchor, owner, path, create, plan: create()! };
}

describe("the seat transition", () => {
  it("turns about the hip, then lowers it to the seat", () => {
    const { root, plan, path } = setUp();
    expect(plan.duration).toBe(1.8);
    plan.sample(path, 0.2);
    expect(root.localToWorld(hip.clone()).distanceTo(new Vector3(1, 0.9, 1.05))).toBeLessThan(
      1e-12,
    );
    expect(plan.sample(path, 0.5)).toBeCloseTo(0.2797, 4);
    plan.sample(path, 1);
    expect(root.position.distanceTo(path.to)).toBeLessThan(1e-12);
    expect(plan.supportAt(1).stage).toBe("seated");
  });

  it("holds in a stepped turn until its owner has accepted it", () => {
    const { root, plan, path, owner } = setUp({ isStepped: true });
    expect(plan.duration).toBeCloseTo(plan.turn.duration + 1.8);
    expect([plan.sample(path, 0.9), plan.supportAt(0.9).requestedPhase]).toEqual([0, "turn"]);
    expect(root.position).toEqual(path.from);
    owner.turnComplete = true;
    expect(plan.supportAt(1)).toMatchObject({ stage: "seated", bodyProgress: 1 });
  });

  it("moves the legs in only after the seat has the load, and rises only after the floor has it", () => {
    const side = { method: "side-left", supportMode: PELVIS_SEAT };
    const entry = setUp(side);
    expect(entry.plan.duration).toBeCloseTo(2.95);
    expect(entry.plan.supportAt(0.7).requestedPhase).toBe("floor");
    expect(entry.plan.supportAt(0.9)).toMatchObject({
      requestedPhase: "acquire-seat",
      legProgress: 0,
    });
    entry.owner.seatAcquired = true;
    expect(entry.plan.supportAt(1)).toMatchObject({ requestedPhase: "seat-legs", legProgress: 1 });

    const exit = setUp({ ...side, entering: false });
    expect(exit.plan.supportAt(0.6)).toMatchObject({
      requestedPhase: "seat-legs",
      stage: "seated",
    });
    exit.owner.floorAcquired = true;
    expect(exit.plan.supportAt(1)).toMatchObject({ requestedPhase: "floor", bodyProgress: 1 });
  });

  it("takes no facts of another timing, and makes plain ones for a seat without any", () => {
    const { anchor, create } = setUp();
    const contactTrajectory = { ...anchor.contactTrajectory!, movementDuration: 1.9 };
    expect(create({ ...anchor, contactTrajectory })).toBeNull();
    expect(create({ ...anchor, entry: { role: "bed" } })).toBeNull();
    expect(create({ ...anchor, contactTrajectory: null })?.duration).toBeCloseTo(1.2 + 3.6);
  });
});
