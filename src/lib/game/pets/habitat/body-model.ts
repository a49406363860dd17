/** A pet as a few capsules: whether it fits somewhere, standing or lying. */
import { Vector3 } from "three";
import { finitePetPoint, isWithinStep } from "../ground/ground-step.ts";
import type { PawPlace } from "../model/footprint.ts";
import type { Body, Ground } from "./ground.ts";
import { measuredPaws } from "./paw-layouts.ts";
import { footprint } from "./paw-support.ts";
import type { PetGeometry } from "./pet-geometry.ts";
import type { PetPose } from "./scene-activity-policy.ts";

/** Fur and tail may brush a thing: only this share of the body's length and width is solid. */
export const PET_HORIZONTAL_CORE_RATIO = 0.8;
/** Metres by which a thing may press into a standing pet. */
export const PET_COMPLIANT_CONTACT_MAX_DEPTH = 0.03;
export const PET_COMPLIANT_CONTACT_DEPTH_PER_SIZE = 0.024;

/** For size 1, and before the core ratio. */
type Offset = readonly [forward: number, side: number, height: number];
type Limb = readonly [from: Offset, to: Offset, radius: number];

const TRUNK: readonly Limb[] = [
  [[-0.24, 0, 0.4], [0.26, 0, 0.4], 0.145],
  [[0.34, 0, 0.43], [0.34, 0, 0.57], 0.11],
];
const LYING: readonly Limb[] = [
  [[-0.32, -0.1, 0.16], [0.34, -0.1, 0.16], 0.12],
  [[-0.32, 0.1, 0.16], [0.34, 0.1, 0.16], 0.12],
  [[0.39, 0, 0.16], [0.45, 0, 0.22], 0.09],
];
const PLAIN_FEET: readonly PawPlace[] = [0.29, -0.27].flatMap((forward) =>
  [0.115, -0.115].map((side) => ({ forward, side })),
);
const LEG_RADIUS = 0.045;
const BOUNDARY_RADIUS = 0.19;
const MAX_LEG_PIECES = 12;
const MAX_SETTLING_PASSES = 3;

const [start, end] = [new Vector3(), new Vector3()];

/** Sets a point to a place of the body. Its sine and cosine are worked out once for all limbs. */
function createPlacing({ point, yaw }: Body) {
  const [sin, cos] = [Math.sin(yaw), Math.cos(yaw)];
  return (target: Vector3, forward: number, side: number, height: number) => {
    const x = point.x + forward * sin + side * cos;
    return target.set(x, point.y + height, point.z + forward * cos - side * sin);
  };
}

type CapsuleClear = PetGeometry["capsuleClear"];

function limbsClear(
  isClear: CapsuleClear,
  body: Body,
  limbs: readonly Limb[],
  depth?: number,
): boolean {
  const core = body.size * PET_HORIZONTAL_CORE_RATIO;
  const place = createPlacing(body);
  const at = (target: Vector3, [forward, side, height]: Offset) =>
    place(target, forward * core, side * core, height * body.size);
  return limbs.every(([from, to, radius]) =>
    isClear(at(start, from), at(end, to), radius * core, depth),
  );
}

/** The test of a capsule overrates how deep a slanted face reaches into a long one; hence the pieces. */
function legsClear(isClear: CapsuleClear, body: Body, depth: number): boolean {
  const { size } = body;
  const place = createPlacing(body);
  const core = size * PET_HORIZONTAL_CORE_RATIO;
  const paws = measuredPaws(body.profile, size);
  const [feet, scale] = paws ? [paws.feet, 1] : [PLAIN_FEET, core];
  const [bottom, radius] = [0.065 * size + 0.01, LEG_RADIUS * core];
  const length = 0.26 * size - bottom;
  const pieces = Math.ceil(length / radius);
  let piecesLeft = paws && pieces >= 2 && pieces <= 8 ? MAX_LEG_PIECES : 0;

  const columnClear = ({ forward, side }: PawPlace, from: number, to: number) => {
    place(start, forward * scale, side * scale, bottom + length * from);
    end.copy(start).y += length * (to - from);
    return isClear(start, end, radius, depth);
  };
  const piecesClear = (foot: PawPlace) => {
    if (pieces > piecesLeft) return false;
    piecesLeft -= pieces;
    for (let piece = 0; piece < pieces; piece += 1)
      if (!columnClear(foot, piece / pieces, (piece + 1) / pieces)) return false;
    return true;
  };
  return [...feet].reverse().every((foot) => columnClear(foot, 0, 1) || piecesClear(foot));
}

/** Whether the standing body is inside the room and inside nothing else. */
export function clear(
  { geometry, boundary }: Ground,
  body: Body,
  isClear: CapsuleClear = geometry.capsuleClear,
): boolean {
  const { point, yaw, size } = body;
  if (!finitePetPoint(point) || !Number.isFinite(yaw) || !(size >= 0.35 && size <= 1.5))
    return false;
  const depth = Math.min(
    PET_COMPLIANT_CONTACT_MAX_DEPTH,
    PET_COMPLIANT_CONTACT_DEPTH_PER_SIZE * size,
  );
  return (
    boundary(point.x, point.z, BOUNDARY_RADIUS * size * PET_HORIZONTAL_CORE_RATIO) &&
    limbsClear(isClear, body, TRUNK, depth) &&
    legsClear(isClear, body, depth)
  );
}

/** The same for a body on its feet, of which a route asks thousands of times. */
function standsClear(ground: Ground, body: Body): boolean {
  const { geometry, freeSpace } = ground;
  const isFree = freeSpace.around(body.point.y, body.size);
  return clear(
    ground,
    body,
    (from, to, radius, depth) =>
      isFree(from, to, radius) || geometry.capsuleClear(from, to, radius, depth),
  );
}

/** The height near the body's own at which it stands free, or null. */
export function supportedHeight(ground: Ground, body: Body, turn = false): number | null {
  const { geometry, scanner } = ground;
  // Things are classified at the start of a scan, and no paw may meet an unclassified stove.
  if (scanner.getState().revision !== geometry.getRevision()) scanner.advance(0.1, 1);
  const at = (y: number): Body => ({ ...body, point: { x: body.point.x, y, z: body.point.z } });
  let height = body.point.y;
  for (let pass = 0; pass < MAX_SETTLING_PASSES; pass += 1) {
    const found = footprint(ground, at(height), { turn })?.y;
    if (!isWithinStep(found, body.point.y)) return null;
    if (Math.abs(found - height) <= 1e-5) return standsClear(ground, at(found)) ? found : null;
    height = found;
  }
  return null;
}

export function poseFits(ground: Ground, body: Body, pose: PetPose, supportId?: string): boolean {
  if (pose === "sit") return footprint(ground, body, { supportId }) !== null && clear(ground, body);
  return (
    footprint(ground, body, { supportId, pose }) !== null &&
    limbsClear(ground.geometry.capsuleClear, body, LYING)
  );
}
