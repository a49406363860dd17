import { Color } from "three";
import {
  type CharacterLightingSample,
  createCharacterLightingSample,
} from "../../../lib/game/character-lighting.ts";
import { clamp } from "../../../lib/numbers.ts";

/** How bright and how warm the baked room is around a character. Still contains the room's own colours. */
export interface RoomLightEstimate {
  luminance: number;
  /** Each channel within 12 % of white. */
  tint: Color;
  samples: number;
  neutralSamples: number;
}

export interface AdjustedLightingSample extends CharacterLightingSample {
  /** The factor on the colours, before the tint. */
  gain: number;
}

/** A room seen through fewer places than this says nothing. */
const MIN_SAMPLES = 3;
const MIN_GAIN = 0.72;
const MAX_GAIN = 1.35;
/** Reflectance of light plaster, which most rooms have on their walls. */
const WALL_ALBEDO = 0.8;

export function luminance({ r, g, b }: Color): number {
  return 0.2126 * r + 0.7152 * g + 0.0722 * b;
}

function chroma({ r, g, b }: Color): number {
  const max = Math.max(r, g, b);
  return max === 0 ? 0 : (max - Math.min(r, g, b)) / max;
}

/** Mean colour at luminance 1; strong colours count for little. */
function tintOf(pool: readonly Color[]): Color {
  const tint = new Color(0, 0, 0);
  let total = 0;
  for (const colour of pool) {
    const weight = (1 - chroma(colour)) ** 3;
    tint.add(colour.clone().multiplyScalar(weight));
    total += weight;
  }
  if (total <= 1e-6) return new Color(1, 1, 1);
  tint.multiplyScalar(1 / luminance(tint));
  const limit = (channel: number) => clamp(channel, 0.88, 1.12);
  return tint.setRGB(limit(tint.r), limit(tint.g), limit(tint.b));
}

/** Estimates the light from colours seen around a character; undefined with too few usable ones. */
export function estimateRoomLight(
  samples: readonly (Color | null | undefined)[],
): RoomLightEstimate | undefined {
  const usable = samples.filter((colour): colour is Color => {
    const light = colour ? luminance(colour) : 0;
    return light > 0.003 && light < 0.98;
  });
  if (usable.length < MIN_SAMPLES) return;
  const neutral = usable.filter((colour) => chroma(colour) < 0.45);
  const pool = (neutral.length >= MIN_SAMPLES ? neutral : usable).sort(
    (a, b) => luminance(a) - luminance(b),
  );
  // An upper median: dark floors don't pull it down, and the brightest sample may be a lamp.
  const index = Math.min(pool.length - 2, Math.floor(0.65 * pool.length));
  return {
    luminance: luminance(pool[index]),
    tint: tintOf(pool),
    samples: usable.length,
    neutralSamples: neutral.length,
  };
}

/** Luminance that a light wall would show under a lighting sample. */
function expectedLuminance({ sky, ground, key }: CharacterLightingSample): number {
  return (
    WALL_ALBEDO * (luminance(sky) / 2 + luminance(ground) / 2 + (0.7 * luminance(key)) / Math.PI)
  );
}

/**
 * The base sample in the light of its room: brighter where the room is brighter than the base expects,
 * darker where it is darker, by half the difference in stops and within bounds. Writes all of `out`.
 */
export function applyRoomLight(
  base: CharacterLightingSample,
  { luminance: seen, tint }: Pick<RoomLightEstimate, "luminance" | "tint">,
  out: AdjustedLightingSample = { ...createCharacterLightingSample(), gain: 1 },
): AdjustedLightingSample {
  out.gain = clamp(Math.sqrt(seen / expectedLuminance(base)), MIN_GAIN, MAX_GAIN);
  for (const colour of ["sky", "ground", "key", "fill"] as const) {
    out[colour].copy(base[colour]).multiply(tint).multiplyScalar(out.gain);
  }
  out.direction.copy(base.direction);
  out.fillDirection.copy(base.fillDirection);
  out.shadowOpacity = base.shadowOpacity;
  return out;
}
