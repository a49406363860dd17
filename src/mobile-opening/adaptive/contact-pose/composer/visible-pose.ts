/** The ledger of what was shown, and taking the overlays off without losing it. */
import type { Object3D } from "three";
import { restorePose, snapshotPose } from "../../../../lib/game/character/character-pose.ts";
import { updateWorld } from "../../../../lib/game/character/rig-space.ts";
import { pinBones } from "../../../body/pose/rig-pins.ts";
import type { OwnsBones } from "../components.ts";
import type { Ledger, MotionState, VisiblePose } from "./motion-state.ts";

export const LEDGER_WIDTH = 7;
export const ROTATION_AT = 3;

export function readBones(
  bones: readonly Object3D[],
  into: Ledger = new Float64Array(LEDGER_WIDTH * bones.length),
): Ledger {
  bones.forEach(({ position, quaternion }, at) => {
    position.toArray(into, LEDGER_WIDTH * at);
    quaternion.toArray(into, LEDGER_WIDTH * at + ROTATION_AT);
  });
  return into;
}

export function writeBones(bones: readonly Object3D[], from: Ledger): void {
  bones.forEach(({ position, quaternion }, at) => {
    position.fromArray(from, LEDGER_WIDTH * at);
    quaternion.fromArray(from, LEDGER_WIDTH * at + ROTATION_AT);
  });
}

export function recordPose({ body, ledger }: MotionState): void {
  readBones(body.bones, ledger);
}

/** Only the rotations of one solver's bones, unless it also moves them. */
export function recordOwned(
  { body, ledger }: MotionState,
  solver: OwnsBones | null,
  { positions = false } = {},
): void {
  for (const bone of solver?.ownedBones ?? []) {
    const at = LEDGER_WIDTH * body.bones.indexOf(bone);
    if (at < 0) continue;
    if (positions) bone.position.toArray(ledger, at);
    bone.quaternion.toArray(ledger, at + ROTATION_AT);
  }
}

/** Null when the pose isn't finite. */
export function captureVisiblePose({ character, body }: MotionState): VisiblePose | null {
  const { root } = character;
  const nodes = [root, ...body.bones];
  const isSound = ({ position, quaternion, scale }: Object3D) =>
    Number.isFinite(position.lengthSq() + quaternion.lengthSq() + scale.lengthSq());
  if (!nodes.every(isSound)) return null;
  return { parent: root.parent, hasBones: pinBones(character), pose: snapshotPose(nodes) };
}

function retireContacts({ parts, live }: MotionState): void {
  parts.bedUpper.reset();
  parts.walkArms.clear();
  parts.seatFeet?.restore();
  parts.seatBody?.restore();
  parts.bedLower?.restore();
  parts.bedLower?.clear();
  parts.adaptive.restore();
  parts.measuredBed?.clear();
  live.blend = live.standingSeat = live.seatLastVisible = null;
  live.seatFootDiagnostic = live.seatFrameDiagnostic = live.combinedContactDiagnostic = null;
  live.footPlantFloor = live.footPlantGeometry = null;
  live.plantDiagnostic = live.interactionDiagnostic = null;
}

/** Retires every contact and shows the pose. The mode stays, so no new blend begins. */
export function restoreVisiblePose(state: MotionState, visible?: VisiblePose | null): boolean {
  const { character } = state;
  if (!visible || character.root.parent !== visible.parent || !visible.hasBones()) return false;
  retireContacts(state);
  restorePose(visible.pose);
  recordPose(state);
  updateWorld(character.root);
  character.syncAppearance();
  return true;
}

/** The pose stays as it is, but no solver answers for it any more. */
export const retireOverlays = (state: MotionState) =>
  restoreVisiblePose(state, captureVisiblePose(state));
