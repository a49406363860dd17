/** Makes sure that a planning composer has the solvers that an action needs. */
import { SIDES } from "../../../../lib/game/character/character-rig.ts";
import { blocked } from "../../../body/pose/verdict.ts";
import type { ContactProducerCoverage, PresenceMotion } from "../motion-types.ts";
import { installBedEntryPlanners } from "./bed-layer.ts";
import { createSeatBody } from "./motion-parts.ts";
import type { MotionState } from "./motion-state.ts";

/**
 * Taken from the motion interface's own method, so a change to that method's return type shows up
 * here as a type error.
 */
type Answer = ReturnType<PresenceMotion["ensureContactProducer"]>;

/**
 * These roles stand or fall together: coverage lists all four when there is a seat body and none
 * otherwise.
 */
const SEAT_ROLES = [
  "original-connected-pelvis",
  "original-seat-body-and-legs",
  "original-curved-connected-pelvis",
  "original-surface-hand-clearance",
];

/**
 * Reads the parts as they are at this moment and freezes the result, including the role list.
 * Coverage taken before a seat body is installed therefore stays without it, and a new call is
 * needed to see the change.
 */
export function producerCoverage({ parts }: MotionState): ContactProducerCoverage {
  const { seatFeet, seatBody, bedLower, measuredBed } = parts;
  // One solver backs all four seat features, so their versions are either all 1 or all null.
  const seatVersion = seatBody ? 1 : null;
  return Object.freeze({
    version: 3,
    planarFitVersion: 1,
    surfaceHandPoseVersion: 1,
    arrivalSupportVersion: seatVersion,
    arrivalSeatBodyFitVersion: seatVersion,
    curvedSourceProposalVersion: seatVersion,
    seatTurnSupportVersion: seatVersion,
    bedEntrySupportVersion: bedLower && measuredBed ? 1 : null,
    measurementSource: "factory-neutral",
    availableRoles: Object.freeze([
      ...(seatFeet ? ["original-floor-sole"] : []),
      ...(seatBody ? SEAT_ROLES : []),
      ...(bedLower ? ["original-bed-lower-and-body"] : []),
    ]),
    seatBody: seatBody !== null,
    bedLower: bedLower !== null,
  });
}

/** The actor must be in its neutral pose. */
export function installSeatBody(state: MotionState): void {
  // The result is stored before it is tested, so a failed creation leaves an empty part that
  // addSeatBody can detect, and the character gets no planning methods.
  const seatBody = (state.parts.seatBody = createSeatBody(state));
  if (!seatBody) return;
  const { character } = state;
  // These three functions hold on to the seat body made in this call. Replacing
  // state.parts.seatBody elsewhere would not redirect them; only another install does.
  character.planSeatBody = (anchor, id) => seatBody.plan(anchor, id);
  character.planSeatBodySteps = (anchor, id) => seatBody.planSteps(anchor, id);
  character.planCurvedSeatBodySteps = (...request) => seatBody.planCurvedSteps(...request);
}

const ready = (state: MotionState): Answer => ({
  status: "ready",
  producer: producerCoverage(state),
});

/**
 * Builds the missing seat body in the neutral pose, then gives back the pose that was showing,
 * whatever the outcome. The rig must have hips and a leg for each side before anything is touched.
 */
function addSeatBody(state: MotionState): Answer {
  const { character, body, poseSession } = state;
  if (!character.bones.Hips || body.legs.length < SIDES.length) {
    return blocked("contact-producer-original-rig-unavailable");
  }
  // Without a captured pose there would be nothing to return to, so the body isn't moved at all.
  const shown = poseSession.capture();
  if (!shown) return blocked("contact-producer-pose-unavailable");
  try {
    // The seat body is created from the calibration pose, as installSeatBody requires. If that
    // pose can't be applied, the attempt ends before any solver is made.
    if (!poseSession.applyCandidate(state.calibration, { preserveRoot: true })) {
      return blocked("contact-producer-neutral-source-changed");
    }
    installSeatBody(state);
    return state.parts.seatBody ? ready(state) : blocked("contact-producer-initialization-failed");
  } catch (error) {
    // A throw becomes a blocked answer that carries the message as detail, so callers handle it
    // like any other refusal.
    const detail = error instanceof Error ? error.message : String(error);
    return { ...blocked("contact-producer-initialization-failed"), detail };
  } finally {
    // This also runs after the returns above. The capture is released only once it has been used
    // to restore.
    poseSession.restore(shown);
    poseSession.release(shown);
  }
}

/**
 * Checks from the general to the particular and reports the first thing that is lacking. Only a
 * planning state may pass; after that, relax and read may still cause a seat body to be built,
 * sleep gets its bed planners, and plant needs just the soles.
 */
export function ensureContactProducer(state: MotionState, id = ""): Answer {
  const { seatFeet, seatBody, bedLower, measuredBed } = state.parts;
  if (!state.planningOnly) return blocked("contact-producer-requires-isolated-owner");
  // Other actions, and the default empty id, need no solver from here, so they are ready even when
  // the pose session is stale.
  if (!["relax", "read", "sleep", "plant"].includes(id)) return ready(state);
  if (!state.poseSession.isCurrent()) return blocked("contact-producer-source-changed");
  if (!seatFeet?.isCurrent()) return blocked("contact-producer-original-soles-unavailable");
  // Sleep needs both the leg solver and the measured bed, the same pair that sets
  // bedEntrySupportVersion in the coverage.
  if (id === "sleep" && !(bedLower && measuredBed)) {
    return blocked("contact-producer-bed-measurements-unavailable");
  }
  if (id === "sleep") installBedEntryPlanners(state);
  // Sleep and plant never wait for a seat body. For relax and read an existing one is reused, so
  // the costly neutral-pose detour happens only while it is missing.
  return id === "sleep" || id === "plant" || seatBody ? ready(state) : addSeatBody(state);
}
