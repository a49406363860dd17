/** Faces that move by bones. */
import { Box3, type Object3D, Quaternion, Vector3 } from "three";
import { isCharacterBone } from "../character/character-rig.ts";
import { calibrateExpression } from "./expression-calibration.ts";
import {
  type ExpressionFrame,
  type ExpressionOptions,
  expressionTiming,
  eyeClosure,
  type FaceSide,
  naturalBlink,
} from "./expression-timing.ts";
import type { LocalCharacterKey } from "./local-keys.ts";

/** Angles in radians. */
interface BoneFacialProfile {
  /** Seconds from blink to blink. */
  interval: number;
  /** The turns about their own x axis that close the upper and the lower lids. */
  eyelids?: { top: number; bottom: number };
  jawOnly?: boolean;
  jawAngle: number;
}

export const boneFacialProfiles: Partial<Record<LocalCharacterKey, BoneFacialProfile>> = {
  "dazoziva-casual": { interval: 4.7, eyelids: { top: -0.58, bottom: 0.14 }, jawAngle: 0.3 },
  "nitro-preview": { interval: 4.8, jawOnly: true, jawAngle: 0.22 },
};

export interface EyelidControl {
  bone: Object3D;
  base: Quaternion;
  closed: Quaternion;
  side: FaceSide;
  top: boolean;
}

export interface FacialDetailBone {
  bone: Object3D;
  type: "smile" | "cheek" | "brow" | "jaw";
  base: Quaternion;
  position: Vector3;
  /** The brow bone nearest the nose. */
  inner: boolean;
  /** One unit of its movement, in its parent's frame. */
  delta: Vector3;
  /** The world's x axis in its own frame. */
  axis: Vector3;
}

export interface BoneFacialBinding {
  profile: BoneFacialProfile;
  controls: EyelidControl[];
  details: FacialDetailBone[];
  characterId: LocalCharacterKey;
}

const BLINK_SECONDS = 0.28;
const EYELID_COUNT = 12;
const X_AXIS = new Vector3(1, 0, 0);

// The loader drops the dots from names.
const EYELID = /^c_eyelid_(top|bot)_0[1-3]\.?([lr])$/;
/** `out` and `up` are shares of the model's height. */
const DETAILS = [
  { type: "smile", name: /^c_lips_smile\.?[lr]$/, out: 0.0012, up: 0.0017 },
  { type: "cheek", name: /^c_cheek_smile\.?[lr]$/, out: 0, up: 0.001 },
  { type: "brow", name: /^c_eyebrow_0[1-3]\.?[lr]$/, out: 0, up: 0.0018 },
  { type: "jaw", name: /^jawbone\.?x$/, out: 0, up: 0.0017 },
] as const;

function eyelidOf(bone: Object3D, { eyelids }: BoneFacialProfile): EyelidControl[] {
  const match = EYELID.exec(bone.name);
  if (!match || !eyelids) return [];
  const top = match[1] === "top";
  const base = bone.quaternion.clone();
  const closing = new Quaternion().setFromAxisAngle(X_AXIS, top ? eyelids.top : eyelids.bottom);
  return [
    {
      bone,
      base,
      closed: closing.premultiply(base),
      side: match[2] === "l" ? "left" : "right",
      top,
    },
  ];
}

function detailOf(
  bone: Object3D,
  { jawOnly }: BoneFacialProfile,
  height: number,
): FacialDetailBone[] {
  const name = jawOnly && bone.name === "Nitro_Facial_Jaw" ? "jawbone.x" : bone.name;
  const kind = DETAILS.find((detail) => detail.name.test(name));
  if (!kind) return [];
  const place = bone.getWorldPosition(new Vector3());
  const moved = new Vector3(Math.sign(place.x) * kind.out, kind.up, 0)
    .multiplyScalar(height)
    .add(place);
  return [
    {
      bone,
      type: kind.type,
      base: bone.quaternion.clone(),
      position: bone.position.clone(),
      inner: name.includes("01"),
      delta: bone.parent!.worldToLocal(moved).sub(bone.parent!.worldToLocal(place)),
      axis: X_AXIS.clone().applyQuaternion(bone.getWorldQuaternion(new Quaternion()).invert()),
    },
  ];
}

/** Throws when the model lacks the bones that its profile expects. */
export function captureBoneFacialControls(
  root: Object3D,
  key: LocalCharacterKey,
): BoneFacialBinding | null {
  const profile = boneFacialProfiles[key];
  if (!profile) return null;
  root.updateMatrixWorld(true);
  const height = new Box3().setFromObject(root).getSize(new Vector3()).y;
  const binding: BoneFacialBinding = { profile, controls: [], details: [], characterId: key };
  root.traverse((node) => {
    if (!isCharacterBone(node)) return;
    binding.controls.push(...eyelidOf(node, profile));
    binding.details.push(...detailOf(node, profile, height));
  });
  if (profile.jawOnly && binding.details.length !== 1) throw new Error("Rezor 下颌骨缺失");
  if (!profile.jawOnly && binding.controls.length !== EYELID_COUNT)
    throw new Error("Dazoziva 眼睑骨骼不完整");
  return binding;
}

function detailShift({ type, inner }: FacialDetailBone, frame: ExpressionFrame): number {
  if (type === "cheek") return frame.smile;
  if (type === "smile") return frame.smile * 1.6 - frame.frown * 1.2;
  return frame.brow * 2 + frame.innerBrow * (inner ? 2.1 : 0.25) - frame.browDown * 1.7;
}

const jawTurn = new Quaternion();

/** Poses the face for this moment of an action, or as it was captured when not `enabled`. */
export function updateBoneFacialControls(
  binding: BoneFacialBinding | null,
  time: number,
  enabled: boolean,
  action = "idle",
  duration = 1,
  mood = "auto",
  options?: ExpressionOptions,
): void {
  if (!binding) return;
  const { profile, controls, details, characterId } = binding;
  for (const { bone, base } of controls) bone.quaternion.copy(base);
  for (const { bone, base, position } of details) {
    bone.quaternion.copy(base);
    bone.position.copy(position);
  }
  if (!enabled) return;
  const frame = calibrateExpression(
    expressionTiming(action, time, duration, mood, options),
    characterId,
  );
  const natural = naturalBlink(time, profile.interval, BLINK_SECONDS);
  for (const { bone, closed, side, top } of controls) {
    const blink = eyeClosure(frame, side, natural);
    bone.quaternion.slerp(closed, blink);
    // A negative share opens the lid past its base.
    if (top && blink < 0.01) bone.quaternion.slerp(closed, -frame.wide * 0.45);
  }
  for (const detail of details) {
    const { bone, type, axis, delta } = detail;
    if (type === "jaw")
      bone.quaternion.multiply(jawTurn.setFromAxisAngle(axis, frame.jaw * profile.jawAngle));
    else bone.position.addScaledVector(delta, detailShift(detail, frame));
  }
}
