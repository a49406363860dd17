import { type Ray, Vector3 } from "three";
import { clamp, isTriple } from "../../../../lib/numbers.ts";
import { isRecord } from "../../../../lib/strict-records.ts";

/** A rectangle on a wall in world metres. `right`, `up` and `normal` are as seen from the room. */
export interface WallFrame {
  center: Vector3;
  normal: Vector3;
  up: Vector3;
  right: Vector3;
  width: number;
  height: number;
}

export interface WallHit {
  /** 0 to 1 from the left edge, and from the bottom edge. */
  u: number;
  v: number;
  point: Vector3;
  distance: number;
}

const MAX_SIDE = 50;
const EDGE_TOLERANCE = 1e-9;

function vectorOf(value: unknown): Vector3 {
  const triple = isRecord(value) ? [value.x, value.y, value.z] : value;
  if (!isTriple(triple)) throw new Error("Invalid wall vector");
  return new Vector3(...triple);
}

const isSide = (side: unknown): side is number =>
  typeof side === "number" && side > 0 && side <= MAX_SIDE;

export function createWallFrame(frame: unknown): WallFrame {
  const fields = isRecord(frame) ? frame : {};
  const [center, normal] = [vectorOf(fields.center), vectorOf(fields.normal)];
  const { width, height } = fields;
  if (normal.lengthSq() < 1e-12 || !isSide(width) || !isSide(height)) {
    throw new Error("Invalid wall rectangle");
  }
  normal.normalize();
  const up = new Vector3(0, 1, 0).addScaledVector(normal, -normal.y);
  if (up.lengthSq() < 1e-8) throw new Error("Wall rectangle must have an upright direction");
  const right = up.normalize().clone().cross(normal).normalize();
  return { center, normal, up, right, width, height };
}

/** A ray from behind the wall, or along it, never hits. */
export function intersectWall({ origin, direction }: Ray, frame: WallFrame): WallHit | undefined {
  const facing = direction.dot(frame.normal);
  const along = frame.center.clone().sub(origin).dot(frame.normal) / facing;
  if (!(facing < -1e-6 && along >= 0)) return undefined;
  const point = origin.clone().addScaledVector(direction, along);
  const local = point.clone().sub(frame.center);
  const u = 0.5 + local.dot(frame.right) / frame.width;
  const v = 0.5 + local.dot(frame.up) / frame.height;
  if (![u, v].every((at) => at >= -EDGE_TOLERANCE && at <= 1 + EDGE_TOLERANCE)) return undefined;
  return { u: clamp(u, 0, 1), v: clamp(v, 0, 1), point, distance: point.distanceTo(origin) };
}

export const wallRayToUV = (ray: Ray, frame: unknown) => intersectWall(ray, createWallFrame(frame));
