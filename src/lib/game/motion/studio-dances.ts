import { MathUtils } from "three";
import {
  type MotionDefinition,
  PARTNER_DISTANCE,
  type Palette,
  RESTING_LIGHT,
  type StageCue,
  type StageView,
} from "./motion-definition.ts";
import { MUSIC_LABELS, STUDIO_LABELS } from "./motion-labels.ts";

interface StudioSpec {
  key: keyof typeof STUDIO_LABELS;
  labelEn: string;
  /** Seconds. */
  duration: number;
  beats: number;
  intensity: number;
  /** Seconds of the recording before the cycle begins. */
  offset: number;
  palette: Palette;
  tags: string[];
  cues: [at: number, angle: number, distance: number, height: number, light: number][];
}

const SPECS: StudioSpec[] = [
  {
    key: "pjsk",
    labelEn: "PJSK Pop",
    duration: 14.133333206176758,
    beats: 32,
    intensity: 2.6,
    offset: 0,
    palette: ["#ffe1bc", "#b9dcec", "#e9c5df"],
    tags: ["pjsk", "世界计划", "元气"],
    cues: [
      [0, 0, 3.6, 0.05, 0.7],
      [0.2, -0.12, 3.9, 0.08, 0.76],
      [0.42, 0.14, 3.5, 0.02, 0.8],
      [0.64, 0, 3.8, 0.08, 0.74],
      [0.85, -0.08, 3.5, 0.03, 0.8],
      [1, 0, 3.6, 0.05, 0.7],
    ],
  },
  {
    key: "gokuraku",
    labelEn: "Gokuraku Jodo",
    duration: 13.800000190734863,
    beats: 32,
    intensity: 1.6,
    offset: 0,
    palette: ["#e0ecff", "#d4e6ec", "#e5dbea"],
    tags: ["琵琶曲", "极乐净土", "和风"],
    cues: [
      [0, 0, 3.7, -0.04, 0.7],
      [0.3, 0.07, 3.6, -0.02, 0.76],
      [0.6, -0.07, 3.7, -0.04, 0.7],
      [0.85, 0, 3.55, -0.02, 0.76],
      [1, 0, 3.7, -0.04, 0.7],
    ],
  },
  {
    key: "kungfu",
    labelEn: "Kung Fu Groove",
    duration: 17.066667556762695,
    beats: 32,
    intensity: 1.8,
    offset: 0,
    palette: ["#f8e4c8", "#dce8ee", "#efcfb0"],
    tags: ["学功夫", "练武术", "功夫"],
    cues: [
      [0, 0, 3.4, -0.15, 0.7],
      [0.3, -0.06, 3.55, -0.12, 0.77],
      [0.6, 0.07, 3.4, -0.15, 0.72],
      [0.83, 0, 3.6, -0.12, 0.8],
      [1, 0, 3.4, -0.15, 0.7],
    ],
  },
  {
    key: "shuffle",
    labelEn: "Shuffle Steps",
    duration: 12.066666603088379,
    beats: 24,
    intensity: 1.6,
    offset: 2.1,
    palette: ["#c6ddf4", "#d6e5ee", "#e6d6c0"],
    tags: ["闪身步", "浪子踢球", "狗熊哆嗦毛"],
    cues: [
      [0, 0, 4, -0.42, 0.7],
      [0.35, 0.09, 3.8, -0.38, 0.76],
      [0.66, -0.09, 3.65, -0.42, 0.8],
      [1, 0, 4, -0.42, 0.7],
    ],
  },
  {
    key: "beat-it",
    labelEn: "Beat It",
    duration: 22.066667556762695,
    beats: 48,
    intensity: 1.9,
    offset: 0,
    palette: ["#ffe3b9", "#e8d5c1", "#dadfe8"],
    tags: ["beat it"],
    cues: [
      [0, 0, 3.55, -0.5, 0.72],
      [0.25, -0.1, 3.7, -0.45, 0.8],
      [0.5, 0.08, 3.55, -0.5, 0.75],
      [0.75, -0.06, 3.75, -0.45, 0.8],
      [1, 0, 3.55, -0.5, 0.72],
    ],
  },
  {
    key: "magic-melody",
    labelEn: "Magic Melody",
    duration: 28.733333587646484,
    beats: 56,
    intensity: 1.8,
    offset: 0,
    palette: ["#e5f2ce", "#e4d4f0", "#f7dfdd"],
    tags: ["巴啦啦小魔仙", "梦幻旋律", "奇迹舞步"],
    cues: [
      [0, 0, 3.6, -0.04, 0.72],
      [0.23, -0.08, 3.5, 0, 0.78],
      [0.48, 0.1, 3.7, -0.04, 0.72],
      [0.76, 0, 3.45, 0, 0.8],
      [1, 0, 3.6, -0.04, 0.72],
    ],
  },
];

function studioDance(spec: StudioSpec, variant: number): MotionDefinition {
  const label = STUDIO_LABELS[spec.key];
  const { labelEn, duration, beats, intensity, offset, palette, tags } = spec;
  const clip = `studio-${spec.key}`;
  const cues = spec.cues.map(([at, angle, distance, height, light]) => ({
    at,
    angle,
    distance,
    height,
    light,
  }));
  const { distance, height } = cues[0];
  return {
    id: `motion:${clip}`,
    clip,
    label,
    labelEn,
    kind: "dance",
    category: "dance",
    description: `${duration.toFixed(1)} 秒 · 参考运镜与配乐`,
    tags,
    sourcePack: "user-dances-20261012",
    sourceDuration: duration,
    loop: true,
    beats,
    palette,
    music: "pop",
    musicLabel: MUSIC_LABELS.recording,
    variants: { boy: `${clip}-boy`, girl: clip },
    bgm: {
      kind: "recording",
      title: label,
      beatCount: beats,
      gain: 0.85,
      variant,
      originalSong: label,
      asset: `./assets/motions/audio/${clip}.mp3`,
      offset,
    },
    camera: { arc: 0.1, distance, push: 0.15, height, periodBeats: beats },
    lighting: { intensity, breathing: 0.06, colours: palette },
    cues,
  };
}

/** The dances that play to a recording and have a camera of their own. */
export const studioDances: readonly MotionDefinition[] = SPECS.map(studioDance);

/** Eases from cue to cue through each cycle; with reduced motion it stands at the first. */
export function studioStageFrame(
  elapsed: number,
  duration: number,
  { cues, palette }: { cues: readonly StageCue[]; palette: Palette },
  paired = false,
  reduced = false,
): StageView {
  const phase = reduced ? 0 : (Math.max(0, elapsed) % duration) / duration;
  const next = cues.findIndex(({ at }) => at > phase);
  const from = cues[Math.max(0, next - 1)];
  const to = cues.at(next)!;
  const weight = MathUtils.smoothstep(phase, from.at, from.at + Math.max(1e-5, to.at - from.at));
  const between = (field: keyof StageCue) => from[field] + (to[field] - from[field]) * weight;
  return {
    angle: reduced ? 0 : between("angle"),
    radius: between("distance") + (paired ? PARTNER_DISTANCE : 0),
    elevation: between("height"),
    light: reduced ? RESTING_LIGHT : between("light"),
    colours: palette,
  };
}
