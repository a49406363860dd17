/** Every captured motion that a resident can perform, and the stage on which it dances. */
import { actionKind } from "../action-kinds.ts";
import { danceArrangement } from "./dance-arrangements.ts";
import {
  type MotionDefinition,
  PARTNER_DISTANCE,
  type Palette,
  RESTING_LIGHT,
  type StageFrame,
} from "./motion-definition.ts";
import { MUSIC_LABELS, SCORED, type ScoredRow } from "./motion-labels.ts";
import { type SharedMotion, sharedMotions } from "./shared-motions.ts";
import { studioDances, studioStageFrame } from "./studio-dances.ts";

export type { MotionDefinition, StageFrame };

type StageRow = [
  arc: number,
  distance: number,
  push: number,
  height: number,
  periodBeats: number,
  colours: Palette,
];

const STAGES: Record<string, StageRow> = {
  "chicken-banana": [0.22, 3.5, 0.12, 0.28, 32, ["#ffe1aa", "#9fddd1", "#e9b9c7"]],
  toothless: [0.32, 3.7, 0.16, 0.26, 48, ["#aae4d5", "#a8caff", "#ebc9ff"]],
  mamushi: [0.18, 3.4, 0.2, 0.36, 32, ["#e9b6d5", "#a8c5e9", "#ffe1b6"]],
  sugar: [0.36, 3.5, 0.22, 0.3, 64, ["#ffe1bb", "#a8dfe0", "#e4bcef"]],
  "sugar-v2": [0.28, 3.6, 0.16, 0.4, 48, ["#f3bfda", "#b7c7ef", "#f9d4a4"]],
  "khong-sao-ca": [0.16, 3.5, 0.16, 0.3, 32, ["#e5e8b9", "#b0dbd8", "#f0c4ba"]],
  "im-legit": [0.32, 3.7, 0.13, 0.3, 32, ["#b6cafa", "#ead0a4", "#b3e8d7"]],
  penguins: [0.22, 3.8, 0.12, 0.28, 48, ["#b6e1f3", "#f6dcb2", "#ded1fa"]],
  jellyfish: [0.35, 3.8, 0.2, 0.32, 64, ["#b6ded5", "#c7b7ed", "#f4c7b7"]],
  "gang-gang": [0.26, 3.5, 0.13, 0.36, 32, ["#edcaaa", "#adcddb", "#d6b7dc"]],
  freestyle: [0.38, 3.8, 0.17, 0.28, 48, ["#acceee", "#f0ceaa", "#b1ddd4"]],
  gangnam: [0.3, 3.8, 0.15, 0.35, 64, ["#bce2df", "#f7d7ac", "#d5c1ed"]],
};

function scoredMotion(
  [clip, label, description, music]: ScoredRow,
  variant: number,
): MotionDefinition {
  const beats = danceArrangement(clip)?.beats ?? 0;
  const isDance = beats > 0;
  const [arc, distance, push, height, periodBeats, colours] =
    STAGES[clip] ?? STAGES["chicken-banana"];
  return {
    id: `motion:${clip}`,
    clip,
    label,
    description,
    kind: isDance ? "dance" : "micro",
    category: isDance ? "dance" : "daily",
    loop: isDance,
    beats,
    palette: colours,
    music,
    musicLabel: isDance ? MUSIC_LABELS.score : "",
    bgm: {
      kind: "original-score",
      title: `${label} · 原创节拍配乐`,
      beatCount: beats,
      gain: 0.85,
      variant,
      originalSong: null,
    },
    camera: { arc, distance, push, height, periodBeats },
    lighting: { intensity: music === "funk" ? 2.8 : 3.2, breathing: 0.12, colours },
  };
}

const SHARED_PALETTE: Palette = ["#dcebd0", "#b7dce0", "#e8cfdc"];

function sharedMotion(item: SharedMotion, index: number): MotionDefinition {
  const { id: clip, label, group, duration } = item;
  const kind = actionKind(item);
  // Whole bars at 90 beats a minute.
  const beats = 4 * Math.max(1, Math.round((duration * 1.5) / 4));
  return {
    id: `motion:${clip}`,
    clip,
    label,
    kind,
    category: group,
    description: `${label} · ${duration.toFixed(1)} 秒`,
    tags: item.tags,
    sourcePack: item.pack,
    sourceDuration: duration,
    loop: kind !== "signature" && item.loop,
    beats,
    palette: SHARED_PALETTE,
    music: "soft",
    musicLabel: group === "dance" ? MUSIC_LABELS.soft : "",
    bgm: {
      kind: "original-score",
      title: `${label} · 轻律动`,
      beatCount: beats,
      gain: 0.65,
      variant: SCORED.length + index,
      originalSong: null,
    },
    camera: { arc: 0.18, distance: 3.5, push: 0.1, height: 0.3, periodBeats: 32 },
    lighting: { intensity: 2.8, breathing: 0.06, colours: SHARED_PALETTE },
  };
}

export const motionCatalog: readonly MotionDefinition[] = [
  ...studioDances,
  ...SCORED.map(scoredMotion),
  ...sharedMotions.map(sharedMotion),
];

const BY_ID = new Map(motionCatalog.map((definition) => [definition.id, definition]));
const ALIASES = new Map([
  ["dance", "motion:chicken-banana"],
  ["horse", "motion:gangnam"],
]);

/** The entry of an action id; a bare clip id finds none. */
export function motionDefinition(action: string): MotionDefinition | undefined {
  return BY_ID.get(ALIASES.get(action) ?? action);
}

/** The stage after `elapsed` seconds of a dance whose cycle lasts `duration`. */
export function danceStageFrame(
  elapsed: number,
  duration: number,
  definition: MotionDefinition,
  paired = false,
  reduced = false,
): StageFrame {
  const { beats, cues, camera, lighting, palette } = definition;
  const cycle = Math.max(0.01, duration);
  const beat = (Math.max(0, elapsed) / cycle) * beats;
  const bpm = (beats * 60) / cycle;
  if (cues)
    return { bpm, beat, ...studioStageFrame(elapsed, cycle, { cues, palette }, paired, reduced) };
  const phrase = reduced ? 0 : (beat * 2 * Math.PI) / camera.periodBeats;
  const swing = Math.sin(phrase);
  const swell = Math.sin(phrase / 2);
  return {
    bpm,
    beat,
    angle: swing * camera.arc,
    radius: camera.distance + (paired ? PARTNER_DISTANCE : 0) + swell * camera.push,
    elevation: camera.height + swell * 0.06,
    light: RESTING_LIGHT + swing * lighting.breathing,
    colours: palette,
  };
}
