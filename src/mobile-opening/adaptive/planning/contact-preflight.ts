/** Whether the measured body, carried to the planned pose, finds a desk top or a mattress under it. */
import { Group, type Object3D, type Vector3 } from "three";
import { SIDES, type Side } from "../../../lib/game/character/character-rig.ts";
import { blocked } from "../../body/pose/verdict.ts";
import { isFinitePoint } from "../../body/standing.ts";
import type { FurnitureContactSurface } from "../../body/surfaces/furniture-contact-surface.ts";
import { planHandContact } from "../../body/surfaces/presence-contact-pose.ts";
import type { ContactAnchor } from "../contact-pose/anchors.ts";
import type { BedSupportPreflight, DeskHandPreflight, Refusal } from "./action-types.ts";
import { surfaceCurrent } from "./action-vocabulary.ts";
import type { ContextState } from "./context-state.ts";

/** Metres. */
const READING_HOVER = 0.038;
const REACH_SLACK = 0.002;
const MIN_ARM = 0.02;
const MIN_HAND_SAMPLES = 8;
const BED_NORMAL_Y = 0.65;

/** A stand-in for the resident's root in the planned pose. It belongs to no scene. */
function plannedRoot({ character }: ContextState, anchor: ContactAnchor, isLying: boolean) {
  const { position, quaternion, surface = Number.NaN, seatConstraint } = anchor;
  const body = character.contactMeasurements;
  if (!isFinitePoint(position) || !quaternion || !body || !isFinitePoint(body.hip)) return null;
  const seated = (seatConstraint?.pelvisClearance ?? body.seatClearance) - body.hip.y;
  const y = surface + (isLying ? body.backClearance : seated);
  if (!Number.isFinite(y)) return null;

  const root = new Group();
  root.position.copy(position).setY(y);
  root.quaternion.copy(quaternion);
  root.scale.copy(character.root.scale);
  const frame = new Group().add(root);
  frame.matrixAutoUpdate = false;
  const { parent } = character.root;
  parent?.updateWorldMatrix(true, false);
  if (parent) frame.matrix.copy(parent.matrixWorld);
  frame.updateMatrixWorld(true);
  return root;
}

function handContact(
  { owner, motion }: ContextState,
  root: Object3D,
  surface: FurnitureContactSurface,
  side: Side,
): DeskHandPreflight["hands"][number] | Refusal {
  const { armLengths, handFootprints, handClearance } = motion.adaptiveMeasurements;
  const joint = owner.neutral[`${side}Arm`];
  const [span = 0, clearance = Number.NaN] = [armLengths[side], handClearance[side]];
  const footprint = handFootprints[side];
  const hasPalm =
    footprint?.source === "weighted-hand-envelope" && footprint.samples >= MIN_HAND_SAMPLES;
  if (!joint || !hasPalm || !(span > MIN_ARM) || !Number.isFinite(span + clearance)) {
    return blocked("missing-measured-hand-envelope", { side });
  }
  const shoulder = root.localToWorld(joint.clone());
  const palm = surface.batch(() =>
    planHandContact({ surface, root, shoulder, span, footprint, clearance, hover: READING_HOVER }),
  );
  if (!palm) return blocked("missing-hand-footprint-support", { side });
  const distance = shoulder.distanceTo(palm.target);
  if (distance > span + REACH_SLACK) {
    return blocked("arm-envelope-exceeded", { side, distance, span });
  }
  return {
    side,
    target: palm.target.toArray(),
    surface: palm.patch.height,
    span,
    distance,
    sourceInstance: palm.patch.sourceInstance,
    samples: palm.patch.samples.length,
    footprint: "weighted-hand-envelope",
  };
}

export function handContacts(
  state: ContextState,
  anchor: ContactAnchor,
): DeskHandPreflight | Refusal {
  const root = plannedRoot(state, anchor, false);
  if (!root || !surfaceCurrent(anchor.deskSurface)) return blocked("missing-current-desktop");
  const hands: DeskHandPreflight["hands"] = [];
  for (const side of SIDES) {
    const hand = handContact(state, root, anchor.deskSurface, side);
    if ("reason" in hand) return hand;
    hands.push(hand);
  }
  return { status: "ready", hands };
}

export function bedContact(
  state: ContextState,
  anchor: ContactAnchor,
): BedSupportPreflight | Refusal {
  const { contactSurface: surface, surface: reference } = anchor;
  const root = plannedRoot(state, anchor, true);
  const [hipJoint, headJoint] = [
    state.character.contactMeasurements?.hip,
    state.owner.neutral.Head,
  ];
  const hasHead = headJoint && state.motion.adaptiveMeasurements.headSamples > 0;
  if (!root || !surfaceCurrent(surface) || !hipJoint || !hasHead) {
    return blocked("missing-measured-bed-contact");
  }
  const [hip, head] = [hipJoint, headJoint].map((joint) => root.localToWorld(joint.clone()));
  const isCarried = ({ x, z }: Vector3) => {
    const face = surface.sample(x, z, { reference, minNormalY: BED_NORMAL_Y });
    return surface.nodes.some(({ uuid }) => uuid === face?.meshKey);
  };
  if (!isCarried(hip) || !isCarried(head)) return blocked("missing-current-bed-support");
  return {
    status: "ready",
    support: {
      sourceInstance: surface.key,
      points: [hip.toArray(), head.toArray()],
      runtimeHeadFitRequired: true,
    },
  };
}
