/** The steps of the finish pass that lay a body on a bed, and its hands on a desk. */
import { MathUtils, Vector3 } from "three";
import { SIDES } from "../../../../lib/game/character/character-rig.ts";
import { blocked, type Diagnostic, hasFailed } from "../../../body/pose/verdict.ts";
import type { ContactAnchor } from "../anchors.ts";
import type { AdaptiveContact, BedLowerInspection, SettleBody } from "../components.ts";
import { activeAnchor, type ContactFrame, contactPhase } from "../motion-frame.ts";
import type { MotionState } from "./motion-state.ts";
import { recordOwned, recordPose } from "./visible-pose.ts";

type HeadDiagnostic = NonNullable<AdaptiveContact["diagnostic"]>;

const REPAIRED = "body-head-support-v1";
/** How far the chest must look up for the legs to be laid down, and from where on fully. */
const [LYING_BEGINS, LYING] = [0.65, 0.99];

/**
 * Phase and target are stamped on each verdict made here, so that a reader can tell which anchor
 * and which part of the movement it speaks of.
 */
const placeOf = (frame: ContactFrame) => ({
  phase: contactPhase(frame.transition),
  targetKey: activeAnchor(frame)?.key ?? null,
});

/** The anchor of a frame that lies on a bed, or is on its way in or out. */
const bedOf = (frame: ContactFrame) =>
  frame.id === "sleep" && !frame.walking ? activeAnchor(frame) : null;

/**
 * True for a bed transfer until its final lying stage. During that time the ordinary head and leg
 * contact is switched off, see refreshBed.
 */
const isTransferring = ({ id, transition }: ContactFrame) =>
  id === "sleep" && transition?.support?.kind === "bed-transfer" && !transition.support.finalLying;

/**
 * The stage in which the body itself moves onto the bed, as opposed to turning or sitting at the
 * edge. Final lying no longer counts, even if the requested phase is still the body.
 */
const swingsIn = ({ transition }: ContactFrame) =>
  transition?.support?.requestedPhase === "body" && !transition.support.finalLying;

/**
 * A repaired bed counts as calibrated by its mark alone; any other bed needs an upper-body pose
 * that is current for this very anchor.
 */
const isCalibrated = ({ parts }: MotionState, bed: ContactAnchor) =>
  bed.bedCalibration === REPAIRED || parts.bedUpper.isCurrent(bed);

/**
 * Legs are laid when the live switch is on, or when the measured-bed flag is set and the anchor's
 * direction came from a measured headboard. Both ways apply to sleep only.
 */
function laysLegs({ live, flags }: MotionState, frame: ContactFrame): boolean {
  const isMeasured = activeAnchor(frame)?.orientationSource === "measured-headboard";
  return frame.id === "sleep" && (live.bedLowerEnabled || (flags.measuredBedContact && isMeasured));
}

/**
 * Sums up the leg inspection for the verdict. Penetration counts as a passing collision only
 * during a transition; in a settled pose it isn't excused.
 */
function legsAsShown(visible: BedLowerInspection | undefined, { transition }: ContactFrame) {
  const legs = SIDES.flatMap((side) => [
    visible?.[side]?.heel,
    visible?.[side]?.calf,
    visible?.[side]?.thigh,
  ]);
  // The gap is the smallest over clothing, heels, calves and thighs. Parts without a measurement
  // count as Infinity, so they never win, and a result of Infinity means that nothing was
  // measured.
  return {
    transientCollision: Boolean(transition) && visible?.penetration?.status === "inside-bed-layer",
    visibleLowerGap: Math.min(...[visible?.clothing, ...legs].map((of) => of?.minGap ?? Infinity)),
  };
}

/** A head that still floats over a repaired bed on the way in doesn't keep the legs from lying. */
function headAllowsLegs(head: HeadDiagnostic, bed: ContactAnchor, { transition }: ContactFrame) {
  // A missing gap is read as -1, which is not floating, so an unmeasured head gets no exemption. A
  // gap of 0 or more does.
  const floats = head.reason === "head-envelope-outside-contact-band" && (head.gap ?? -1) >= 0;
  return !hasFailed(head) || (bed.bedCalibration === REPAIRED && Boolean(transition) && floats);
}

/**
 * Puts the legs on the mattress once the head has been placed, and merges both results into one
 * verdict. It relies on refreshBed having just run the adaptive head contact, whose diagnostic it
 * reads. If the legs are refused, the head contact is taken back as well, so that the body isn't
 * left half fitted.
 */
