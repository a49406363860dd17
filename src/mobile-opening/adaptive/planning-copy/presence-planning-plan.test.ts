import { Box3, Group, Vector3 } from "three";
import { expect, test } from "vitest";
import type { FurnitureAnchor } from "../../room-model/resident-room.ts";
import { createPlanningContactPlan, materializePlanningPlan } from "./presence-planning-plan.ts";
import { capturePlanningValueState } from "./presence-planning-values.ts";
import { capturePlanningWorld } from "./presence-planning-world.ts";

const seat = () => ({
  key: "3",
  quaternion: new Group().quaternion,
  bounds: new Box3(new Vector3(), new Vector3(1, 1, 1)),
  seatSurface: { top: 0.44 },
  query: { sample: () => 0 },
  seatConstraint: { pelvisClearance: 0.1, visibleProgress: 0.5, gaps: new Float32Array([1, 2]) },
});

test("a plan is frozen and without cursors, and shares what belongs to the room", () => {
  const anchor = seat();
  const plan = createPlanningContactPlan({ id: "read", anchor, path: [new Vector3()] });
  expect(plan).toMatchObject({
    role: "seat",
    coverage: { route: "original-floor-route", contact: "original-final-seat-body-fit" },
  });
  expect(plan.anchor.seatConstraint).toEqual({ pelvisClearance: 0.1, gaps: [1, 2] });
  for (const own of [plan.anchor, plan.anchor.quaternion, plan.anchor.bounds.min, plan.path[0]]) {
    expect(Object.isFrozen(own)).toBe(true);
  }
  expect(Object.isFrozen(anchor.quaternion)).toBe(false);
  for (const shared of ["seatSurface", "query"] as const) {
    expect(plan.anchor[shared]).toBe(anchor[shared]);
    expect(Object.isFrozen(anchor[shared])).toBe(false);
  }
});

test("each execution gets an anchor and a path of its own to write on", () => {
  const contactPlan = createPlanningContactPlan({ anchor: seat(), path: [new Vector3()] });
  const admission = { ...contactPlan, contactPlan, request: { anchor: contactPlan.anchor } };
  const [first, second] = [0, 1].map((sessionId) =>
    materializePlanningPlan(admission, { sessionId }),
  );
  first.anchor.seatConstraint.visibleProgress = 1;
  first.path[0].setX(2);
  expect([second.anchor.seatConstraint.visibleProgress, second.path[0].x]).toEqual([undefined, 0]);
  expect(first.request.anchor).toBe(first.anchor);
  expect(first.executionPlan).toMatchObject({ sessionId: 0, contactPlanId: contactPlan.id });
});

test("values come back in place, again and again, but not those of the room", () => {
  const anchor = { ...seat(), list: [1, 2] };
  const { seatConstraint } = anchor;
  const restore = capturePlanningValueState(anchor, Object.freeze({ fixed: 1 }));
  for (const top of [1, 2]) {
    Object.assign(seatConstraint, { cursor: 7 }).gaps.fill(0);
    Reflect.deleteProperty(seatConstraint, "pelvisClearance");
    anchor.seatConstraint = { ...seatConstraint };
    anchor.list.push(3);
    anchor.bounds.max.setY(5);
    anchor.seatSurface.top = top;
    restore();
    expect(anchor.seatConstraint).toBe(seatConstraint);
    expect(seatConstraint).toEqual(seat().seatConstraint);
    expect([anchor.list, anchor.bounds.max.y, anchor.seatSurface.top]).toEqual([[1, 2], 1, top]);
  }
});

test.each<[string, string, object, boolean]>([
  ["plant", "its surfaces", { seatSurface: {}, contactSurface: {} }, true],
  ["sleep", "its mattress", { contactSurface: {} }, false],
  ["relax", "its desk", { deskSurface: {} }, true],
  ["read", "its desk", { deskSurface: {} }, false],
  ["relax", "0 to -0", { approach: new Vector3(-0, 0, 0) }, true],
  ["relax", "its place", { approach: new Vector3(1e-12, 0, 0) }, false],
  ["relax", "absent to null", { surface: null }, false],
])("a world for %s whose anchor changes %s", (id, _, change, isCurrent) => {
  const anchor = { nodes: [], approach: new Vector3(), yaw: 0 } as unknown as FurnitureAnchor;
  const room = { furniture: [anchor] };
  const world = capturePlanningWorld(room, anchor, { id });
  Object.assign(anchor, change);
  expect(world.current()).toBe(isCurrent);
  room.furniture[0] = { ...anchor };
  expect(world.current()).toBe(false);
});
