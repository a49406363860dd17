import type { ActionKind } from "../action-kinds.ts";

/** Colours as `#rrggbb`: the first tints the key light, the second the fill light. */
export type Palette = readonly [string, string, string];

/** Where a studio dance's camera and light are at the share `at` of its cycle. */
export interface StageCue {
  at: number;
  angle: number;
  distance: number;
  height: number;
  light: number;
}

export interface MotionMusic {
  kind: "recording" | "original-score";
  title: string;
  beatCount: number;
  gain: number;
  variant: number;
  originalSong: string | null;
  /** A recording's path below `marquil-roam/`. */
  asset?: string;
  /** Seconds into the recording at which the clip's cycle begins. */
  offset?: number;
}

/** Swing in radians, lengths in metres, and the beats of one phrase of its movement. */
export interface StageCamera {
  arc: number;
  distance: number;
  push: number;
  height: number;
  periodBeats: number;
}

/** One entry of the motion catalogue. */
export interface MotionDefinition {
  /** "motion:" and the clip. */
  id: string;
  /** The motion's own id, and the stem of its file `motions/<clip>.json`. */
  clip: string;
  label: string;
  labelEn?: string;
  kind: ActionKind;
  category: string;
  description: string;
  tags?: readonly string[];
  sourcePack?: string;
  /** Seconds, as authored. */
  sourceDuration?: number;
  loop: boolean;
  /** In one cycle of the clip. */
  beats: number;
  palette: Palette;
  music: "pop" | "funk" | "soft";
  musicLabel: string;
  /** The stem of the file to load for each kind of resident. */
  variants?: { boy: string; girl: string };
  bgm: MotionMusic;
  camera: StageCamera;
  lighting: { intensity: number; breathing: number; colours: Palette };
  /** Ascending in `at`, from 0 to 1. */
  cues?: readonly StageCue[];
}

/** Camera and light in one frame of a dance. */
export interface StageView {
  angle: number;
  /** The camera's distance and its height offset, in metres. */
  radius: number;
  elevation: number;
  light: number;
  colours: Palette;
}

export interface StageFrame extends StageView {
  bpm: number;
  /** Since the dance began; it doesn't wrap with the cycle. */
  beat: number;
}

export const RESTING_LIGHT = 0.72;
/** Metres that the camera steps back for two dancers. */
export const PARTNER_DISTANCE = 0.8;
