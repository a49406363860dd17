/** Putting the actor into a pose at once. It vouches for that place, not for a way to it. */
import type { Quaternion, Vector3 } from "three";
import { yawRotation } from "../../body/standing.ts";
import type { ActionRequest } from "../../room-model/action-request.ts";
import { isFinitePoint } from "../../room-model/floor-graph-port.ts";
import type { PlacementPreparation, PreparedPlacement } from "../motion/motion-types.ts";
import type { PlacementInspector, PlacementQuestion } from "../point-room-port.ts";
import { inspectFurniturePoseStructure } from "../transfers/pose-structure.ts";
import { moveRoot, poseRotation } from "../transfers/pose-trial.ts";
import {
  announceCurrent,
  type CommandFailure,
  type Director,
  dropTransfer,
  fail,
  isOwnerCurrent,
  makeCurrent,
  SOURCE_UNAVAILABLE,
} from "./director-state.ts";

type Refusal = Omit<CommandFailure, "request">;

interface Pose {
  placement: PreparedPlacement;
  rotation: Quaternion;
  /** Asks the room about this pose. */
  validate(stage: "preparation" | "contact"): Refusal | null;
}

const NO_POSE = "legacy-placement-pose-unavailable";

/** The reason for which a point room refuses a command's place, or null. */
export function placementRefusal(
  director: Director,
  { id, anchor = null, destination = null }: ActionRequest,
  phase: PlacementQuestion["phase"],
  pointRoom: PlacementInspector,
): string | null {
  const { character } = director;
  if (!isOwnerCurrent(director)) return SOURCE_UNAVAILABLE;
  if (!pointRoom.isCurrent() || !pointRoom.validatePlacement) {
    return "legacy-placement-inspector-unavailable";
  }
  try {
    const verdict = pointRoom.validatePlacement({ character, id, anchor, destination, phase });
    if (!isOwnerCurrent(director) || !pointRoom.isCurrent()) return SOURCE_UNAVAILABLE;
    if (!verdict) return "legacy-placement-inspector-empty";
    if (verdict.status === "supported") return null;
    return verdict.reason ?? "legacy-placement-unavailable";
  } catch {
    return "legacy-placement-inspector-failed";
  }
}

/** Where somebody who was placed on furniture stands after getting up. */
export function placedExit({ state: { anchor, pointOwner }, placementMode, room }: Director) {
  const exit = anchor && pointOwner?.exitFor?.(anchor);
  return exit ?? (placementMode ? anchor?.approach : null) ?? room.home;
}

function preparePose({ motion }: Director, { id, anchor }: ActionRequest, standing: Vector3) {
  if (!anchor) return { status: "supported", position: standing.clone() } as const;
  try {
    return motion.preparePlacement(anchor, id);
  } catch {
    return { status: "blocked", reason: NO_POSE } as const;
  }
}

function rotationFor({ motion, state, character }: Director, { id, anchor }: ActionRequest) {
  if (anchor) return poseRotation(motion, anchor, id);
  return state.anchor ? yawRotation(state.anchor.yaw) : character.root.quaternion.clone();
}

/** All that can be checked without touching the actor. */
function planPose(
  director: Director,
  command: ActionRequest,
  pointRoom: PlacementInspector,
): Pose | Refusal {
  const { state, character } = director;
  const standing =
    command.destination ?? (state.anchor ? placedExit(director) : character.root.position);
  const subject = command.anchor ? command : { ...command, destination: standing.clone() };
  const standingPhase = state.anchor ? "exit" : "standing";
  const validate: Pose["validate"] = (stage) => {
    const phase = !command.anchor ? standingPhase : stage === "contact" ? "contact" : "prepare";
    const reason = placementRefusal(director, subject, phase, pointRoom);
    return reason === null ? null : { reason, phase, stage };
  };
  const refused = (reason: string): Refusal => ({ reason, phase: "prepare", stage: "preparation" });

  const refusal = validate("preparation");
  if (refusal) return refusal;
  const placement: PlacementPreparation = preparePose(director, command, standing);
  if (placement.status !== "supported") return refused(placement.reason);
  if (!isFinitePoint(placement.position)) return refused(NO_POSE);
  const rotation = rotationFor(director, command);
  const isUnit = Math.abs(rotation.lengthSq() - 1) <= 0.001;
  if (!isUnit) return refused("legacy-placement-orientation-invalid");
  return validate("preparation") ?? { placement, rotation, validate };
}

/** Shows the pose and leaves it shown, refused or not. */
function tryPose(
  { character, motion, room, state, reducedMotion }: Director,
  { id, anchor = null }: ActionRequest,
  pointRoom: PlacementInspector,
  { placement, rotation, validate }: Pose,
): Refusal | null {
  const stage = "contact";
  try {
    moveRoot(character, placement.position, rotation);
    const settled = motion.settle({ id, anchor, time: state.clock, reducedMotion, placement });
    if (settled.status !== "supported") return { reason: settled.reason, phase: "settle", stage };
    const core = anchor && inspectFurniturePoseStructure(character, room.structuralCollision);
    if (!core || core.status === "supported") return validate(stage);
    pointRoom.rememberPoseCoreFailure?.(anchor, id, character, core);
    return { reason: core.reason ?? NO_POSE, phase: "contact", stage };
  } catch {
    return { reason: "legacy-placement-pose-failed", phase: "settle", stage };
  }
}

function commitPose(director: Director, command: ActionRequest, pointRoom: PlacementInspector) {
  const { state, character } = director;
  if (command.anchor) state.exitReceipt = null;
  else if (state.anchor ?? state.transition?.contactAnchor) {
    state.exitReceipt = { point: character.root.position.clone(), owner: pointRoom };
  }
  makeCurrent(state, command);
  dropTransfer(state);
  state.anchor = command.anchor ?? null;
  state.pointOwner = command.anchor ? pointRoom : null;
  state.path = [];
  state.transition = state.request = state.commandFailure = null;
  announceCurrent(director);
}

/** One transaction: a refusal, and a placement that isn't committed, leave the actor as it was. */
export function place(
  director: Director,
  command: ActionRequest,
  pointRoom: PlacementInspector,
  { commit = true } = {},
): boolean {
  const refuse = (refusal: Refusal) => fail(director, { request: command, ...refusal });
  const pose = planPose(director, command, pointRoom);
  if ("reason" in pose) return refuse(pose);
  let restore: () => void;
  try {
    restore = director.motion.checkpoint();
  } catch {
    return refuse({
      reason: "legacy-placement-checkpoint-failed",
      phase: "prepare",
      stage: "preparation",
    });
  }
  const refusal = tryPose(director, command, pointRoom, pose);
  if (refusal || !commit) restore();
  else commitPose(director, command, pointRoom);
  return refusal ? refuse(refusal) : true;
}
