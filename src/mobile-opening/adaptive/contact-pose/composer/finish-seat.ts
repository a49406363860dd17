/** The steps of the finish pass that put a body on a seat, and take it back if that fails. */
import { PELVIS_SEAT, seatLoadMode } from "../../../body/pose/presence-seat-load-mode.ts";
import { type ContactAnchor, inPoseBatch, seatLike } from "../anchors.ts";
import type { ContactDiagnostic, SeatBody, SeatInspection } from "../components.ts";
import {
  activeAnchor,
  type ContactFrame,
  type ContactTransition,
  contactPhase,
  isSeatTurn,
} from "../motion-frame.ts";
import type { MotionState } from "./motion-state.ts";
import { recordConstraintProgress } from "./planning-state.ts";
import { captureVisiblePose, recordOwned, recordPose, restoreVisiblePose } from "./visible-pose.ts";

/** The furniture that a frame's body has to do with. */
export interface BodySeat {
  /**
   * Either the anchor in use or, after rising, the seat that was just left.
   */
  anchor: ContactAnchor;
  /**
   * For a resident standing before the seat this is filled in as a finished exit when the frame
   * has no transition of its own.
   */
  transition: ContactTransition | null;
  /** The resident has risen, and still stands before the seat. */
  isStanding: boolean;
  /** The seat support keeps the feet where the walk left them. */
  isSupportOwned: boolean;
  /** What fits the body to it in this frame, if anything. */
  seatBody: SeatBody | null;
}

/**
 * Only these actions keep a body tied to the seat it rose from. Another action ignores the
 * remembered seat without erasing it.
 */
const STANDING_ACTIONS = ["wave", "idle", "idleLook", "stretch"];
/** Metres that the root may move before the seat is forgotten. */
const STANDING_DRIFT = 0.003;
/**
 * Stands in for a missing transition after rising. Null wouldn't do, because inspect and
 * contactPhase's callers use it for a body without a running transition, which inspect takes as
 * settled on the seat.
 */
const FULLY_RISEN: ContactTransition = Object.freeze({ progress: 1, entering: false });

/**
 * The remembered seat holds while the root has moved no more than 3 mm and the geometry has the
 * same revision. Anything else means that the old fit no longer describes the scene.
 */
function stillStandsThere({ live, character }: MotionState): boolean {
  if (!live.standingSeat) return false;
  const { anchor, root, geometryRevision } = live.standingSeat;
  const hasMoved = character.root.position.distanceTo(root) > STANDING_DRIFT;
  return !hasMoved && anchor.poseGeometry?.getRevision() === geometryRevision;
}

/**
 * Chooses the frame's seat and clears what the last frame left behind. It has to run in each
 * frame, even if no seat comes of it, because the old seat verdicts are dropped here.
 */
export function bodySeatOf(state: MotionState, frame: ContactFrame): BodySeat | null {
  const { live, parts } = state;
  const active = activeAnchor(frame);
  // A new anchor in use also clears the remembered seat, so an active anchor and a left one never
  // occur together.
  if (frame.walking || active || !stillStandsThere(state)) live.standingSeat = null;
  // Once the resident walks, the last good seated pose must not be brought back.
  if (frame.walking) live.seatLastVisible = null;
  live.seatFrameDiagnostic = live.seatFootDiagnostic = null;
  const left = STANDING_ACTIONS.includes(frame.id) ? live.standingSeat?.anchor : null;
  const anchor = active ?? left;
  if (!anchor) return null;
  const transition = frame.transition ?? (left ? FULLY_RISEN : null);
  // A body is fitted only to a seat with a constraint, and neither while walking nor during the
  // turn before sitting, when the pelvis isn't on the seat yet.
  const isFitted = anchor.seatConstraint && !frame.walking && !isSeatTurn(transition);
  return {
    anchor,
    transition,
    isStanding: Boolean(left),
    isSupportOwned: anchor.contactTrajectory?.version === 3 && parts.seatSupport.owns(anchor),
    seatBody: isFitted ? parts.seatBody : null,
  };
}

