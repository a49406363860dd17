import type { RecordingFrame } from "../../../lib/game/motion/dance-recording.ts";
import type { ScoreFrame } from "../../../lib/game/motion/dance-score.ts";
import type { MotionDefinition, StageFrame } from "../../../lib/game/motion/motion-definition.ts";

/** Stands for one preparation; only its identity matters. */
export type DanceTicket = Readonly<Record<never, never>>;

export const STANDING_TIMEOUT = "dance-standing-timeout";

export interface DanceFailure {
  stage: `${"standing" | "playback"}-${"admission" | "settlement"}`;
  reason: string;
}

/** Seconds. */
export interface DanceState {
  id: string;
  phase: "settling" | "playing";
  elapsed: number;
  duration: number;
  /** What the resident does instead of standing still. */
  waiting?: {
    phase?: string;
    moving: boolean;
    id: string;
    reason?: string | null;
    activity: string;
  };
}

/** One frame of a dance, with the place in its recording or in its score. */
export type DanceFrame = { elapsed: number; duration: number; stage: StageFrame | null } & (
  | RecordingFrame
  | { score: ScoreFrame }
);

/** Null at every cancel; an error, with a source text, follows the null of a dance that never began. */
export type DanceReport = DanceFrame | { error: string } | null;

/** A presence host's means of making its resident dance. */
export interface DanceOperations {
  danceChoices(): MotionDefinition[];
  prepareDance(id: string): Promise<DanceTicket>;
  settleDance(ticket: DanceTicket): Promise<boolean>;
  startDance(ticket: DanceTicket): boolean;
  cancelDance(): void;
  danceFailure(): DanceFailure | null;
}
