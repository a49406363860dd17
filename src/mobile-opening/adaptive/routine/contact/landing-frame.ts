/** The feet settle in front of the furniture before the resident enters it. */

import type { ContactAnchor } from "../../contact-pose/anchors.ts";
import { copyRootPose } from "../../planning/execution/root-pose.ts";
import { type Director, diagnostic, floorAnchor } from "../director-state.ts";
import type { FrameState } from "../director-types.ts";
import { animateFrame, interruption } from "../frame/execution-frame.ts";
import { finalFrame, retiredFrame } from "../frame/frame-states.ts";
import { captureVisiblePose, restoreVisiblePose } from "../frame/pose-checkpoints.ts";
import { ownerFailure, retireOwner } from "../retirement.ts";
import { rejectAction } from "../sessions/refusals.ts";
import { automaticIdle, beginIdle, setDesired } from "../sessions/requests.ts";
import { inSession, type LandingRecord, planOf } from "../sessions/session-records.ts";
import { arrivalWait, prepareArrivalEntry } from "./arrival-entry.ts";
import { applyRequest, enter } from "./contact.ts";

const DEFAULT_SECONDS = 1.4;

function askForLanding(
  director: Director,
  anchor: ContactAnchor,
): { began: boolean; duration?: number; reason?: string | null } {
  const { context, motion, root } = director;
  if (!context)
    return { began: Boolean(motion.beginLanding?.({ ...anchor, ...floorAnchor(director) })) };
  const record = director.current!._session;
  const answer = context.beginExecutionLanding?.(planOf(record), {
    ...inSession(record),
    anchor,
    floorAnchor: floorAnchor(director),
    rootPose: copyRootPose(root),
  });
  if (answer?.status === "ready") return { began: true, duration: answer.duration };
  return { began: false, reason: answer?.diagnostics?.landingDiagnostic?.reason ?? answer?.reason };
}

export function beginLanding(director: Director, anchor: ContactAnchor): void {
  const { motion, execution } = director;
  const answer = askForLanding(director, anchor);
  if (answer.began) {
    const duration = answer.duration || motion.landingDuration || DEFAULT_SECONDS;
    execution.landing = { t: 0, duration };
    return;
  }
  const reason =
    answer.reason ?? motion.landingDiagnostic?.reason ?? "landing-measurements-unavailable";
  rejectAction(director, { reason }, "settle");
  if (ownerFailure(reason)) {
    retireOwner(director, reason);
    return;
  }
  setDesired(director, { ...automaticIdle("这里暂时不适合落脚"), verbatim: true });
  director.begin();
}

export function landingFrame(
  director: Director,
  landing: LandingRecord,
  dt: number,
  time: number,
): FrameState {
  const { execution, reducedMotion } = director;
  const previous = captureVisiblePose(director);
  if (!previous) return retiredFrame(director)!;
  landing.t += dt;
  // A sum of frames falls short of the duration by a rounding error as often as not.
  const landingWeight = landing.t >= landing.duration - 1e-9 ? 1 : landing.t / landing.duration;
  animateFrame(director, { dt, time, id: "idle", reducedMotion, landingWeight }, { previous });
  const interrupted = interruption(director, previous);
  if (interrupted) return interrupted;

  const found = execution.sampleFailure ?? diagnostic(director, "landingDiagnostic");
  if (found?.status === "unsupported") {
    rejectAction(director, found, "settle");
    restoreVisiblePose(previous);
    execution.landing = null;
    if (landing.replacement) director.begin();
    else beginIdle(director);
  } else if (landingWeight === 1) {
    execution.landing = null;
    if (landing.replacement) applyRequest(director);
    else if (prepareArrivalEntry(director, dt, time)) return arrivalWait(director);
    else enter(director);
  }
  return finalFrame(director, true);
}
