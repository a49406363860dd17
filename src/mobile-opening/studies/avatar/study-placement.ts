/*
 * Looks for a spot where a person can stand by casting rays down onto a grid of points in a room.
 * A point counts only if the floor under its whole footprint is low and even, and the best-scored
 * point wins. The result is undefined when none qualifies.
 */
import { type Box3, type Camera, type Object3D, Raycaster, Vector3 } from "three";

/** All lengths are metres. */
const FOOTPRINT = [
  [0, 0],
  [0.18, 0],
  [-0.18, 0],
  [0, 0.18],
  [0, -0.18],
];
/** Above the room's bottom; anything higher is furniture. */
const MAX_FLOOR_HEIGHT = 0.2;
const MAX_UNEVENNESS = 0.06;
const SOLE_GAP = 0.006;
const GRID_STEPS = 10;

function standingHeight(root: Object3D, bounds: Box3, x: number, z: number): number | undefined {
  const heights: number[] = [];
  for (const [dx, dz] of FOOTPRINT) {
    // Starts a metre above the bounds, and hits come nearest first, so the highest surface hit
    // decides.
    const from = new Vector3(x + dx, bounds.max.y + 1, z + dz);
    const [hit] = new Raycaster(from, new Vector3(0, -1, 0)).intersectObject(root);
    if (!hit || hit.point.y > bounds.min.y + MAX_FLOOR_HEIGHT) return undefined;
    heights.push(hit.point.y);
  }
  const highest = Math.max(...heights);
  // Heights of 0.02 and 0.07 differ by 0.05 and pass, giving 0.076, just above the highest one.
  return highest - Math.min(...heights) <= MAX_UNEVENNESS ? highest + SOLE_GAP : undefined;
}

/** Free, even floor near the room's middle and the camera. Good enough for a study, not for a resident. */
export function placement(root: Object3D, bounds: Box3, camera: Camera): Vector3 | undefined {
  // Raycasting reads world matrices without updating them, so a root that hasn't been rendered yet
  // needs this first.
  root.updateWorldMatrix(true, true);
  const size = bounds.getSize(new Vector3());
  const centre = bounds.getCenter(new Vector3());
  let best: { point: Vector3; score: number } | undefined;
  // Runs from 1 to 9, which leaves out the edges and gives 81 points.
  for (let i = 1; i < GRID_STEPS; i += 1) {
    for (let j = 1; j < GRID_STEPS; j += 1) {
      const x = bounds.min.x + (size.x * i) / GRID_STEPS;
      const z = bounds.min.z + (size.z * j) / GRID_STEPS;
      const y = standingHeight(root, bounds, x, z);
      if (y === undefined) continue;
      const point = new Vector3(x, y, z);
      const score = 0.7 * point.distanceTo(centre) + 0.3 * point.distanceTo(camera.position);
      if (!best || score < best.score) best = { point, score };
    }
  }
  return best?.point;
}