function layLegs({ character, parts, live }: MotionState, frame: ContactFrame): void {
  const { adaptive, bedLower } = parts;
  const head = adaptive.diagnostic;
  const anchor = activeAnchor(frame);
  const surface = anchor?.contactSurface;
  // The height of the body's forward axis in the world: 1 when lying on the back, 0 when upright,
  // negative when face down.
  const up = new Vector3(0, 0, 1).transformDirection(character.root.matrixWorld).y;
  const combined = head ? { ...head, ...placeOf(frame), headStatus: head.status } : null;
  live.combinedContactDiagnostic = combined;
  // When the body is still too upright or something is missing, the legs are released, but the
  // head's verdict stays in place.
  if (!bedLower || !head || !combined || !surface || up < LYING_BEGINS) {
    bedLower?.clear();
    return;
  }
  const inspect = () => surface.batch(() => bedLower.inspect(surface, anchor.surface));
  // A rejected head keeps the legs from being laid. They are still inspected, so the verdict can
  // tell how the visible legs lie.
  if (!headAllowsLegs(head, anchor, frame)) {
    bedLower.clear();
    // Clearing comes first, and stale measurements end it here: the combined verdict then holds
    // the head's result without leg data.
    if (!surface.isCurrent() || !bedLower.isCurrent()) return;
    const visible = inspect();
    const lowerBody = { status: "skipped-head-rejection", visible };
    live.combinedContactDiagnostic = { ...combined, lowerBody, ...legsAsShown(visible, frame) };
    return;
  }
  // Saved before the attempt, because restore below has to return to the legs as they were at this
  // point.
  bedLower.save();
  // Fades the legs in as the body tips back. Halfway between the bounds, at 0.82, the weight is
  // 0.5; at 0.65 it is 0 and from 0.99 on it is 1. Without a transition the legs are laid fully at
  // once.
  const weight = frame.transition ? MathUtils.smoothstep(up, LYING_BEGINS, LYING) : 1;
  let lower: Diagnostic & { visible?: BedLowerInspection };
  lower = surface.batch(() => bedLower.apply({ surface, anchor, weight }));
  const isRejected = hasFailed(lower);
  if (isRejected) {
    bedLower.restore();
    adaptive.restore();
    // Inspected again after both restores, so the reported gaps describe the pose that remains and
    // not the refused one.
    lower = { ...lower, visible: inspect() };
  }
  // The head's verdict is the base. The legs decide the status only when they are refused or still
  // settling; otherwise the head's status and reason stand. A refusal makes the action unsupported
  // only outside a transition.
  live.combinedContactDiagnostic = {
    ...combined,
    status: isRejected || lower.status === "settling" ? lower.status : head.status,
    reason: isRejected ? lower.reason : head.reason,
    lowerBody: lower,
    actionUnsupported: isRejected && !frame.transition,
    overlayApplied: !isRejected,
    ...legsAsShown(lower.visible, frame),
  };
}

/**
 * Sets head and legs for the present root position. It starts from scratch and can be called
 * several times in a frame, which the calibration does through refreshing.
 */
function refreshBed(state: MotionState, frame: ContactFrame): void {
  const { parts, live } = state;
  // In a transfer the head and leg contacts would pull against the entry pose, so both are
  // released and the verdict is only settling. supportBedEntry may complete or replace it later in
  // the frame.
  if (isTransferring(frame)) {
    parts.adaptive.restore();
    parts.bedLower?.clear();
    live.combinedContactDiagnostic = {
      status: "settling",
      reason: null,
      ...placeOf(frame),
      supportScope: "bed-transfer-pose-requires-original-support-proof",
      upperBody: parts.bedUpper.diagnostic,
    };
    return;
  }
  parts.adaptive.apply(frame);
  // Emptied so that a verdict of the previous frame can't outlive it. If no legs are laid,
  // contactVerdict falls through to the adaptive diagnostic.
  live.combinedContactDiagnostic = null;
  if (laysLegs(state, frame)) layLegs(state, frame);
  else parts.bedLower?.clear();
}

/** Lays head and legs anew after the root was raised or lowered. */
const refreshing = (state: MotionState, frame: ContactFrame) => () => {
  // Legs are undone before the head, the reverse of the order in which refreshBed applies them.
  state.parts.bedLower?.restore();
  state.parts.adaptive.restore();
  refreshBed(state, frame);
};

/**
 * The fixed fields are spread last, so neither the earlier verdict nor the given fields can keep
 * the status from being unsupported.
 */
function refuse({ live }: MotionState, frame: ContactFrame, fields: object): void {
  const verdict = { status: "unsupported", ...placeOf(frame), actionUnsupported: true };
  live.combinedContactDiagnostic = { ...live.combinedContactDiagnostic, ...fields, ...verdict };
}

/**
 * Fits the root's height to the measured mattress. It comes after refreshBed, since it adds to the
 * combined verdict made there, and it hands over a callback that lays head and legs again whenever
 * the root has moved.
 */
