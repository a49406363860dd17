import type { PlanningToken } from "../../../lib/game/character/planning-tokens.ts";

/** The checkpoints of an isolated motion: its pose and the state of its solvers. */
export interface MotionCheckpoints {
  capturePlanningCheckpoint(): object | null;
  restorePlanningCheckpoint(token: object): boolean;
  releasePlanningCheckpoint(token: object): boolean;
}

/** The checkpoints of a planning actor's clocks. */
export interface AnimationCheckpoints {
  capturePlanningAnimationState(): PlanningToken | null;
  restorePlanningAnimationState(token: PlanningToken): boolean;
  releasePlanningAnimationState(token: PlanningToken): boolean;
}

/** Where a planning actor stands: pose, solvers and clocks. Both halves are always attempted. */
export interface PlanningCursor {
  /** May be called any number of times. */
  restore(): boolean;
  release(): boolean;
}

/** Tells which half could not be taken; then nothing is held. */
export function capturePlanningCursor(
  clocks: AnimationCheckpoints,
  motion: MotionCheckpoints,
): PlanningCursor | "motion" | "animation" {
  const pose = motion.capturePlanningCheckpoint();
  if (!pose) return "motion";
  const time = clocks.capturePlanningAnimationState();
  if (!time) {
    motion.releasePlanningCheckpoint(pose);
    return "animation";
  }
  const both = (first: boolean, second: boolean) => first && second;
  return {
    restore: () =>
      both(motion.restorePlanningCheckpoint(pose), clocks.restorePlanningAnimationState(time)),
    release: () =>
      both(motion.releasePlanningCheckpoint(pose), clocks.releasePlanningAnimationState(time)),
  };
}
