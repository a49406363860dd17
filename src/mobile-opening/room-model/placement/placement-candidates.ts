/*
 * Pools two coarse grids over the room's bounds with a finer raster of the floor, if one is given,
 * then drops the points near avoided places and sorts the rest by score, lowest first. Nothing
 * here tests whether a body fits.
 */
import { type Box3, Vector3 } from "three";
import { planDistance } from "../floor/floor-samples.ts";

export interface CandidateOptions {
  /** Places to keep away from, by 0.9 m unless said. Heights don't count. */
  avoidPoints?: readonly { point: Vector3; radius?: number }[];
  preferredPoint?: Vector3 | null;
}

const DIVISIONS = [10, 18];
const PROFILE = { inset: 0.25, step: 0.1, points: 4000 };

function* coarseGrids({ min, max }: Box3) {
  for (const count of DIVISIONS) {
    // Running from 1 to count - 1 keeps points off the bounds' edges: 81 points for 10 divisions,
    // 289 for 18.
    for (let i = 1; i < count; i += 1) {
      for (let j = 1; j < count; j += 1) {
        const x = min.x + ((max.x - min.x) * i) / count;
        yield new Vector3(x, min.y, min.z + ((max.z - min.z) * j) / count);
      }
    }
  }
}

function* fineProfile({ box: { min, max }, y }: { box: Box3; y: number }) {
  const { inset, step } = PROFILE;
  // Shared by both loops, so on a large floor the raster stops before the high x end.
  let left = PROFILE.points;
  for (let x = min.x + inset; x <= max.x - inset && left; x += step) {
    for (let z = min.z + inset; z <= max.z - inset && left; z += step) {
      left -= 1;
      yield new Vector3(x, y, z);
    }
  }
}

/** Places to try for a standing body, the best first: near the preferred point, else the middle. */
export function placementCandidates(
  bounds: Box3,
  floor: { box: Box3; y: number } | undefined,
  eye: Vector3,
  { avoidPoints = [], preferredPoint }: CandidateOptions = {},
): Vector3[] {
  const centre = bounds.getCenter(new Vector3());
  // Without a preferred point, 2 m from the centre and 1 m from the eye score 1.7.
  const scoreOf = (point: Vector3) =>
    preferredPoint?.distanceTo(point) ??
    0.7 * point.distanceTo(centre) + 0.3 * point.distanceTo(eye);
  const isAvoided = (candidate: Vector3) =>
    avoidPoints.some(({ point, radius = 0.9 }) => planDistance(point, candidate) < radius);
  return [...coarseGrids(bounds), ...(floor ? fineProfile(floor) : [])]
    .filter((point) => !isAvoided(point))
    .map((point) => ({ point, score: scoreOf(point) }))
    .sort((a, b) => a.score - b.score)
    .map(({ point }) => point);
}
