/**
 * Metres and radians, y up. A body with yaw θ faces (sin θ, cos θ) in x and z, so a growing yaw
 * turns to its left.
 */
import { distanceToSegment } from "../../../plane.ts";

export interface PetPoint {
  x: number;
  y: number;
  z: number;
}

/** A height at which a pet can stand, or nothing where it can't. Zero is a height. */
export type PetContactHeight = number | null | undefined;

/** The ground at (x, z) near the height `y`, for paws that face `yaw`. */
export type PetContactProbe = (x: number, z: number, y: number, yaw: number) => PetContactHeight;

/** The longest way between two probes of the ground. */
export const PROBE_SPACING = 0.06;
/** The widest angle between two probes of a turn. */
export const TURN_PROBE_SPACING = 0.04;
const HEIGHT_TOLERANCE = 0.07;
const MAX_STEP = 0.5;

/** Whether a pet at height `y` can go on at `height`. */
export function isWithinStep(height: PetContactHeight, y: number): height is number {
  return typeof height === "number" && Math.abs(height - y) <= HEIGHT_TOLERANCE;
}

export function finitePetPoint(point: PetPoint | null | undefined): point is PetPoint {
  return !!point && [point.x, point.y, point.z].every(Number.isFinite);
}

export const copyPoint = ({ x, y, z }: PetPoint): PetPoint => ({ x, y, z });

export const groundDistance = (a: PetPoint, b: PetPoint) => Math.hypot(b.x - a.x, b.z - a.z);

/** From a point to the nearest point of a line between two others, on the ground. */
export const segmentGap = (point: PetPoint, a: PetPoint, b: PetPoint) =>
  distanceToSegment(
    [point.x, point.z],
    [
      [a.x, a.z],
      [b.x, b.z],
    ],
  );

export const yawToward = (from: PetPoint, to: PetPoint) => Math.atan2(to.x - from.x, to.z - from.z);

/** The point so far along `yaw`, at the same height. */
export function pointAhead({ x, y, z }: PetPoint, yaw: number, distance: number): PetPoint {
  return { x: x + Math.sin(yaw) * distance, y, z: z + Math.cos(yaw) * distance };
}

/** The shortest turn from one heading to another. An exact half turn goes left. */
export function petTurnDelta(current: number, desired: number): number {
  const delta = Math.atan2(Math.sin(desired - current), Math.cos(desired - current));
  return Math.PI - Math.abs(delta) <= 1e-8 ? Math.PI : delta;
}

/** Where a step along `yaw` ends, if the ground carries all of it. The paws face `footprintYaw`. */
export function petStep(
  from: PetPoint,
  yaw: number,
  distance: number,
  contact: PetContactProbe,
  footprintYaw = yaw,
): PetPoint | null {
  if (!finitePetPoint(from) || !Number.isFinite(yaw + footprintYaw)) return null;
  if (!(distance >= 0 && distance <= MAX_STEP)) return null;
  const probes = Math.max(1, Math.ceil(distance / PROBE_SPACING));
  let { y } = from;
  for (let probe = 1; probe <= probes; probe += 1) {
    const { x, z } = pointAhead(from, yaw, (distance * probe) / probes);
    const height = contact(x, z, y, footprintYaw);
    if (!isWithinStep(height, y)) return null;
    y = height;
  }
  return { ...pointAhead(from, yaw, distance), y };
}
