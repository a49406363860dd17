import type { Object3D, Vector3 } from "three";
import {
  type PoseSnapshot,
  restorePose,
  showPoseBlend,
  snapshotPose,
} from "../../../lib/game/character/character-pose.ts";
import { nodesOf } from "../../../lib/game/character/character-rig.ts";
import type { ActionAnchor } from "../../room-model/action-request.ts";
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

interface Playback
  extends Omit<FurnitureTransfer, "status" | "sample" | "settle" | "retire" | "progress"> {
  isCurrent(): boolean;
  /** Poses the actor, who is posed for `from` now. */
  show(at: number, from: number): void;
  /** What speaks against the pose that is shown. */
  inspect(at: number): RefusedTransfer | null;
  settle: FurnitureTransfer["settle"];
  refusals: Readonly<Record<"ownerChanged" | "noProgress" | "notAtContact", RefusedTransfer>>;
}

/** A transfer at its start. */
export function createTransfer(playback: Playback): FurnitureTransfer {
  const { isCurrent, show, inspect, settle, refusals, ...way } = playback;
  let progress = 0;
  let retired = false;
  const isLost = () => retired || !isCurrent();
  return {
    get progress() {
      return progress;
    },
    ...way,
    status: "ready",
    sample(at) {
      if (isLost()) return refusals.ownerChanged;
      if (!(at >= 0 && at <= 1)) return refusals.noProgress;
      show(at, progress);
      const refusal = inspect(at);
      if (refusal) show(progress, progress);
      else progress = at;
      return refusal ?? { status: "supported", progress };
    },
    settle: () => (isLost() || progress !== 1 ? refusals.notAtContact : settle()),
    retire() {
      retired = true;
    },
  };
}
