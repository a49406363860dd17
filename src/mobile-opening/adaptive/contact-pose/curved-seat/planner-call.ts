/** One call of the curved body planner: its clocks, and how it runs a trial unseen. */
import { blocked } from "../../../body/pose/verdict.ts";
import type { PoseSnapshot } from "./curved-body.ts";
import type { CurvedBodyProposal, CurvedFit, CurvedSeat, Steps } from "./curved-records.ts";
import { curvedTrialSteps, type TrialResult } from "./curved-trial.ts";
import type { TrialTools } from "./trial-state.ts";

export interface PlannerCall extends TrialTools {
  seat: CurvedSeat;
  /** To be asked before every step. */
  isValid(): boolean;
  /** Of the work inside steps only. */
  counters: Record<"trials" | "cpuMs" | "maxTrialMs" | "chunks" | "maxChunkMs", number>;
  scratch: Record<"visible" | "trial", PoseSnapshot>;
}

export const OWNER_CHANGED = "curved-body-preparation-owner-changed";

export function endCall({ rejected, counters }: PlannerCall, reason: string): CurvedFit {
  return blocked(reason, { rejected, trials: counters.trials, cpuMs: counters.cpuMs });
}

/** Books one step's work; `progress` is what its record says of the call. */
export function timed<Value>(
  { counters }: PlannerCall,
  work: () => Value,
  { isChunk = true } = {},
) {
  const start = performance.now();
  const value = work();
  const chunkMs = performance.now() - start;
  counters.cpuMs += chunkMs;
  counters.maxChunkMs = Math.max(counters.maxChunkMs, chunkMs);
  if (isChunk) counters.chunks += 1;
  const { chunks, cpuMs, maxChunkMs } = counters;
  return { value, progress: { chunks, cpuMs, chunkMs, maxChunkMs, actualPoseRestored: true } };
}

/** The trial has its own pose during each step, and the actor its visible one at each pause. */
export function* runTrial(
  call: PlannerCall,
  spec: CurvedBodyProposal,
): Steps<{ result: TrialResult; trialMs: number }> {
  const { body, seat, counters, scratch } = call;
  const { offset = 0, lateral = 0, forward = null } = spec;
  const steps = curvedTrialSteps(call, seat, spec);
  let [hasPose, trialMs] = [false, 0];

  function advance() {
    body.snapshot(scratch.visible);
    try {
      if (hasPose) body.restore(scratch.trial);
      const step = seat.poseGeometry.batch(() => seat.seatSurface.batch(() => steps.next()));
      body.snapshot(scratch.trial);
      hasPose = true;
      return step;
    } finally {
      body.restore(scratch.visible);
    }
  }

  try {
    while (call.isValid()) {
      const { value: step, progress } = timed(call, advance);
      trialMs += progress.chunkMs;
      if (step.done) {
        counters.maxTrialMs = Math.max(counters.maxTrialMs, trialMs);
        counters.trials += 1;
        return { result: step.value, trialMs };
      }
      yield { ...step.value, offset, lateral, forward, trials: counters.trials + 1, ...progress };
    }
    return { result: undefined, trialMs };
  } finally {
    steps.return(undefined);
  }
}
