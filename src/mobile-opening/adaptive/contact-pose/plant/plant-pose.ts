/** Bends a standing body over a plant, and takes its right hand to a leaf, the can or the canopy. */
import { type Box3, Quaternion, Vector3 } from "three";
import { SIDES } from "../../../../lib/game/character/character-rig.ts";
import {
  positionIn,
  updateWorld,
  worldRotation,
} from "../../../../lib/game/character/rig-space.ts";
import { clamp } from "../../../../lib/numbers.ts";
import { unsupported } from "../../../body/pose/verdict.ts";
import { UP } from "../../../body/standing.ts";
import { moveBone, worldPoint } from "../../../body/two-bone.ts";
import {
  type ContactAnchor,
  type FloorAnchor,
  inPoseBatch,
  type PlantContact,
} from "../anchors.ts";
import type { PlantDiagnostic } from "../components.ts";
import type { MotionState } from "../composer/motion-state.ts";
import { isContactCurrent } from "./plant-triangles.ts";
import { skinAllowsContact } from "./presence-plant-skin-safety.ts";

export const NO_CAPSULES = "plant-current-capsule-query-unavailable";
export const NO_BONE = "plant-required-bone-missing";

const ARM = ["RightArm", "RightForeArm", "RightHand"];
const LEGS = ["LeftUpLeg", "LeftLeg", "LeftFoot", "RightUpLeg", "RightLeg", "RightFoot"];
/** Of the bones in it, in body heights. */
const SHIN_RADIUS = 0.02;
/** From this weight on a pose counts as the whole one. */
const FULL = 0.999;
/** A foot that is nearer to its place than this stands; metres. */
const REACHED = 0.004;
/** Metres, and radians. */
const CONTACT_LIMITS = { hand: 0.012, foot: 0.02, wrist: 1.1 };

export const hasPlantBones = ({ character: { bones } }: MotionState) =>
  ["Hips", ...ARM, ...LEGS].every((name) => bones[name]) && Boolean(bones.Neck ?? bones.Head);

/** Shoulder, elbow and wrist in the world, and the length of the arm through them. */
export function armOf({ character }: MotionState) {
  const [shoulder, elbow, wrist] = ARM.map((name) => worldPoint(character.bones[name]!));
  return { shoulder, elbow, wrist, span: shoulder.distanceTo(elbow) + elbow.distanceTo(wrist) };
}

export function measureClearance(state: MotionState, { poseGeometry }: ContactAnchor) {
  const { Hips, Neck, Head, RightHand } = state.character.bones;
  const { height, neutral } = state.body;
  const { shoulder, elbow, wrist } = armOf(state);
  const isClear = (from: Vector3, to: Vector3, radius: number) =>
    poseGeometry?.capsuleClear(from, to, radius * height) === true;
  return {
    bodyClear: isClear(worldPoint(Hips!), worldPoint((Neck ?? Head)!), 0.055),
    armClear: isClear(shoulder.lerp(elbow, 0.1), elbow, 0.018) && isClear(elbow, wrist, 0.014),
    wristAngle: RightHand!.quaternion.angleTo(neutral.get(RightHand!)!.quaternion),
  };
}

/** The knees of whoever stoops go out before the feet. They may touch the plant itself. */
function kneesClear({ character, body }: MotionState, { poseGeometry, key }: ContactAnchor) {
  const others = poseGeometry?.without(key);
  return SIDES.every((side) => {
    const [hip, knee, ankle] = ["UpLeg", "Leg", "Foot"].map((name) =>
      worldPoint(character.bones[side + name]!),
    );
    const radius = SHIN_RADIUS * body.height;
    return others?.capsuleClear(hip, knee, radius) && others.capsuleClear(knee, ankle, radius);
  });
}

const bodyRotation = ({ character }: MotionState) =>
  worldRotation(character.root, new Quaternion());