function calibrate(state: MotionState, frame: ContactFrame, bed: ContactAnchor | null): void {
  const { live, parts } = state;
  const { measuredBed } = parts;
  const { transition, dt } = frame;
  // In these stages the body isn't lying yet, so lying calibration is cleared and not applied.
  const isUpright = ["turn", "floor", "edge"].includes(transition?.support?.requestedPhase ?? "");
  if (!measuredBed || !bed || !isCalibrated(state, bed) || isUpright) {
    measuredBed?.clear();
    return;
  }
  // While the body swings in, the entry's support settles it together with the feet.
  if (!swingsIn(frame) || !parts.bedEntry.owns(bed)) {
    const calibration = measuredBed.apply(bed, transition, dt, refreshing(state, frame));
    if (calibration?.status === "unsupported") {
      refuse(state, frame, { ...calibration, transientCollision: Boolean(transition) });
    } else if (live.combinedContactDiagnostic) {
      // The calibration is attached only to an existing verdict; none is made up just to carry it.
      live.combinedContactDiagnostic = { ...live.combinedContactDiagnostic, calibration };
    }
  }
  recordOwned(state, measuredBed);
}

/**
 * The order matters: the upper body is posed first, head and legs are fitted to it, and only then
 * is the height calibrated. Without a bed the later steps still run, because they also release
 * what an earlier frame had applied.
 */
export function layOnBed(state: MotionState, frame: ContactFrame): void {
  const bed = bedOf(frame);
  if (bed) state.parts.bedUpper.apply(bed, frame.transition);
  refreshBed(state, frame);
  calibrate(state, frame, bed);
  if (laysLegs(state, frame)) recordOwned(state, state.parts.bedLower);
}

/**
 * Asks the bed entry to hold the feet for the requested phase. The caller must have made sure that
 * the frame has a transition with support, since both are used unchecked.
 */
function proposeSupport(state: MotionState, frame: ContactFrame, phase: string): Diagnostic {
  const { bedEntry, measuredBed } = state.parts;
  const [bed, transition] = [activeAnchor(frame), frame.transition!];
  // The entry must have taken over this same bed on arrival. If not, its own reason is passed on,
  // or a general one when it has none.
  if (!bed || !bedEntry.owns(bed)) {
    const arrival = bedEntry.diagnostic;
    const refusal = {
      ...blocked(arrival?.reason ?? "bed-entry-actual-arrival-unavailable"),
      arrival,
    };
    return refusal;
  }
  // Only while the body swings in over a calibrated bed is the body settled along with the feet.
  // In the other phases the entry gets no callback.
  const settles = measuredBed && swingsIn(frame) && isCalibrated(state, bed);
  const settleBody: SettleBody = (...feet) =>
    measuredBed!.applyTransfer(bed, transition, frame.dt, refreshing(state, frame), ...feet);
  return bedEntry.proposeSupport(phase, transition.support!, settles ? { settleBody } : {});
}

/**
 * Runs after layOnBed and builds on the verdict left there. A proposal that isn't ready turns the
 * whole frame into a refusal; a ready one is attached to the verdict and the pose is recorded.
 */
export function supportBedEntry(state: MotionState, frame: ContactFrame): void {
  const { live } = state;
  const phase = frame.transition?.support?.requestedPhase;
  if (frame.id !== "sleep" || frame.walking || !phase) return;
  const bedEntrySupport = proposeSupport(state, frame, phase);
  if (bedEntrySupport.status !== "ready") {
    refuse(state, frame, bedEntrySupport);
    return;
  }
  const settling = { status: "settling", reason: null, ...placeOf(frame), phase: "enter" };
  // While turning, nothing touches the mattress yet, so any bed verdict is replaced by settling.
  // In later phases an existing verdict is kept and only filled in if absent.
  const combined = phase === "turn" ? settling : (live.combinedContactDiagnostic ?? settling);
  live.combinedContactDiagnostic = { ...combined, bedEntrySupport };
  recordPose(state);
}

/** Keeps head and hands out of the bed on the way in and out. */
export function clearBedTransfer(state: MotionState, frame: ContactFrame): void {
  // Runs after the foot and floor steps, on the pose they leave. The head is cleared only while
  // the body swings in, the hands in every transfer phase except the turn.
  const { surfaceHead, surfaceHands } = state.parts;
  const [bed, support] = [activeAnchor(frame), frame.transition?.support];
  if (frame.id !== "sleep" || !bed || support?.kind !== "bed-transfer") return;
  if (swingsIn(frame)) {
    // Head before hands, each recorded at once, so the hands are solved on a body whose head is
    // already clear.
    surfaceHead.apply(bed);
    recordOwned(state, surfaceHead);
  }
  if (support.requestedPhase === "turn") return;
  surfaceHands.apply(bed);
  recordOwned(state, surfaceHands);
}
