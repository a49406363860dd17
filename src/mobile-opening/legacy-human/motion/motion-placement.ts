/** Trying a final pose on the visible actor, and taking it back. */
import type { Mesh, Vector3 } from "three";
import { restorePose, snapshotPose } from "../../../lib/game/character/character-pose.ts";
import { nodesOf } from "../../../lib/game/character/character-rig.ts";
import { updateWorld } from "../../../lib/game/character/rig-space.ts";
import type { ActionAnchor } from "../../room-model/action-request.ts";
import { isFinitePoint } from "../../room-model/floor-graph-port.ts";
import { pinActor } from "../actor-pin.ts";
import { createLegacyBedSupport } from "../beds/legacy-bed-support.ts";
import { animateFrame } from "./motion-frame.ts";
import { type MotionState, sampleAuthored } from "./motion-state.ts";
import type {
  PlacementPreparation,
  RefusedPose,
  SettleRequest,
  SettleResult,
} from "./motion-types.ts";
import { isSeatedOn } from "./seated-legs.ts";

export const NO_BED_SUPPORT = "legacy-placement-bed-support-unavailable";
const NO_REACH = "plant-care-reach-unavailable";

export const refusedPose = (reason: string): RefusedPose => ({ status: "blocked", reason });

export function targetPosition(state: MotionState, anchor: ActionAnchor, id: string): Vector3 {
  const { contact } = state;
  if (isSeatedOn(anchor, id)) {
    const { position, seatPlacement } = state.seats.place(anchor);
    contact.lastSeat = anchor;
    contact.seatPlacement = seatPlacement;
    return position;
  }
  const position = (anchor.position ?? anchor.approach).clone();
  if (id !== "sleep") return position;
  contact.bedPlacement = createLegacyBedSupport(state.character).fit(anchor, position);
  return contact.bedPlacement?.position.clone() ?? position;
}

function prepareBed(state: MotionState, bed: ActionAnchor, from: Vector3): PlacementPreparation {
  const options = { allowPartial: state.presented === bed };
  let bedPlacement = state.bedSupport?.fit(bed, from, options);
  if (!bedPlacement) {
    // The one that was kept may have measured a skin that has changed since.
    state.bedSupport = createLegacyBedSupport(state.character);
    bedPlacement = state.bedSupport.fit(bed, from, options);
  }
  if (!bedPlacement) return refusedPose(NO_BED_SUPPORT);
  return { status: "supported", position: bedPlacement.position.clone(), bedPlacement };
}

export function preparePlacement(
  state: MotionState,
  anchor: ActionAnchor,
  id: string,
): PlacementPreparation {
  const position = (anchor.position ?? anchor.approach)?.clone();
  if (!isFinitePoint(position)) return refusedPose("legacy-placement-position-unavailable");
  if (id === "sleep") return prepareBed(state, anchor, position);
  const plan = id === "plant" ? state.plantCare.prepare(anchor) : null;
  if (plan && plan.status !== "ready") return refusedPose(plan.reason ?? NO_REACH);
  if (isSeatedOn(anchor, id)) return { status: "supported", ...state.seats.place(anchor) };
  return { status: "supported", position };
}

function whileSettling<Result>(state: MotionState, run: () => Result): Result {
  const outer = state.settling;
  state.settling = {};
  try {
    return run();
  } finally {
    state.settling = outer;
  }
}

/** Shows a bare base pose, from which another can be tried. */
export function showBase(state: MotionState, action: "idle" | "lie", dt: number): void {
  state.stepping.undo();
  state.layers.peel();
  whileSettling(state, () => sampleAuthored(state, { dt, time: 0 }, action));
  updateWorld(state.character.root);
  state.character.syncAppearance();
}

export function settle(state: MotionState, request: SettleRequest): SettleResult {
  const { contact, plantCare, watering } = state;
  const { id = "idle", anchor = null, time = 0, reducedMotion = false, placement } = request;
  if (id === "sleep" && !placement?.bedPlacement) return refusedPose(NO_BED_SUPPORT);
  state.layers.leaveMode();
  contact.bedPlacement = placement?.bedPlacement ?? contact.bedPlacement;
  if (isSeatedOn(anchor, id)) {
    contact.seatPlacement = placement?.seatPlacement ?? null;
    contact.lastSeat = anchor;
  }
  return whileSettling(state, () => {
    if (id === "plant" && anchor && watering) {
      const preview = watering.preview(anchor, plantCare.prepare(anchor));
      if (preview.status !== "ready") return refusedPose(preview.reason ?? NO_REACH);
      state.settling = { tool: preview.toolTarget };
    }
    animateFrame(state, { dt: 0, time, id, anchor, reducedMotion, walking: false });
    const mustReach = id === "plant" && (!anchor || state.presented !== anchor);
    if (mustReach && plantCare.diagnostic?.status !== "posed") {
      return refusedPose(plantCare.diagnostic?.reason ?? NO_REACH);
    }
    return { status: "supported" };
  });
}

export function checkpoint(state: MotionState): () => void {
  const { character, layers, stepping, contact } = state;
  const { root } = character;
  const isActor = pinActor(character);
  const restoreAnimation = character.checkpointPoseTransition();
  const nodes = nodesOf(root);
  const pose = snapshotPose(nodes);
  const morphs = nodes.flatMap((node) => {
    const influences = (node as Partial<Mesh>).morphTargetInfluences;
    return influences ? [{ influences, values: [...influences] }] : [];
  });
  const restoreLayers = layers.checkpoint();
  const restoreSteps = stepping.checkpoint();
  const furniture = { ...contact };
  return () => {
    restoreAnimation();
    restorePose(pose);
    for (const { influences, values } of morphs) influences.splice(0, Infinity, ...values);
    restoreLayers();
    restoreSteps();
    Object.assign(contact, furniture);
    updateWorld(root);
    if (isActor()) character.syncAppearance();
  };
}