function overCanopy(state: MotionState, bounds: Box3, floor: number): Vector3 {
  const { root, bones, height } = state.character;
  const side = Math.sign(positionIn(root, bones.RightArm!).x) || -1;
  const y = clamp(bounds.max.y + 0.06, floor + 0.14 * height, floor + 0.87 * height);
  const offset = new Vector3(side * 0.06 * height, 0.11, -0.135 * height);
  return bounds
    .getCenter(new Vector3())
    .setY(y)
    .add(offset.applyQuaternion(bodyRotation(state)));
}

/** `most` is in body heights. */
function dropPelvis(state: MotionState, target: Vector3, most: number, weight: number): number {
  const { shoulder, span } = armOf(state);
  const horizontal = Math.hypot(shoulder.x - target.x, shoulder.z - target.z);
  const vertical = Math.sqrt(Math.max(0.002, 0.91 * span ** 2 - horizontal ** 2));
  const drop = clamp(shoulder.y - target.y - vertical, 0, state.body.height * most) * weight;
  const way = new Vector3(0, -1, -0.1).applyQuaternion(bodyRotation(state));
  moveBone(state.character.bones.Hips!, way, drop);
  return drop;
}

/** The feet keep the stance in which they came to the plant. */
export function plantFeet({ parts, live }: MotionState): number {
  const { plantStance: stance, contactFrame, footPlantFloor, footPlantGeometry } = live;
  const offsets = stance?.anchor === contactFrame?.anchor ? stance?.offsets : undefined;
  return parts.plantFeet(footPlantFloor!, footPlantGeometry, offsets);
}

/** Moves the pelvis after a target beyond the arm, unless that lifts a foot. Null if there is no need. */
function assistArm(state: MotionState, target: Vector3, most: number, weight: number) {
  const { height } = state.body;
  const hips = state.character.bones.Hips!;
  const { shoulder, span } = armOf(state);
  const delta = target.clone().sub(shoulder);
  const excess = delta.length() - Math.max(0.01, span - 0.014);
  if (excess <= 0) return null;
  delta.setLength(Math.min(excess, height * most) * weight);
  delta.y = clamp(delta.y, -0.09 * height, 0.015 * height);
  const before = hips.position.clone();
  moveBone(hips, delta, 1);
  const footError = plantFeet(state);
  if (footError <= 0.01 * height) return { pelvisAssist: delta.length(), footError };
  hips.position.copy(before);
  return { pelvisAssist: 0, footError: plantFeet(state) };
}

/** Legs that are set wide apart don't reach the floor from the height of a neutral stand. */
export function standDown(state: MotionState): number {
  const footError = plantFeet(state);
  if (footError <= REACHED) return footError;
  moveBone(state.character.bones.Hips!, UP, -Math.min(footError, CONTACT_LIMITS.foot));
  return plantFeet(state);
}

type Stance = Required<
  Pick<PlantDiagnostic, "pelvisDrop" | "pelvisAssist" | "footError" | "target">
>;

function inspectSkin({ live, parts }: MotionState, anchor: ContactAnchor) {
  const skin = parts.plantSkinSafety;
  return live.plantDeferredSkin
    ? { skinSafety: { status: "pending" }, skinSteps: skin.prepareInspection(anchor) }
    : { skinSafety: skin.inspect(anchor), skinSteps: null };
}

