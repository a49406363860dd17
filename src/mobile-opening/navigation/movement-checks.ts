/** What no sidecar can know beforehand: who walks, and who is in the way. */
import { Matrix4, Quaternion, Vector3 } from "three";
import { isOccupantCylinder } from "../legacy-human/human-placement-occupants.ts";
import type { RoomWalker } from "../room-model/resident-room.ts";
import type { PlacementOccupant, RoomBuildOptions } from "../room-model/room-context.ts";
import { LEGACY_PROFILE } from "./sidecar/legacy-navigation-identity.ts";

export type Occupancy = Pick<RoomBuildOptions, "getOccupants" | "getCharacter">;
/** The upright heading of somebody who has yet to get up. */
export type Prospective = { quaternion: Quaternion } | null | undefined;
/** Why a root may not be at a point, if it may not. */
export type MovementTest = (point: Vector3) => string | undefined;

type Walker = RoomWalker | null | undefined;

const IDENTITY = new Matrix4().elements;
const UP = new Vector3(0, 1, 0);
const UNSCALED = new Vector3(1, 1, 1);

/** Everybody but the walker, or why they can't be told. */
export function readOthers(
  { getOccupants }: Occupancy,
  walker: Walker,
): readonly PlacementOccupant[] | "unavailable" | "invalid" {
  try {
    const rows = getOccupants?.();
    if (!Array.isArray(rows)) return "unavailable";
    const others = rows.filter((row) => !walker?.root || row?.root !== walker.root);
    return others.every(isOccupantCylinder) ? others : "invalid";
  } catch {
    return "unavailable";
  }
}

/** Whether an occupant reaches into an upright body on that spot. */
export function overlaps(
  { position, radius, minY, maxY }: PlacementOccupant,
  { x, y, z }: { x: number; y: number; z: number },
  body: { radius: number; height: number } = {
    radius: LEGACY_PROFILE.walkRadius,
    height: LEGACY_PROFILE.bodyBoundsHeight,
  },
): boolean {
  const isLevel = maxY >= y && minY <= y + body.height;
  return isLevel && Math.hypot(position.x - x, position.z - z) < radius + body.radius;
}

function fitsProfile({ root, height, disposed }: RoomWalker, prospective: Prospective): boolean {
  if (!root || disposed || !(Math.abs(height - LEGACY_PROFILE.actorHeight) <= 1e-8)) return false;
  root.updateWorldMatrix(true, false);
  // The driver's positions are the parent's and a sidecar's are the world's.
  const frame = root.parent?.matrixWorld.elements ?? IDENTITY;
  const rotation = prospective?.quaternion ?? root.getWorldQuaternion(new Quaternion());
  return (
    frame.every((element, at) => Math.abs(element - IDENTITY[at]) <= 1e-8) &&
    root.getWorldScale(new Vector3()).distanceToSquared(UNSCALED) <= 1e-16 &&
    UP.clone().applyQuaternion(rotation).distanceToSquared(UP) <= 1e-16
  );
}

/** Published proofs hold for one upright body of one size. */
export const actorProfileCheck = (walker: Walker, prospective?: Prospective) =>
  walker && fitsProfile(walker, prospective) ? undefined : "legacy-artifact-actor-profile-mismatch";

/** Reads the occupants once. Use the answer within one query, and drop it. */
export function movementBatch(
  occupancy: Occupancy,
  walker: Walker = occupancy.getCharacter?.(),
  prospective?: Prospective,
): MovementTest {
  const others = readOthers(occupancy, walker);
  if (others === "unavailable") return () => "legacy-artifact-occupancy-unavailable";
  const mismatch = actorProfileCheck(walker, prospective);
  if (mismatch) return () => mismatch;
  if (others === "invalid") return () => "legacy-artifact-occupancy-invalid";
  return (point) =>
    others.some((other) => overlaps(other, point)) ? "legacy-artifact-route-occupied" : undefined;
}
