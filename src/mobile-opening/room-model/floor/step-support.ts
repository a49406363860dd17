import {
  AROUND,
  type SurfaceHit,
  type SurfaceSupport,
} from "../../geometry/presence-geometry-runtime.ts";
import { MAX_STEP } from "../floor-graph-port.ts";

/** `y` is the face under the body's centre. */
export interface StepSupport extends SurfaceHit {
  /** The highest thing under the footprint, from which the body's clearance is tested. */
  navigationBodyY: number;
  /** A gap between two baked faces was bridged. */
  seam?: true;
}

export const FOOTPRINT_RADIUS = 0.23;
/** How far from the room's floor height a face is still floor. */
export const FLOOR_RANGE = 0.08;
/** How far to either side a seam's banks are looked for, and how much their heights may differ. */
export const SEAM_RADIUS = 0.008;

const FOOTPRINT = [[0, 0] as const, ...AROUND].map(([x, z]) => [
  x * FOOTPRINT_RADIUS,
  z * FOOTPRINT_RADIUS,
]);
const SEAM_AXES = [AROUND[0], AROUND[2], AROUND[4], AROUND[5]];

function floorOrSeam(
  { seatGeometry }: SurfaceSupport,
  x: number,
  z: number,
  floorY: number,
  radius: number,
): SurfaceHit | undefined {
  const floorAt = (dx: number, dz: number): SurfaceHit | undefined =>
    seatGeometry.down(x + dx * radius, z + dz * radius, floorY + 0.062, floorY - FLOOR_RANGE)[0];
  const hit = floorAt(0, 0);
  if (hit) return hit;
  for (const [dx, dz] of SEAM_AXES) {
    const [a, b] = [floorAt(dx, dz), floorAt(-dx, -dz)];
    if (a && b && a.id === b.id && Math.abs(a.y - b.y) <= SEAM_RADIUS) {
      return { ...a, y: (a.y + b.y) / 2 };
    }
  }
  return undefined;
}

function bridgeSeam(
  support: SurfaceSupport,
  x: number,
  z: number,
  floorY: number,
  maxStep: number,
  radius: number,
): StepSupport | null {
  const samples: SurfaceHit[] = [];
  for (const [dx, dz] of FOOTPRINT) {
    const sample = floorOrSeam(support, x + dx, z + dz, floorY, radius);
    if (!sample) return null;
    samples.push(sample);
  }
  const heights = samples.map(({ y }) => y);
  const floor = Math.max(...heights);
  if (floor - Math.min(...heights) > 0.045 || Math.abs(floor - floorY) > FLOOR_RANGE) return null;
  const [top, bottom] = [floor + maxStep + 0.001, floor - 0.02];
  const navigationBodyY = FOOTPRINT.reduce((y, [dx, dz]) => {
    const [hit] = support.seatGeometry.down(x + dx, z + dz, top, bottom, true, 0.2, true);
    return Math.max(y, hit?.y ?? y);
  }, floor);
  const fits =
    navigationBodyY <= floor + maxStep + 0.0001 && support.isBodyClear(x, z, navigationBodyY);
  return fits ? { ...samples[0], navigationBodyY, seam: true } : null;
}

/** Where a body stands at a place: on the floor or on something low, with room above. Else null. */
export function navigationStepSupport(
  support: SurfaceSupport,
  x: number,
  z: number,
  floorY: number,
  maxStep = MAX_STEP,
  seamRadius = SEAM_RADIUS,
): StepSupport | null {
  const isValid =
    [x, z, floorY, seamRadius].every(Number.isFinite) && maxStep >= 0 && maxStep <= 0.3;
  if (!isValid) return null;
  const geometry = support.seatGeometry;
  return geometry.batch(() => {
    const step = support.findStepSupport(x, z, floorY, maxStep, FOOTPRINT_RADIUS);
    if (!step) {
      const radius = Math.min(SEAM_RADIUS, seamRadius);
      return radius > 0 ? bridgeSeam(support, x, z, floorY, maxStep, radius) : null;
    }
    const [top, bottom] = [floorY + maxStep + 0.002, floorY - FLOOR_RANGE];
    const [centre] = geometry.surfaceDown(x, z, top, bottom, { minNormalY: 0.55, maxHits: 8 });
    return centre ? { ...centre, navigationBodyY: step.y } : null;
  });
}
