/** Lays both palms on a desk, and leans forward as far as the arms need. */
import { type Object3D, Quaternion, Vector3 } from "three";
import { SIDES, type Side } from "../../../../lib/game/character/character-rig.ts";
import { worldRotation } from "../../../../lib/game/character/rig-space.ts";
import type { MeasuredActor } from "../../../../lib/game/character/skin-samples.ts";
import { clamp, type Triple } from "../../../../lib/numbers.ts";
import type { Reach } from "../../../body/pose/presence-reach.ts";
import { saveBones } from "../../../body/pose/saved-bones.ts";
import { unsupported } from "../../../body/pose/verdict.ts";
import { DEFAULT_HEIGHT } from "../../../body/standing.ts";
import type { FurnitureContactSurface } from "../../../body/surfaces/furniture-contact-surface.ts";
import {
  type HandContactPlan,
  measureContactFootprint,
  PALM_NORMAL_Y,
  planHandContact,
} from "../../../body/surfaces/presence-contact-pose.ts";
import { setWorldRotation, worldPoint } from "../../../body/two-bone.ts";
import type { ContactDiagnostic } from "../components.ts";
import type { MeasuredHand } from "./hand-measure.ts";

export interface DeskRig {
  character: MeasuredActor;
  reach: Reach;
  hands: Record<Side, MeasuredHand | null>;
}

/** What one frame at a desk leaves to the next. Its values are replaced, never changed. */
export interface DeskState {
  /** Where each wrist has got to on its way to its plan. */
  hands: Partial<Record<Side, Vector3>>;
  handPlans: Partial<Record<Side, HandContactPlan | null>>;
  /** Radians. */
  torsoLean: number;
}

export interface DeskFrame {
  surface: FurnitureContactSurface;
  id: string;
  dt: number;
  weight: number;
}

export interface HandResult {
  side: Side;
  status: string;
  /** The patch's height. */
  surface?: number;
  support?: { sourceInstance: string; samples: number; footprint: string };
  error?: number;
  wristClearance?: number;
  elbowClearance?: number;
  target?: Triple;
}

export interface DeskContactDiagnostic extends ContactDiagnostic {
  type: "desk";
  lean?: number;
  hands: HandResult[];
}

interface Arm extends MeasuredHand {
  side: Side;
  shoulder: Object3D;
  hand: Object3D;
}

type PlannedArm = Arm & { plan: HandContactPlan };

/** Hands that hold a book are this much higher; metres. */
const BOOK_HOVER = 0.038;
/** Radians, and radians a second. */
const [MAX_LEAN, LEAN_RATE] = [0.62, 1.2];
const REACH_TOLERANCE = 0.002;

function patchAt({ character }: DeskRig, { surface }: DeskFrame, arm: Arm, point: Vector3) {
  const facing = worldRotation(character.root, new Quaternion());
  return measureContactFootprint(surface, point, facing, arm.footprint, {
    minNormalY: PALM_NORMAL_Y,
  });
}

function planFor(
  rig: DeskRig,
  frame: DeskFrame,
  arm: Arm,
  kept?: HandContactPlan | null,
): HandContactPlan | null {
  const { footprint, clearance, armLength: span = Number.NaN } = arm;
  const hover = frame.id === "read" ? BOOK_HOVER : 0;
  const patch = kept && patchAt(rig, frame, arm, kept.target);
  if (kept && patch)
    return { ...kept, patch, target: kept.target.clone().setY(patch.height + clearance + hover) };
  const [{ root }, { surface }] = [rig.character, frame];
  return planHandContact({
    surface,
    root,
    shoulder: worldPoint(arm.shoulder),
    span,
    footprint,
    clearance,
    hover,
  });
}

function leanTowards(
  { character: { root, bones } }: DeskRig,
  state: DeskState,
  { dt, weight }: DeskFrame,
  arms: readonly PlannedArm[],
) {
  const spine = bones.Spine ?? bones.Spine1;
  if (!spine) return "reached";
  const sampled = worldRotation(spine, new Quaternion());
  const across = new Vector3(1, 0, 0).transformDirection(root.matrixWorld);
  const reachesAt = (angle: number) => {
    setWorldRotation(spine, new Quaternion().setFromAxisAngle(across, angle).multiply(sampled));
    return arms.every(
      ({ shoulder, plan, armLength = 0 }) =>
        worldPoint(shoulder).distanceTo(plan.target) - armLength <= REACH_TOLERANCE,
    );
  };
  let [low, needed] = [0, reachesAt(0) ? 0 : MAX_LEAN];
  if (needed && !reachesAt(needed)) return "unreachable";
  for (let step = 0; needed && step < 7; step += 1) {
    const middle = (low + needed) / 2;
    if (reachesAt(middle)) needed = middle;
    else low = middle;
  }
  state.torsoLean += clamp(needed - state.torsoLean, -LEAN_RATE * dt, LEAN_RATE * dt);
  return reachesAt(state.torsoLean * weight) || !needed ? "reached" : "settling";
}

