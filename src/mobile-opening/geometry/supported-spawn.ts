import { Box2, Vector2, Vector3 } from "three";
import { finish } from "../../lib/steps.ts";
import { displayError } from "../../localization/display-errors.ts";
import type { SurfaceHit } from "./surface-scans.ts";
import { AROUND, type SurfaceSupport } from "./surface-support.ts";

/** Whether a disc lies inside the area where one may walk. */
export type BoundaryTest = (x: number, z: number, radius: number) => boolean;

/** Room to stand in first with space to spare, then just enough; metres. */
const PROFILES = [
  { radius: 0.3, step: 0.2, margin: 0.32 },
  { radius: 0.23, step: 0.1, margin: 0.25 },
] as const;
/** Ground first, then landings and upper floors; each with a long way out first, then a short one. */
const PASSES = [
  { isRaised: false, exit: 0.3 },
  { isRaised: false, exit: 0.15 },
  { isRaised: true, exit: 0.3 },
  { isRaised: true, exit: 0.15 },
] as const;
const EXIT_STEP = 0.005;
const BODY_RADIUS = 0.23;
const MAX_AREA = 1600;
/** Supports up to this height count as ground, higher ones as raised. */
const GROUND = 0.08;
const RAISED_LEVELS = 8;

type Spot = readonly [x: number, z: number];
type Profile = (typeof PROFILES)[number];
type Pass = (typeof PASSES)[number];

interface Room {
  containsBoundary: BoundaryTest;
  support: SurfaceSupport;
}

/** Points of a grid inside the boundary, the nearest to the middle first. */
function* candidates(
  { min, max }: Box2,
  containsBoundary: BoundaryTest,
  { radius, step, margin }: Profile,
): Generator<void, Spot[]> {
  const centre = new Box2(min, max).getCenter(new Vector2());
  /** Sorted one by one: all spots of a big room at once would hold the page up. */
  const rings: { spot: Spot; distance: number }[][] = [];
  for (let x = min.x + margin; x <= max.x - margin; x += step) {
    for (let z = min.y + margin; z <= max.y - margin; z += step) {
      if (!containsBoundary(x, z, radius)) continue;
      const distance = Math.hypot(x - centre.x, z - centre.y);
      (rings[Math.floor(distance / step)] ??= []).push({ spot: [x, z], distance });
    }
    yield;
  }
  const spots: Spot[] = [];
  for (const ring of rings) {
    ring?.sort((a, b) => a.distance - b.distance);
    for (const { spot } of ring ?? []) spots.push(spot);
    yield;
  }
  return spots;
}

/** Whether a body can walk a way straight from `spot`, standing on `origin`. */
function isWayFree(
  [x, z]: Spot,
  origin: SurfaceHit,
  [dx, dz]: Spot,
  length: number,
  { containsBoundary, support }: Room,
): boolean {
  const groundAt = (px: number, pz: number, y: number) =>
    origin.kind === "architecture"
      ? support.findWalkSupport(px, pz, y, 0.3, BODY_RADIUS, Math.min(origin.y, y) + 0.06)
      : support.findMotionSupport(px, pz, y, 0.3, BODY_RADIUS);
  let { y } = origin;
  for (let step = 1; step <= Math.ceil(length / EXIT_STEP); step += 1) {
    const px = x + dx * step * EXIT_STEP;
    const pz = z + dz * step * EXIT_STEP;
    const ground = groundAt(px, pz, y);
    if (!ground || !containsBoundary(px, pz, BODY_RADIUS)) return false;
    if (ground.y < y - 0.06 || ground.y > y + 0.3) return false;
    if (!support.isBodyClear(px, pz, ground.y)) return false;
    // A footprint may bridge a hole; its middle may not.
    if (!support.findWalkSupport(px, pz, ground.y, 0, 0, ground.y + 0.002)) return false;
    ({ y } = ground);
  }
  return true;
}

/** The highest level at a spot where a body can stand and walk away, or null. */
function* standingPoint(
  spot: Spot,
  radius: number,
  { isRaised, exit }: Pass,
  room: Room,
): Generator<void, Vector3 | null> {
  const { support } = room;
  const [x, z] = spot;
  let upper = isRaised ? support.maxStandingY : GROUND;
  for (let level = 0; level < (isRaised ? RAISED_LEVELS : 1); level += 1) {
    const hit = support.findSupport(x, z, upper, 0, radius);
    if (!hit || hit.y > support.maxStandingY || (isRaised && hit.y < GROUND)) return null;
    if (support.isBodyClear(x, z, hit.y)) {
      for (const direction of AROUND) {
        const isFree = support.batchQueries(() => isWayFree(spot, hit, direction, exit, room));
        if (isFree) return new Vector3(x, hit.y, z);
        yield;
      }
    }
    upper = hit.y - 0.06;
  }
  return null;
}

/**
 * Looks for a first point in a room where a body stands free and can walk away. A big room without
 * one takes long: where the page must stay responsive, run the steps with `runQueriesInSlices`.
 */
export function* supportedSpawnSteps(
  polygon: readonly (readonly [x: number, z: number])[],
  containsBoundary: BoundaryTest,
  support: SurfaceSupport,
): Generator<void, Vector3> {
  const box = new Box2().setFromPoints(polygon.map(([x, z]) => new Vector2(x, z)));
  const size = box.getSize(new Vector2());
  const room = { containsBoundary, support };
  if (size.x * size.y > MAX_AREA) throw displayError("空间导航范围超出安全预算");
  for (const profile of PROFILES) {
    const spots = yield* candidates(box, containsBoundary, profile);
    for (const pass of PASSES) {
      for (const spot of spots) {
        const point = yield* standingPoint(spot, profile.radius, pass, room);
        if (point) return point;
        yield;
      }
    }
  }
  throw displayError("这个空间暂时没有足够的人物落脚位置");
}

/** The same search at once. Fails with a text for the visitor if there is no such point. */
export function chooseSupportedSpawn(...search: Parameters<typeof supportedSpawnSteps>): Vector3 {
  const [, , support] = search;
  return support.seatGeometry.batch(() => finish(supportedSpawnSteps(...search)));
}
