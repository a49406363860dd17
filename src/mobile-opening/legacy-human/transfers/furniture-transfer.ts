import type { Object3D, Vector3 } from "three";
import {
  type PoseSnapshot,
  restorePose,
  showPoseBlend,
  snapshotPose,
} from "../../../lib/game/character/character-pose.ts";
import { nodesOf } from "../../../lib/game/character/character-rig.ts";
import type { ActionAnchor } from "../action-request.ts";
import type { PreparedPlacement } from "../motion/motion-types.ts";
import { liesUnder } from "./pose-structure.ts";

export interface RefusedTransfer {
  status: "blocked";
  reason: string;
  phase: "prepare" | "transfer" | "contact" | "standing";
  stage: "preparation" | "contact";
  /** Where the last arc was refused, at which part of the body, and how many were tried. */
  progress?: number;
  body?: unknown;
  attempts?: number;
}

/** The way between standing before a piece of furniture (progress 0) and the pose on it (1). */
export interface FurnitureTransfer {
  status: "ready";
  /** Of the whole way; seconds. */
  duration: number;
  anchor: ActionAnchor;
  prepared: PreparedPlacement;
  /** How high the root is lifted on its way into a bed; metres. */
  arc?: number;
  start: Vector3;
  end: Vector3;
  /** A refusal leaves the actor at the last accepted progress. */
  sample(progress: number): { status: "supported"; progress: number } | RefusedTransfer;
  /** At progress 1, hands the pose over to the motion. */
  settle(): { status: "supported" } | RefusedTransfer;
  retire(): void;
  readonly progress: number;
}

export function refusedTransfer(reason: string, phase: RefusedTransfer["phase"]): RefusedTransfer {
  return {
    status: "blocked",
    reason,
    phase,
    stage: phase === "prepare" ? "preparation" : "contact",
  };
}

export const isProgress = (progress: number) => progress >= 0 && progress <= 1;

/** The root and every node under it. */
export const capturePose = (root: Object3D): PoseSnapshot => snapshotPose(nodesOf(root));

export const rootPositionIn = (pose: PoseSnapshot, root: Object3D) =>
  pose.get(root)!.position.clone();

export function stillFits(pose: PoseSnapshot, root: Object3D): boolean {
  for (const node of pose.keys()) if (!liesUnder(node, root)) return false;
  return true;
}

/** Eases from one captured pose to another. World matrices are left to the caller. */
export function showBetween(start: PoseSnapshot, end: PoseSnapshot, progress: number): void {
  restorePose(end);
  if (progress < 1) showPoseBlend({ from: start, elapsed: progress, duration: 1 });
}
