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
import { type SharedMotion, sharedMotions } from "./shared-motions.ts";
import { studioDances, studioStageFrame } from "./studio-dances.ts";

export type { MotionDefinition, StageFrame };

type ScoredRow = [
  clip: string,
  label: string,
  description: string,
  music: MotionDefinition["music"],
];

/** Those with an arrangement are dances; the others are small daily motions. */
const SCORED: ScoredRow[] = [
  ["chicken-banana", "Chicken Banana", "轻快摆臂 · 趣味热舞", "pop"],
  ["toothless", "无牙仔摇摆", "松弛摇摆 · 网络热门", "funk"],
  ["mamushi", "Mamushi", "青春律动 · 热门挑战", "pop"],
  ["sugar", "Sugar On My Tongue", "随性卡点 · 流行舞", "funk"],
  ["khong-sao-ca", "Khong Sao Ca", "轻松律动 · 随心踏步", "pop"],
  ["im-legit", "I'm Legit", "轻快律动 · 热门挑战", "pop"],
  ["penguins", "企鹅舞", "趣味踏步 · 网络热门", "pop"],
  ["jellyfish", "Jellyfish Jam", "自在摆动 · 趣味律动", "funk"],
  ["gang-gang", "Gang Gang", "流行律动 · 轻快卡点", "pop"],
  ["freestyle", "青春 Freestyle", "随性街舞 · 自由节奏", "funk"],
  ["sugar-v2", "Sugar · 另一段", "流行舞 · 第二段编排", "funk"],
  ["gangnam", "江南 Style", "经典骑马舞 · 完整动捕", "pop"],
  ["stretch", "伸个懒腰", "慢慢伸展 · 放松肩背", "soft"],
  ["unwind", "舒展肩颈", "轻松活动 · 自然停顿", "soft"],
  ["laugh", "开怀一笑", "自然笑姿 · 轻松互动", "soft"],
];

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
    musicLabel: isDance ? "原创节拍配乐" : "",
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
    musicLabel: group === "dance" ? "原创轻律动配乐" : "",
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