function placeHand(rig: DeskRig, state: DeskState, frame: DeskFrame, arm: PlannedArm): HandResult {
  const { root, bones, height } = rig.character;
  const {
    side,
    hand,
    clearance,
    plan: { target, patch },
  } = arm;
  const top = patch.hit.y;
  const damped = (state.hands[side] ?? worldPoint(hand))
    .clone()
    .lerp(target, 1 - Math.exp(-12 * frame.dt));
  damped.y = Math.max(damped.y, top + clearance);
  // Damping never leads over a place without desk.
  if (!patchAt(rig, frame, arm, damped)) damped.copy(target);
  state.hands = { ...state.hands, [side]: damped };
  const goal = worldPoint(hand).lerp(damped, frame.weight);
  const sampled = saveBones([arm.shoulder, bones[`${side}ForeArm`], hand]);
  setWorldRotation(hand, worldRotation(root, new Quaternion()).multiply(arm.orientation));
  rig.reach(side, goal, { poleY: 0.4, minimumElbowY: top + 0.035 * (height || DEFAULT_HEIGHT) });

  const wrist = worldPoint(hand);
  const [error, wristClearance] = [wrist.distanceTo(goal), wrist.y - top];
  const elbowClearance = worldPoint(bones[`${side}ForeArm`] ?? hand).y - top;
  const rests = error <= 0.015 && wristClearance >= clearance - 0.003 && elbowClearance >= 0.008;
  // Elbow and palm come in with the weight too, or they would jump in the first frame.
  for (const [bone, { quaternion }] of frame.weight < 1 ? sampled : [])
    bone.quaternion.slerp(quaternion, 1 - frame.weight);
  arm.shoulder.updateMatrixWorld(true);
  return {
    side,
    status: rests ? "contact" : "unreachable",
    surface: patch.height,
    support: {
      sourceInstance: patch.sourceInstance,
      samples: patch.samples.length,
      footprint: arm.footprint.source,
    },
    error,
    wristClearance,
    elbowClearance,
    target: goal.toArray(),
  };
}

/** Null when there is nothing to do. After a failure the caller takes the pose back. */
export function solveDeskHands(
  rig: DeskRig,
  state: DeskState,
  frame: DeskFrame,
): DeskContactDiagnostic | null {
  if (frame.weight <= 0 || frame.surface.bounds().isEmpty()) return null;
  const { bones } = rig.character;
  const arms = SIDES.flatMap((side) => {
    const [measured, shoulder, hand] = [rig.hands[side], bones[`${side}Arm`], bones[`${side}Hand`]];
    if (!measured || !shoulder || !hand) return [];
    const arm = { ...measured, side, shoulder, hand };
    return { ...arm, plan: planFor(rig, frame, arm, state.handPlans[side]) };
  });
  state.handPlans = Object.fromEntries(arms.map(({ side, plan }) => [side, plan]));
  const planned = arms.flatMap(({ plan, ...arm }) => (plan ? [{ ...arm, plan }] : []));
  if (planned.length < 2) {
    const hands = arms.map(({ side, plan }) => ({
      side,
      status: plan ? "supported-target" : "unsupported",
    }));
    return { type: "desk", ...unsupported("missing-hand-footprint-support"), hands };
  }
  const both = (status: string) => SIDES.map((side) => ({ side, status }));
  const status = leanTowards(rig, state, frame, planned);
  if (status === "unreachable")
    return {
      type: "desk",
      status,
      reason: "arm-envelope-exceeded",
      lean: MAX_LEAN,
      hands: both(status),
    };
  if (status === "settling")
    return { type: "desk", status, lean: state.torsoLean, hands: both("pending") };
  const hands = planned.map((arm) => placeHand(rig, state, frame, arm));
  const rest = hands.every((hand) => hand.status === "contact");
  return { type: "desk", status: rest ? "contact" : "unreachable", lean: state.torsoLean, hands };
}
