import type { Vector3 } from "three";

/** Something that happens when the resident touches a thing, such as a lamp going on. */
export interface EnvironmentEffect {
  current(): boolean;
  /** In the world; nothing once the effect is no longer current. */
  target(): { point: Vector3 } | null | undefined;
  /** Is called at most once. True when the effect took place. */
  commit(): boolean;
}

export interface EnvironmentActionState {
  readonly phase:
    | "exit"
    | "planning"
    | "approach"
    | "stand"
    | "turn"
    | "reach"
    | "recover"
    | "complete"
    | "cancelled";
  readonly done: boolean;
  readonly committed: boolean;
  readonly reason: string | null;
  /** Of the fingertip at the moment of the touch; metres. */
  readonly handError: number | null;
  readonly maxSliceMs: number;
}

export interface EnvironmentAction {
  snapshot(): EnvironmentActionState;
  cancel(reason: string): void;
}
