import type { CapturedMotion } from "../../../lib/game/motion/captured-motion.ts";
import type { MotionDefinition, StageFrame } from "../../../lib/game/motion/motion-definition.ts";
import type { DanceFrame } from "./dance-records.ts";

export function isDanceWithMusic({ kind, clip, bgm, sourceDuration = 0, beats }: MotionDefinition) {
  if (kind !== "dance" || !clip) return false;
  return bgm.kind === "recording" ? Boolean(bgm.asset) && sourceDuration > 0 : beats > 0;
}

export const clipFile = ({ variants, clip }: MotionDefinition, gender: unknown) =>
  variants?.[gender === "boy" ? "boy" : "girl"] ?? clip;

/** A variant's file carries the id of the base clip too. */
export function fitsDancer({ id, source }: CapturedMotion, clip: string, gender: unknown): boolean {
  return id === clip && (!source?.gender || source.gender === (gender === "boy" ? "Boy" : "Girl"));
}

export function danceFrame(
  { id, bgm, beats, music }: MotionDefinition,
  moment: { elapsed: number; duration: number; stage: StageFrame | null },
  assetsBaseUrl: string,
): DanceFrame {
  const { asset, offset = 0, variant, gain } = bgm;
  // A recording's path begins with the name of the assets folder itself.
  if (asset) return { ...moment, asset: new URL(`../${asset}`, assetsBaseUrl).href, offset };
  const beat = (moment.elapsed / moment.duration) * beats;
  const bpm = (beats * 60) / moment.duration;
  return { ...moment, score: { id, beat, bpm, style: music, variant, gain } };
}
