/** Every frame in which the resident stays where it is: standing, performing or on furniture. */
import { endLapsedReaction } from "../commands/reaction.ts";
import { acceptedContact, applyRequest, contactFailed, retireContact } from "../contact/contact.ts";
import { announce, type Director, floorAnchor } from "../director-state.ts";
import type { FrameState } from "../director-types.ts";
import { dwell } from "../leisure/leisure.ts";
import { amendCurrent, automaticIdle, setDesired } from "../sessions/requests.ts";
import type { SampleFailure } from "../sessions/session-records.ts";
import { setPath } from "../walking/path.ts";
import { completeGrounding } from "../walking/walking-stop.ts";
import { animateFrame, interruption } from "./execution-frame.ts";
import { blockedFrame, finalFrame, frameState, retiredFrame } from "./frame-states.ts";
import { noteStandingFrame, refuseOptionalAction, restoreGroundedPose } from "./grounded-pose.ts";
import { captureVisiblePose, restoreVisiblePose } from "./pose-checkpoints.ts";

/** Seconds of an activity before the next leisure. */
const DWELL = new Map([
  ["stretch", 8],
  ["read", 12],
  ["relax", 10],
  ["plant", 7],
  ["tired", 9],
  ["stroll", 1.5],
  ["idleLook", 3.5],
]);

/** Null where the resident stays until it is asked for something else. */
function dwellOf({ current, execution }: Director, id: string): number | null {
  if (id === "sleep") return null;
  if (!current?.manual) return DWELL.get(id) ?? 5;
  if (!execution.anchor) return 18;
  return id === "relax" ? null : 35;
}

function performanceIsOver({ current, execution }: Director, id: string): boolean {
  if (!current?.inPlace || id === "idle" || current.id !== id) return false;
  return execution.elapsed >= (current.duration || (id === "wave" ? 4.5 : 8));
}

/** Reduced motion: the activity takes place where the resident stands. */
function stayInPlace(director: Director): void {
  const current = director.current!;
  const id = current.id === "sleep" ? "tired" : current.id;
  setPath(director, []);
  amendCurrent(director, { id, anchor: null });
  announce(director, id, id === "tired" ? "有点困了" : current.label);
}

function refusedStanding(director: Director, failure: SampleFailure, id: string): FrameState {
  const { reason } = failure;
  if (refuseOptionalAction(director, failure)) {
    return frameState(director, "free", { id: "idle", rejectedTemporaryAction: true, reason });
  }
  const { execution, clock, easeUntil, reaction } = director;
  const isOptional = reaction || (id === "idle" && clock < easeUntil);
  if (isOptional && !execution.grounding && restoreGroundedPose(director)) {
    // The way out of a gesture, or the wave that answers a tap, is not worth a block.
    director.reaction = null;
    return frameState(director, "free", { reason });
  }
  const walkFailure = execution.grounding?.walkFailure;
  execution.blocked = walkFailure
    ? { kind: "recovery-blocked", reason: walkFailure, recoveryReason: reason }
    : { kind: "unsupported-frame", reason };
  return { ...blockedFrame(director, execution.blocked.reason), id };
}

export function freeFrame(director: Director, dt: number, time: number): FrameState {
  if (director.execution.path.length) stayInPlace(director);
  const { execution, reducedMotion } = director;
  const { anchor, grounding } = execution;
  const id = grounding ? "idle" : director.current!.id;
  endLapsedReaction(director);
  const previous = captureVisiblePose(director);
  if (!previous) return retiredFrame(director)!;
  // What isn't done in place may have been walked to.
  const closeStance = grounding !== null || !director.current?.inPlace;
  const shown = director.reaction ? "wave" : id;
  const onFloor = !anchor && director.room.actionGeometry;
  const floor = onFloor ? { ...floorAnchor(director), closeStance } : null;
  animateFrame(
    director,
    { dt, time, id: shown, anchor, reducedMotion, floorAnchor: floor },
    { previous, phase: grounding ? "approach" : undefined },
  );
  const interrupted = interruption(director, previous);
  if (interrupted) return interrupted;
  if (execution.sampleFailure && !anchor) {
    const failure = execution.sampleFailure;
    restoreVisiblePose(previous);
    return refusedStanding(director, failure, id);
  }
  if (!anchor) noteStandingFrame(director, shown);
  if (grounding) return completeGrounding(director, dt, time) ?? finalFrame(director, false);

  const failure = anchor && contactFailed(director);
  if (failure) {
    retireContact(director, failure, previous);
    return finalFrame(director, true);
  }
  if (anchor) acceptedContact(director);
  const seconds = dwellOf(director, id);
  if (performanceIsOver(director, id)) {
    setDesired(director, automaticIdle());
    applyRequest(director);
  } else if (seconds !== null && !director.reaction) dwell(director, dt, seconds);
  return finalFrame(director, false);
}
