/*
 * Checks walking, falling and getting unstuck in a small room of real box geometry, and then the
 * hand-over of an actor whose way to bed ended early. Each motion case keeps a position and a
 * motion state of its own, which the steps change in place. Cases that need an odd room override
 * one query on a copy of the shared world, and the case that moves the floor builds a room for
 * itself, so none disturbs the others.
 */
import { Box3, BoxGeometry, Group, Mesh, Vector3 } from "three";
import { describe, expect, test } from "vitest";
import type { Triple } from "../../../lib/numbers.ts";
import {
  createBedGeometryQueries,
  createSurfaceSupport,
} from "../../geometry/presence-geometry-runtime.ts";
import type { FeetPoint, SupportWorld } from "./support-world.ts";
import {
  advanceSupportedMotion,
  createSupportedMotion,
  stepSupportedMotion,
} from "./supported-motion.ts";
import { createBedRecoveryWorld, createBedSupportedRecovery } from "./supported-recovery.ts";
import type { BedTrackRecovery } from "./trajectory-player.ts";

function solid(min: Triple, max: Triple): Mesh {
  const [low, high] = [new Vector3(...min), new Vector3(...max)];
  const mesh = new Mesh(new BoxGeometry(...high.clone().sub(low).toArray()));
  // The size must be taken before this line, since `add` changes `low`. Corners (1, 0, -3) and (3,
  // 0.25, 3) give a box of 2 by 0.25 by 6 centred at (2, 0.125, 0).
  mesh.position.copy(low.add(high).multiplyScalar(0.5));
  return mesh;
}

/** A floor with a step, a wall, a stool and an edge to fall off. */
function enter() {
  const floor = solid([-3, -0.1, -3], [3, 0, 3]);
  // The step rises 0.25 m, just under the 0.3 m that a grounded actor can climb.
  const building = [floor, solid([1, 0, -3], [3, 0.25, 3]), solid([-3, 0, 2], [3, 2, 2.2])];
  const stool = solid([-2.5, 0, -0.5], [-1, 0.1, 0.5]);
  const support = createSurfaceSupport(
    [
      { id: "floor", kind: "architecture", nodes: building, standable: true },
      { id: "stool", kind: "furniture", nodes: [stool], standable: false },
    ],
    new Box3(new Vector3(-3, -1, -3), new Vector3(3, 3, 3)),
  );
  // Containment always holds, so only the solids can stop an actor here.
  const world: SupportWorld = { ...support, contains: () => true };
  return { floor, world };
}

/** Asks for a way every frame for a while. */
function walk(world: SupportWorld, position: FeetPoint, dx: number, dz: number, seconds: number) {
  const motion = createSupportedMotion();
  let landed = false;
  for (let time = 0; time < seconds; time += 0.02) {
    const step = stepSupportedMotion(position, motion, dx * 0.02, dz * 0.02, 0.02, world);
    // A landing is told only by the step in which it happens, so it has to be gathered over the
    // walk.
    landed ||= step.landed;
  }
  return { motion, landed };
}