function touch(
  state: MotionState,
  anchor: ContactAnchor,
  contact: PlantContact,
  weight: number,
  stance: Stance,
): PlantDiagnostic {
  const { live, parts, character } = state;
  const { footError } = stance;
  const hand = parts.plantHandFeature(contact.target, contact.normal, weight);
  if (hand.status !== "posed") return { ...hand, handError: Infinity, footError };
  updateWorld(character.root);
  const clearance = measureClearance(state, anchor);
  const soleFloor = live.plantSoleAnchor && parts.seatFeet?.apply(live.plantSoleAnchor);
  const isSound =
    (weight < FULL || hand.error <= CONTACT_LIMITS.hand) &&
    clearance.bodyClear &&
    kneesClear(state, anchor) &&
    clearance.wristAngle <= CONTACT_LIMITS.wrist &&
    soleFloor?.status === "contact";
  const skin =
    live.plantPlanning && isSound
      ? inspectSkin(state, anchor)
      : { skinSafety: null, skinSteps: null };
  const crosses =
    live.plantPlanning && !live.plantDeferredSkin && !skinAllowsContact(skin.skinSafety);
  const isRejected = weight >= FULL && (!isSound || footError > CONTACT_LIMITS.foot || crosses);
  const verdict = isRejected
    ? { status: "unreachable", reason: "plant-current-contact-unreachable" }
    : { status: "contact", reason: null };
  return {
    ...(isContactCurrent(contact) ? verdict : unsupported("plant-geometry-changed")),
    ...{ ...stance, ...clearance, ...skin, soleFloor },
    handError: hand.error,
    skinPoint: hand.point.toArray(),
    skinVertex: hand.feature.index,
    skinFeatureSource: hand.scope,
    skinFeatureVertices: hand.vertexCount,
    skinFeaturePasses: hand.passes,
  };
}

function reachFor(state: MotionState, target: Vector3, weight: number): number {
  const goal = armOf(state).wrist.lerp(target, weight);
  state.body.reach("Right", goal);
  updateWorld(state.character.root);
  return armOf(state).wrist.distanceTo(goal);
}

/** The floor at the plant. The planning copy's hints carry no queries, so those are the anchor's. */
export function floorAtPlant({ live }: MotionState, anchor: ContactAnchor): FloorAnchor {
  const { poseGeometry, navigationGraph, approach } = anchor;
  return { floorY: approach.y, poseGeometry, navigationGraph, ...live.contactFrame?.floorAnchor };
}

function pose(state: MotionState, anchor: ContactAnchor, weight: number): PlantDiagnostic {
  const { character, live, body } = state;
  const { plantContact: contact, poseGeometry } = anchor;
  const tool = character.wateringToolReach?.(anchor.environmentSource ?? anchor);
  const floor = tool?.floor ?? anchor.approach.y;
  const held = tool?.target;
  const target = contact?.target ?? held ?? overCanopy(state, anchor.bounds, floor);
  const pelvisDrop = dropPelvis(state, target, held ? 0.025 : contact ? 0.14 : 0.3, weight);

  const toolFloor = tool?.floorAnchor && { ...floorAtPlant(state, anchor), ...tool.floorAnchor };
  live.plantSoleAnchor = toolFloor ?? (contact ? { ...anchor, floorY: floor } : null);
  live.footPlantFloor = floor;
  live.footPlantGeometry = toolFloor?.poseGeometry ?? poseGeometry ?? null;
  const footError = plantFeet(state);

  const depth = pelvisDrop / body.height;
  character.rotate("Spine", weight * ((held ? 0.26 : 0.07) + depth * 0.9));
  character.rotate("Spine1", weight * ((held ? 0.12 : 0.02) + depth * 0.28));
  character.rotate("Head", weight * 0.13);
  updateWorld(character.root);

  const assisted = assistArm(state, target, contact ? 0.05 : held ? 0.025 : 0.12, weight);
  const stance = { pelvisDrop, pelvisAssist: 0, footError, ...assisted, target: target.toArray() };
  if (contact) return touch(state, anchor, contact, weight, stance);
  return { ...stance, handError: reachFor(state, target, weight) };
}

/** The way out holds the feet to its last frame, or they slide into a neutral stand, even through furniture. */
export function plantPose(state: MotionState, anchor: ContactAnchor | null, weight: number): void {
  const { live } = state;
  const isLeaving = live.contactFrame?.transition?.entering === false;
  if (anchor?.plantContact && !anchor.poseGeometry) live.plantDiagnostic = unsupported(NO_CAPSULES);
  else if (weight <= 0 && !isLeaving) return;
  else if (!anchor || !hasPlantBones(state)) live.plantDiagnostic = unsupported(NO_BONE);
  else live.plantDiagnostic = inPoseBatch(anchor, () => pose(state, anchor, weight));
}
