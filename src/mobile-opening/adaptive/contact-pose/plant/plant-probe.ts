/** What the planner asks of the plant pose, and the pose that is kept once it has settled. */
import type { Vector3 } from "three";
import { restorePose, snapshotPose } from "../../../../lib/game/character/character-pose.ts";
import { positionIn, updateWorld } from "../../../../lib/game/character/rig-space.ts";
import { capturePresenceLocalTransforms } from "../../../body/pose/presence-local-transform-stamp.ts";
import { unsupported } from "../../../body/pose/verdict.ts";
import { type ContactAnchor, inPoseBatch } from "../anchors.ts";
import type { PlanningSteps, PlantProof } from "../components.ts";
import type { MotionState } from "../composer/motion-state.ts";
import {
  armOf,
  hasPlantBones,
  measureClearance,
  NO_BONE,
  NO_CAPSULES,
  plantPose,
} from "./plant-pose.ts";
import { skinAllowsContact } from "./presence-plant-skin-safety.ts";

function proveFromNeutral(state: MotionState, anchor: ContactAnchor, weight: number): PlantProof {
  const { root } = state.character;
  restorePose(state.body.neutral);
  root.position.copy(anchor.approach);
  if (anchor.quaternion) root.quaternion.copy(anchor.quaternion);
  updateWorld(root);
  plantPose(state, anchor, weight);
  updateWorld(root);
  const { shoulder, elbow, wrist, span } = armOf(state);
  const arm = { shoulder: shoulder.toArray(), forearm: elbow.toArray(), hand: wrist.toArray() };
  return { ...state.live.plantDiagnostic, ...measureClearance(state, anchor), ...arm, span };
}

/** The resident ends exactly as it was. */
function probe(
  state: MotionState,
  anchor: ContactAnchor,
  weight = 1,
  deferSkin = false,
): PlantProof {
  const { character, body, live, parts } = state;
  if (!anchor.poseGeometry) return unsupported(NO_CAPSULES);
  if (!hasPlantBones(state)) return unsupported(NO_BONE);
  const shown = snapshotPose([character.root, ...body.bones]);
  const feet = parts.seatFeet?.captureState();
  const kept = { ...live };
  try {
    Object.assign(live, {
      plantPlanning: true,
      plantDeferredSkin: deferSkin,
      plantDiagnostic: null,
    });
    return inPoseBatch(anchor, () => proveFromNeutral(state, anchor, weight));
  } catch {
    return unsupported("plant-pose-query-failed");
  } finally {
    if (feet) {
      parts.seatFeet?.restoreState(feet);
      parts.seatFeet?.releaseState(feet);
    }
    restorePose(shown);
    Object.assign(live, kept);
    updateWorld(character.root);
  }
}

function* probeSteps(
  state: MotionState,
  anchor: ContactAnchor,
  weight = 1,
): PlanningSteps<PlantProof> {
  const { skinSteps, ...proof } = probe(state, anchor, weight, true);
  try {
    yield { stage: "plant-pose-capture" };
    if (!skinSteps) return proof;
    const skinSafety = yield* skinSteps;
    const crossing = skinAllowsContact(skinSafety) ? null : "plant-posed-arm-skin-crossing";
    return { ...proof, skinSafety, ...(crossing && unsupported(crossing)) };
  } finally {
    skinSteps?.return({ status: "abandoned" });
  }
}

/** The actor must stand in its neutral pose. */
export function installPlantPlanners(state: MotionState): void {
  const { character, parts, poseSession } = state;
  const { root, bones } = character;
  const shoulder = bones.RightArm && positionIn(root, bones.RightArm).multiply(root.scale);
  character.planPlantContact = (...question) => probe(state, ...question);
  character.planPlantContactSteps = (...question) => probeSteps(state, ...question);
  character.planPlantContactIdentity = parts.plantSkinSafety.identity;
  character.planPlantRayOrigin = (point, rotation): Vector3 | null =>
    shoulder && poseSession.isCurrent() && parts.plantSkinSafety.identity()
      ? shoulder.clone().applyQuaternion(rotation).add(point)
      : null;
}

/** Keeps a sound contact, so that the frames that follow solve nothing while it holds. */
export function cacheSettledPlant({ live, character, body }: MotionState, anchor: ContactAnchor) {
  const { plantDiagnostic: diagnostic } = live;
  const { plantContact: contact, poseGeometry: geometry } = anchor;
  if (!contact || live.blend || diagnostic?.status !== "contact") return;
  if (!skinAllowsContact(diagnostic.skinSafety) || diagnostic.soleFloor?.status !== "contact")
    return;
  const { root } = character;
  const read = () => {
    root.updateWorldMatrix(true, false);
    const pose = capturePresenceLocalTransforms(body.bones);
    const place = [...root.matrixWorld.elements, ...contact.target, ...contact.normal];
    return [geometry?.getRevision(), ...place, ...pose];
  };
  const settled = read();
  const holdsFor = (other: ContactAnchor) =>
    other === anchor &&
    other.plantContact === contact &&
    other.poseGeometry === geometry &&
    read().every((value, at) => value === settled[at]);
  live.settledPlant = { holdsFor, diagnostic };
}
