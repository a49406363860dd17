import { type Box3, MathUtils, Vector3 } from "three";
import { throwIfAborted } from "../../../../lib/abort.ts";
import { clamp } from "../../../../lib/numbers.ts";
import type { FindFloor, FloorSearch, ReadyContext } from "../ambient-context.ts";

/** Metres of wall that stay above the picture, which sways a little. */
const HEADROOM = 0.1;

export const raised = (point: Vector3, by: number) => point.clone().setY(point.y + by);

/** Where the eye of somebody standing at this floor point is. */
export const eyeOver = (bounds: Box3, floor: Vector3) =>
  raised(floor, clamp((bounds.max.y - floor.y) * 0.57, 0.65, 1.4));

/** The level unit vector from one point towards another. */
export function heading(from: Vector3, to: Vector3, fallback = new Vector3()): Vector3 {
  const way = to.clone().sub(from).setY(0);
  return (way.lengthSq() > 1e-8 ? way : fallback).normalize();
}

/** The plain view from a floor point. `from` is where the camera was before. */
export function interiorView(bounds: Box3, floor: Vector3, from: Vector3, subject: Vector3 | null) {
  const centre = bounds.getCenter(new Vector3());
  const eye = eyeOver(bounds, floor);
  const look = (subject ?? centre).clone().setY(eye.y - 0.25);
  if (Math.hypot(look.x - eye.x, look.z - eye.z) >= 1) return { eye, look };
  const outward = heading(centre, from, new Vector3(0.7, 0, 0.7));
  return { eye, look: raised(eye, -0.2).addScaledVector(outward, -2) };
}

/**
 * How steeply one may look up, in radians, before it shows that rooms have no ceiling. The picture's
 * top edge climbs with depth alone, so the corner that lies deepest in the view decides for every aspect.
 */
export function wallTop({ min, max }: Box3, eye: Vector3, dx: number, dz: number): number {
  const farX = (dx > 0 ? max.x : min.x) - eye.x;
  const farZ = (dz > 0 ? max.z : min.z) - eye.z;
  const depth = (farX * dx + farZ * dz) / Math.hypot(dx, dz);
  return Math.atan2(max.y - HEADROOM - eye.y, depth);
}

/** `look`, lowered as far as it takes to keep what is above the walls out of the picture. */
export function roomFraming(
  bounds: Box3,
  eye: Vector3,
  look: Vector3,
  fov: number,
  result = new Vector3(),
): Vector3 {
  const [dx, dz] = [look.x - eye.x, look.z - eye.z];
  const reach = Math.hypot(dx, dz);
  result.copy(look);
  if (reach < 1e-6) return result;
  const pitch = wallTop(bounds, eye, dx, dz) - MathUtils.degToRad(fov) / 2;
  return result.setY(Math.min(look.y, eye.y + reach * Math.tan(pitch)));
}

export type SearchFloor = (
  preferredPoint?: Vector3,
  avoidPoints?: FloorSearch["avoidPoints"],
) => Promise<Vector3 | null>;

export function floorSearch(
  context: ReadyContext,
  findFloor: FindFloor,
  signal?: AbortSignal,
): SearchFloor {
  const { geometryRoot, bounds, camera } = context;
  return async (preferredPoint, avoidPoints) => {
    throwIfAborted(signal);
    const point = await findFloor(geometryRoot, bounds, camera, {
      signal,
      preferredPoint,
      avoidPoints,
    });
    throwIfAborted(signal);
    return point;
  };
}