describe("an actor", () => {
  const { world } = enter();

  test("climbs a step, but neither furniture nor a wall, along which it slides", () => {
    const up = { x: 0, y: 0, z: 0 };
    walk(world, up, 1, 0, 2);
    // Two seconds at 1 m/s lead from 0 to 2, past the step's edge at x = 1.
    expect(up).toMatchObject({ x: expect.closeTo(2), y: expect.closeTo(0.25) });
    const stool = { x: 0, y: 0, z: 0 };
    walk(world, stool, -1, 0, 2);
    expect(stool.x).toBeGreaterThan(-1);
    const wall = { x: 0, y: 0, z: 1 };
    walk(world, wall, 0.5, 2, 1);
    // The wall takes away the z part of the move only; x still gains 0.5 m/s for one second.
    expect(wall.x).toBeCloseTo(0.5, 1);
    // The wall's face is at z = 2, and the body's radius of 0.23 keeps the centre away from it.
    expect(wall.z).toBeLessThan(2 - 0.2);
  });

  test("falls off an edge and lands", () => {
    const position = { x: 1.5, y: 0.25, z: 0 };
    const { landed, motion } = walk(world, position, -1, 0, 1.5);
    expect([landed, motion.grounded]).toEqual([true, true]);
    expect(position.y).toBeCloseTo(0);
  });

  test("moves no faster than it can, and not at all in no time", () => {
    const position = { x: 0, y: 0, z: 0 };
    const motion = createSupportedMotion();
    // An elapsed time that isn't a number counts as 0, and the step returns before it touches the
    // state.
    advanceSupportedMotion(position, motion, 1, 0, Number.NaN, world);
    expect([position.x, motion]).toEqual([0, createSupportedMotion()]);
    // The 0.1 s are cut to 0.045 s, in which 6 m/s allow 0.27 m of the metre asked for.
    advanceSupportedMotion(position, motion, 1, 0, 0.1, world);
    expect(position.x).toBeCloseTo(0.27);
  });

  test("falls when the floor under it goes", () => {
    const { world, floor } = enter();
    const position = { x: 0, y: 0, z: 0 };
    const motion = createSupportedMotion();
    // The first step notes the room's revision and a supported point; without them the change
    // below couldn't be noticed as one.
    advanceSupportedMotion(position, motion, 0, 0, 0.02, world);
    floor.position.y = -1;
    // An idle actor rests on its noted support until the revision is looked at again after 0.25 s.
    // That is the 13th step of 0.02 s, so the loop must last longer than that.
    for (let time = 0; time < 0.3; time += 0.02) {
      advanceSupportedMotion(position, motion, 0, 0, 0.02, world);
    }
    expect(motion.grounded).toBe(false);
    expect(position.y).toBeLessThan(0);
  });

  test("that falls onto something that doesn't bear it turns back", () => {
    // Left of x = 0.7 a body fits only above 0.2 m, so an actor that leaves the step at 0.25 hangs
    // over a floor that it can't reach.
    const trap: SupportWorld = { ...world, isBodyClear: (x, _, y) => x > 0.7 || y > 0.2 };
    const position = { x: 1.2, y: 0.25, z: 0 };
    const motion = createSupportedMotion();
    const step = (dx: number) => advanceSupportedMotion(position, motion, dx, 0, 0.02, trap);
    while (position.x > 0.65) step(-0.1);
    // With nothing asked for, one second covers the 0.18 s of being blocked and the way back.
    for (let count = 0; count < 50; count += 1) step(0);
    expect(motion).toMatchObject({
      recoveryReason: "contact-deadlock",
      recoveries: 1,
      grounded: true,
    });
    expect(position.y).toBeCloseTo(0.25);
  });

  test("that is walled in turns back to where it stood, or else asks for help", () => {
    // At 22.5 degrees the corridor lies midway between two of the probed directions, which are 45
    // degrees apart.
    const [cos, sin] = [Math.cos(Math.PI / 8), Math.sin(Math.PI / 8)];
    let isShut = false;
    /** A way so narrow that nobody finds it by trying the eight winds. */
    const corridor: SupportWorld = {
      ...world,
      // This is the distance from the corridor's middle line. A probe of 0.08 m ends 0.08 *
      // sin(22.5°), about 0.03 m, off that line and fails.
      contains: (x, z) => !isShut && Math.abs(x * sin - z * cos) < 0.003,
    };
    const position = { x: 0, y: 0, z: 0 };
    const { motion } = walk(corridor, position, cos, sin, 0.8);
    // Pushes along x, which soon runs into the corridor's side; the stall clock then needs 0.6 s
    // and the eight probes one step each.
    const push = (seconds: number) => {
      for (let time = 0; time < seconds; time += 0.02) {
        advanceSupportedMotion(position, motion, 0.01, 0, 0.02, corridor);
      }
    };
    const reached = position.x;
    push(1);
    expect(motion).toMatchObject({ recoveryReason: "enclosed-contact", recoveries: 1 });
    // The way back ends at least 0.18 m off, which is about 0.166 m along x.
    expect(position.x).toBeLessThan(reached - 0.15);
    // Now no point passes the containment test, so no trail point can be a goal and the count of
    // recoveries stays at 1.
    isShut = true;
    push(1.5);
    expect(motion).toMatchObject({ needsRescue: true, recoveries: 1 });
  });
});

describe("an actor whose way to bed ended early", () => {
  const floor = solid([-3, -0.1, -3], [3, 0, 3]);
  const world = createBedRecoveryWorld({
    geometry: createBedGeometryQueries([
      { id: "floor", kind: "architecture", nodes: [floor], standable: true },
    ]),
    contains: () => true,
    revision: () => 1,
  });
  // By default the record agrees with the character that `recover` places at the same height;
  // `change` spoils or extends single fields.
  const record = (height: number, change: Partial<BedTrackRecovery> = {}): BedTrackRecovery => ({
    supportKind: "feet",
    root: [0, height, 0],
    feet: [0, height, 0],
    velocity: [0, 0, 0],
    grounded: true,
    ...change,
  });
  // `takes` is the owner's answer when the actor is grounded: true takes the character over, false
  // leaves it with the recovery.
  function recover(height: number, change?: Partial<BedTrackRecovery>, takes = false) {
    const root = new Group();
    root.position.y = height;
    const character = { root, model: root, bones: {}, height: 1.66 };
    const recovery = createBedSupportedRecovery({ character, world, onGrounded: () => takes });
    const accepted = recovery.accept({ recovery: record(height, change) });
    return { recovery, accepted, root };
  }

  test("falls to its feet and is given back there", () => {
    const { recovery, root } = recover(0.2);
    expect(recovery.tick(0.05)).toMatchObject({ status: "recovering", grounded: false });
    for (let count = 0; count < 3; count += 1) recovery.tick(0.1);
    expect(recovery.diagnostic).toMatchObject({ status: "supported" });
    expect(root.position.y).toBeCloseTo(0);
    const { recovery: taken } = recover(0, {}, true);
    expect([taken.tick(0.02), taken.ownsCharacter]).toEqual([{ status: "done" }, false]);
  });

  test("stays on its knees until its owner knows how to get up", () => {
    // Three points in one line, 0.1 m apart, stand for the contact of the knees.
    const points = [0, 0.1, 0.2].map((x) => [x, 0, 0.1]);
    const knees = { supportKind: "knees", supportPatches: [{ points }] } as const;
    const { recovery, root } = recover(0, knees);
    expect(recovery.tick(0.1)).toMatchObject({ phase: "kneeling-handoff", requiresRecovery: true });
    expect(root.position.y).toBe(0);
    expect(recover(0, knees, true).recovery.tick(0.1)).toEqual({ status: "done" });
  });

  test("isn't taken over with a record of another moment", () => {
    // The recorded root is 0.02 mm above the real one, which is already too far.
    expect(recover(0, { root: [0, 2e-5, 0] }).accepted).toBe(false);
    expect(recover(0, { velocity: [0, Number.NaN, 0] }).accepted).toBe(false);
    const withPatches = (supportPatches: unknown) =>
      recover(0, { supportPatches } as object).accepted;
    // Malformed patches are refused, while null passes like a record without patches.
    expect([[null], {}, null].map(withPatches)).toEqual([false, false, true]);
  });
});