/**
 * Lets the seat body propose a pose for pelvis and legs. When the seat support owns the feet, the
 * solver is told to leave them to it.
 */
function solveBody({ character, live }: MotionState, frame: ContactFrame, seat: BodySeat): void {
  const { anchor, transition, isSupportOwned, seatBody } = seat;
  if (!seatBody) return;
  // The pelvis load is handed over only without a transition or in the leg phase of a transfer; in
  // other phases the option stays off.
  const legsAreFree = !transition || transition.support?.requestedPhase === "seat-legs";
  // Saved before solving, so that rollBack can return to the pose from before the fit.
  seatBody.save();
  const proposal = seatBody.solve(anchor, frame.transition?.seatWeight ?? 1, transition, frame.dt, {
    externalFeet: isSupportOwned,
    externalSeatLoad: isSupportOwned && seatLoadMode(anchor) === PELVIS_SEAT && legsAreFree,
  });
  character.seatBodyDiagnostic = proposal;
  // A failed proposal is a refusal only when the support owns the feet. Otherwise the later
  // inspection decides. The verdict set here makes inspect return at once.
  if (!isSupportOwned || proposal.status === "proposal") return;
  const reason = proposal.reason ?? "original-seat-knee-proposal-unavailable";
  live.seatFrameDiagnostic = { ...proposal, status: "unsupported", reason };
}

/**
 * The first half of the seat work, done before interaction hands and foot support. Body first,
 * then feet, because moving the pelvis carries the legs along.
 */
export function fitToSeat(state: MotionState, frame: ContactFrame, seat: BodySeat): void {
  const { anchor, isStanding } = seat;
  const { seatFeet } = state.parts;
  solveBody(state, frame, seat);
  // Feet owned by the seat support are skipped here; holdStance places them later in the frame.
  if (!seatFeet || frame.walking || isSeatTurn(seat.transition) || seat.isSupportOwned) return;
  if (!isStanding && !seatLike(frame.id, anchor)) return;
  // Feet may hang when seated on something high, but a resident who has risen must have them on
  // the floor.
  const placeFeet = () => seatFeet.apply(anchor, { allowHanging: !isStanding });
  state.live.seatFootDiagnostic = inPoseBatch(anchor, placeFeet);
  recordOwned(state, seatFeet);
}

/**
 * Puts the feet back where the support holds them, after the body has been fitted above them. It
 * acts only for a seat support request or an anchor that the support already owns.
 */
function holdStance(state: MotionState, frame: ContactFrame, anchor: ContactAnchor): void {
  const { live, parts } = state;
  const { seatSupport } = parts;
  const support = frame.transition?.support;
  if (frame.walking || !seatLike(frame.id, anchor)) return;
  if (support?.schema !== "original-seat-support-v1" && !seatSupport.owns(anchor)) return;
  const result = inPoseBatch(anchor, () => seatSupport.apply(anchor, support));
  // A failure becomes the frame's seat verdict, and the pose isn't recorded. supportOnSeat then
  // sees it through inspect and rolls back.
  if (result.status !== "contact") {
    live.seatFrameDiagnostic = result;
    return;
  }
  const scope = "original-arrival-world-stance-and-descendant-shoe-shape";
  live.seatFootDiagnostic = { ...result, scope };
  recordPose(state);
}

/**
 * Measures the pose as it now is, unless an earlier step has already refused it; that refusal is
 * then passed on unchanged.
 */
function inspect({ live }: MotionState, seat: BodySeat, seatBody: SeatBody): SeatInspection {
  if (live.seatFrameDiagnostic?.status === "unsupported") return live.seatFrameDiagnostic;
  const { anchor, transition } = seat;
  const feet = live.seatFootDiagnostic;
  // Settled means fully seated: no transition, an entry at 1, or an exit that is still at 0.
  // Bearing is then demanded; in between it is demanded only when the feet report the pelvis load
  // mode, and never after rising.
  const isSettled = !transition || transition.progress === (transition.entering ? 1 : 0);
  return inPoseBatch(anchor, () =>
    seatBody.inspect(anchor, feet?.visible, feet?.lengthError, {
      loadBearingFeet: feet?.loadBearingFeet !== false,
      bearingRequired: !seat.isStanding && (feet?.supportMode === PELVIS_SEAT || isSettled),
    }),
  );
}

