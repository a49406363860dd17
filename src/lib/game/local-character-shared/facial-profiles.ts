/** Faces that move by morph targets. */
import type { Mesh } from "three";
import { clamp } from "../../numbers.ts";
import { calibrateExpression } from "./expression-calibration.ts";
import type { ExpressionChannel } from "./expression-catalog.ts";
import {
  type ExpressionOptions,
  expressionTiming,
  eyeClosure,
  type FaceSide,
  naturalBlink,
} from "./expression-timing.ts";
import type { LocalCharacterKey } from "./local-keys.ts";

type MorphType = ExpressionChannel | "blink" | "cheek";

interface FacialProfile {
  /** Each target lists the names that it may go by. */
  targets: Record<MorphType, string[][]>;
  /** 1 where a type has none. */
  amounts: Partial<Record<MorphType, number>>;
  /** Seconds from blink to blink. */
  interval: number;
}

const BLINK_SECONDS = 0.24;

export const facialProfiles: Partial<Record<LocalCharacterKey, FacialProfile>> = {
  "nitro-preview": {
    targets: {
      blink: [
        ["Eye_Blink_L", "A14_Eye_Blink_Left"],
        ["Eye_Blink_R", "A15_Eye_Blink_Right"],
      ],
      smile: [
        ["Mouth_Smile_L", "A38_Mouth_Smile_Left"],
        ["Mouth_Smile_R", "A39_Mouth_Smile_Right"],
      ],
      cheek: [["Cheek_Raise_L"], ["Cheek_Raise_R"]],
      brow: [
        ["Brow_Raise_Outer_L", "Brow_Raise_Outer_Left", "A04_Brow_Outer_Up_Left"],
        ["Brow_Raise_Outer_R", "Brow_Raise_Outer_Right", "A05_Brow_Outer_Up_Right"],
      ],
      squint: [
        ["Eye_Squint_L", "A16_Eye_Squint_Left"],
        ["Eye_Squint_R", "A17_Eye_Squint_Right"],
      ],
      jaw: [["Jaw_Open", "A25_Jaw_Open"]],
      frown: [
        ["Mouth_Frown_L", "A40_Mouth_Frown_Left"],
        ["Mouth_Frown_R", "A41_Mouth_Frown_Right"],
      ],
      innerBrow: [
        ["Brow_Raise_Inner_L", "A01_Brow_Inner_Up"],
        ["Brow_Raise_Inner_R", "A01_Brow_Inner_Up"],
      ],
      browDown: [
        ["Brow_Drop_L", "A02_Brow_Down_Left"],
        ["Brow_Drop_R", "A03_Brow_Down_Right"],
      ],
      wide: [
        ["Eye_Wide_L", "A18_Eye_Wide_Left"],
        ["Eye_Wide_R", "A19_Eye_Wide_Right"],
      ],
    },
    amounts: { blink: 1, smile: 0.72, brow: 0.65, jaw: 1, squint: 0.5 },
    interval: 4.8,
  },
};

export interface MorphFacialControl {
  mesh: Mesh;
  index: number;
  type: MorphType;
  name: string;
  side?: FaceSide;
  /** The influence at capture. */
  base: number;
}

export interface MorphFacialBinding {
  profile: FacialProfile;
  controls: MorphFacialControl[];
  characterId: LocalCharacterKey;
}

function sideOf(name: string): FaceSide | undefined {
  if (/(Left|[_.]L)$/.test(name)) return "left";
  return /(Right|[_.]R)$/.test(name) ? "right" : undefined;
}

function controlsOf(mesh: Mesh, { targets }: FacialProfile): MorphFacialControl[] {
  const { morphTargetDictionary: dictionary, morphTargetInfluences: influences } = mesh;
  if (!dictionary || !influences) return [];
  const controls = new Map<number, MorphFacialControl>();
  for (const type of Object.keys(targets) as MorphType[]) {
    for (const names of targets[type]) {
      const name = names.find((each) => Object.hasOwn(dictionary, each));
      if (name === undefined || controls.has(dictionary[name])) continue;
      const index = dictionary[name];
      controls.set(index, { mesh, index, type, name, side: sideOf(name), base: influences[index] });
    }
  }
  return [...controls.values()];
}

export function captureFacialControls(
  meshes: readonly Mesh[],
  key: LocalCharacterKey,
): MorphFacialBinding | null {
  const profile = facialProfiles[key];
  if (!profile) return null;
  return {
    profile,
    controls: meshes.flatMap((mesh) => controlsOf(mesh, profile)),
    characterId: key,
  };
}

/** Sets the influences for this moment of an action, or back to their bases when not `enabled`. */
export function updateFacialControls(
  binding: MorphFacialBinding | null,
  time: number,
  enabled: boolean,
  action = "idle",
  duration = 1,
  mood = "auto",
  options?: ExpressionOptions,
): void {
  if (!binding) return;
  const { profile, controls, characterId } = binding;
  if (!enabled) {
    for (const { mesh, index, base } of controls) mesh.morphTargetInfluences![index] = base;
    return;
  }
  const frame = calibrateExpression(
    expressionTiming(action, time, duration, mood, options),
    characterId,
  );
  const natural = naturalBlink(time, profile.interval, BLINK_SECONDS);
  for (const { mesh, index, type, side, base } of controls) {
    const blink = eyeClosure(frame, side, natural);
    const value = type === "blink" ? blink : frame[type === "cheek" ? "smile" : type];
    const amount = value * (profile.amounts[type] ?? 1) * (type === "squint" ? 1 - blink : 1);
    mesh.morphTargetInfluences![index] = clamp(base + amount, 0, 1);
  }
}
