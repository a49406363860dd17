import { isTriple, type Triple } from "../../numbers.ts";
import { isRecord } from "../../strict-records.ts";
import { localGameError } from "../local-display-message.ts";

/** A motion file. Loaded documents are shared between callers: copy one to set its `loop`. */
export interface CapturedMotion {
  /** The catalogue's clip id; the file of a gender variant carries the main clip's. */
  id: string;
  /** Seconds. */
  duration: number;
  /** Seconds at the end of a loop in which it is blended into its first pose. */
  loopBlend?: number;
  /** Humanoid bone names. */
  names: string[];
  /** Where each bone points in the capture's bind pose, in model space. */
  bind: Triple[];
  /**
   * Evenly spaced rows: the hip's displacement in hip heights, then for each name a quaternion,
   * the bone's turn out of its bind pose in model space.
   */
  samples: number[][];
  source?: { gender?: "Boy" | "Girl" };
  /** Set by whoever installs the motion; it loops unless this is false. */
  loop?: boolean;
}

/** The bones that a capture may move. Each points at the next of its chain. */
export const CAPTURE_CHAINS: readonly (readonly string[])[] = [
  ["Hips", "Spine", "Spine1", "Spine2", "Neck", "Head"],
  ...["Left", "Right"].flatMap((side) => [
    ["Shoulder", "Arm", "ForeArm", "Hand"].map((part) => side + part),
    ["UpLeg", "Leg", "Foot", "ToeBase"].map((part) => side + part),
  ]),
];

const BONES = new Set<unknown>(CAPTURE_CHAINS.flat());
const NEEDED_BONES = ["Hips", "LeftFoot", "RightFoot"];
const MAX_SECONDS = 120;
const MAX_LOOP_BLEND_SECONDS = 0.5;
const MAX_SAMPLES = 4000;
/** In hip heights. */
const MAX_DISPLACEMENT = 100;

const isPositiveUpTo = (value: unknown, max: number): value is number =>
  typeof value === "number" && value > 0 && value <= max;

function hasStructure(data: unknown): data is CapturedMotion {
  if (!isRecord(data)) return false;
  const { id, duration, loopBlend, samples, names, bind } = data;
  return (
    typeof id === "string" &&
    /^[a-z0-9-]+$/.test(id) &&
    isPositiveUpTo(duration, MAX_SECONDS) &&
    (loopBlend === undefined ||
      (isPositiveUpTo(loopBlend, MAX_LOOP_BLEND_SECONDS) && loopBlend < duration)) &&
    Array.isArray(samples) &&
    samples.length >= 2 &&
    samples.length <= MAX_SAMPLES &&
    Array.isArray(names) &&
    names.every((name) => BONES.has(name)) &&
    new Set(names).size === names.length &&
    NEEDED_BONES.every((name) => names.includes(name)) &&
    Array.isArray(bind) &&
    bind.length === names.length
  );
}

const invalidBoneData = () =>
  localGameError(
    "plaza_roam.the_animation_contains_invalid_bone_data_3e92e585",
    "动作包含无效骨骼数据",
  );

/** Throws unless the row holds finite numbers for the hip and for so many bones. */
export function checkSampleShape(row: unknown, boneCount: number): void {
  if (!Array.isArray(row) || row.length !== 3 + 4 * boneCount || !row.every(Number.isFinite)) {
    throw invalidBoneData();
  }
}

function checkSample(row: number[], boneCount: number): void {
  checkSampleShape(row, boneCount);
  if (row.slice(0, 3).some((value) => Math.abs(value) > MAX_DISPLACEMENT)) throw invalidBoneData();
  for (let at = 3; at < row.length; at += 4) {
    const norm = Math.hypot(row[at], row[at + 1], row[at + 2], row[at + 3]);
    if (norm < 0.95 || norm > 1.05) {
      throw localGameError(
        "plaza_roam.invalid_animation_rotation_data_2c8a789d",
        "动作旋转数据无效",
      );
    }
  }
}

/** Throws the first fault of a downloaded document, as an error for display. */
export function validateCapturedMotion(data: unknown): asserts data is CapturedMotion {
  if (!hasStructure(data)) {
    throw localGameError("plaza_roam.the_action_assets_are_incomplete_8bdec343", "动作资源不完整");
  }
  if (!data.bind.every(isTriple)) {
    throw localGameError(
      "plaza_roam.invalid_animation_reference_pose_ea9639b4",
      "动作参考姿势无效",
    );
  }
  for (const row of data.samples) checkSample(row, data.names.length);
}
