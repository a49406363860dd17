/** The steps of trying a furniture pose on the visible actor. */
import type { Quaternion, Vector3 } from "three";
import type { Character } from "../../../lib/game/character/character.ts";
import { updateWorld } from "../../../lib/game/character/rig-space.ts";
import { type ActionAnchor, anchorRotation } from "../../room-model/action-request.ts";
import { isFinitePoint } from "../../room-model/floor-graph-port.ts";
import { refusedPose } from "../motion/motion-placement.ts";
import type {
  LegacyHumanMotion,
  PlacementPreparation,
  RefusedPose,
} from "../motion/motion-types.ts";
import type { PointRoom, RefusedPresentation } from "../point-room-port.ts";

export const NO_POSE = "furniture-pose-unavailable";

/** Somebody, and the furniture that they are to use. */
export interface PoseTrial {
  character: Character;
  motion: LegacyHumanMotion;
  pointRoom: PointRoom;
  anchor: ActionAnchor;
  id: string;
}

export function moveRoot({ root }: Character, position: Vector3, rotation: Quaternion): void {
  root.position.copy(position);
  root.quaternion.copy(rotation);
  updateWorld(root);
}

export const poseRotation = (motion: LegacyHumanMotion, anchor: ActionAnchor, id: string) =>
  motion.targetOrientation(anchor, id) ?? anchorRotation(anchor);

/** Shows the base that the final pose of this action is laid over. */
export function prepareBase(motion: LegacyHumanMotion, id: string): void {
  if (id === "sleep") motion.prepareTransferRest();
  else motion.prepareTransferStanding();
}

/** Whatever `run` does to the actor is taken back. */
export function withoutTrace<Result>(motion: LegacyHumanMotion, run: () => Result): Result {
  const restore = motion.checkpoint();
  try {
    return run();
  } finally {
    restore();
  }
}

/** Runs inside the presentation of both the room and the motion. The room may refuse to. */
export function present<Result>(
  { character, motion, pointRoom, anchor, id }: PoseTrial,
  run: () => Result,
  options: { probe: boolean },
): Result | RefusedPresentation {
  const inMotion = () => motion.withFurniturePresentation(anchor, run);
  if (!pointRoom.withFurniturePresentation) return inMotion();
  return pointRoom.withFurniturePresentation(anchor, id, character, inMotion, options);
}

/** A presentation that the room doesn't remember, with its refusal as that of a pose. */
export function presentOnTrial<Result extends { status: string }>(
  trial: PoseTrial,
  run: () => Result,
): Result | RefusedPose {
  const result = present(trial, run, { probe: true });
  return "status" in result ? result : refusedPose(result.reason);
}

/** Puts the actor into the final pose and leaves it there, refused or not. */
export function showFinalPose(trial: PoseTrial, time: number): PlacementPreparation {
  const { character, motion, anchor, id } = trial;
  prepareBase(motion, id);
  const placement = motion.preparePlacement(anchor, id);
  if (placement.status !== "supported") return placement;
  if (!isFinitePoint(placement.position)) return refusedPose(NO_POSE);
  moveRoot(character, placement.position, poseRotation(motion, anchor, id));
  const settled = motion.settle({ id, anchor, placement, time });
  return settled.status === "supported" ? (settled.placement ?? placement) : settled;
}