/**
 * Prefers the last accepted pose, provided it belongs to this very anchor. Failing that, feet and
 * body are undone separately, feet first since they were applied last.
 */
function rollBack(state: MotionState, anchor: ContactAnchor): void {
  const { live, parts } = state;
  const last = live.seatLastVisible;
  if (last?.anchor === anchor && restoreVisiblePose(state, last.pose)) {
    live.seatLastVisible = last;
    return;
  }
  parts.seatFeet?.restore();
  parts.seatBody?.restore();
}

/**
 * Keeps the accepted pose for a later rollBack and notes how far the seat constraint has visibly
 * come. The final step of an exit also remembers the seat that was left.
 */
function accept(state: MotionState, { transition }: ContactFrame, seat: BodySeat): void {
  const { live, character } = state;
  const { anchor } = seat;
  live.seatLastVisible = { anchor, pose: captureVisiblePose(state) };
  // Standing before the seat yields a pose to fall back on, but no progress, since the sitting is
  // over.
  if (seat.isStanding) return;
  const constraint = anchor.seatConstraint!;
  // No transition means seated for good, which counts as a completed entry.
  const { progress, entering } = transition ?? { progress: 1, entering: true };
  recordConstraintProgress(state, constraint);
  const { exitFromProgress = 1 } = constraint;
  // An exit counts down from the progress at which it began. If it began at 0.8 and is a quarter
  // done, this gives 0.75 times 0.8, or 0.6.
  constraint.visibleProgress = entering ? progress : (1 - progress) * exitFromProgress;
  if (entering || progress !== 1) return;
  const geometryRevision = anchor.poseGeometry?.getRevision();
  // The position is cloned because the root's vector changes in place; a shared one would never
  // show any drift.
  live.standingSeat = { anchor, root: character.root.position.clone(), geometryRevision };
}

/**
 * The second half of the seat work: hold the feet, clear the hands, measure the result, then
 * accept it or take it back. Without a seat body only the feet are held.
 */
export function supportOnSeat(state: MotionState, frame: ContactFrame, seat: BodySeat): void {
  const { character, live, parts } = state;
  const { anchor, seatBody } = seat;
  holdStance(state, frame, anchor);
  if (!seatBody) return;
  // Hands are moved before the inspection, so the verdict covers the arms as they will be shown.
  parts.surfaceHands.apply(anchor);
  recordOwned(state, parts.surfaceHands);

  const inspection = inspect(state, seat, seatBody);
  const { status, reason, skin, bearing, feet } = inspection;
  const seen = {
    visibleReason: reason,
    visibleSkinIntersections: skin?.intersectionCount,
    visibleSkinWorst: skin?.intersections[0],
    visibleBearing: bearing,
    visibleFeet: feet,
  };
  // Adds the measured outcome to the solver's proposal. The status is overwritten, while the other
  // fields of the proposal remain.
  character.seatBodyDiagnostic = { ...character.seatBodyDiagnostic, status, ...seen };
  const phase = seat.isStanding ? "standing" : contactPhase(seat.transition);
  // Anything but contact is refused. On the way in the refusal is also marked as a passing
  // collision, so it can be told from a failure in a settled seat.
  const isRefused = status !== "contact";
  const verdict: ContactDiagnostic = {
    ...inspection,
    phase,
    targetKey: anchor.key,
    actionUnsupported: isRefused,
    transientCollision: isRefused && phase === "enter",
  };
  if (isRefused) rollBack(state, anchor);
  else accept(state, frame, seat);
  // The verdict still describes the pose that was inspected, even though rollBack has replaced it;
  // rolledBack says so.
  live.seatFrameDiagnostic = isRefused ? { ...verdict, rolledBack: true } : verdict;
}
