/** Lets a seat's entry be fitted anew to the feet as they have really landed. */
import { blocked, detailOf } from "../../../body/pose/verdict.ts";
import type { ArrivalEntry } from "../../planning/execution/execution-types.ts";
import { type Director, sessionOf } from "../director-state.ts";
import { waitingFrame } from "../frame/frame-states.ts";
import type { Finding, RoutineActionContext } from "../ports.ts";
import { amendCurrent } from "../sessions/requests.ts";
import { inSession, type SessionExecution } from "../sessions/session-records.ts";
import { enter } from "./contact.ts";

const REMAINDER = "marquil-original-seat-proposal-remainder/v1";

type Job = NonNullable<SessionExecution["entryPreparation"]>;

export const arrivalWait = (director: Director) =>
  waitingFrame(director, "actual-arrival-entry-planning", "enter");

function adopt(director: Director, context: RoutineActionContext, job: Job, entry: ArrivalEntry) {
  const { sessionId } = inSession(job.record);
  if (entry.status === "ready") {
    const chosen = context.commitExecutionArrivalSelection(job.token, entry.selection, {
      sessionId,
    });
    if (chosen.status === "ready") amendCurrent(director, { anchor: chosen.anchor });
  }
  const tried = entry.status === "blocked" ? null : entry;
  const prediction: (Finding & { frames?: number }) | undefined = tried?.prediction;
  director.execution.arrivalPrediction = {
    status: entry.status,
    reason: entry.status === "ready" ? null : entry.reason,
    replacement: entry.status === "ready" && entry.replacement,
    bodyTrials: tried?.bodyTrials ?? null,
    bodyTrialBudget: tried?.bodyTrialBudget ?? null,
    initialReason: prediction?.reason ?? null,
    predictionFrames: prediction?.frames ?? null,
  };
}

/** A failed prediction never stops the action: the admitted entry has its own checks. */
async function run(
  director: Director,
  context: RoutineActionContext,
  job: Job,
  clock: { dt: number; time: number },
): Promise<void> {
  const { record, token, controller } = job;
  const { execution, samplerId: sessionId } = record;
  const { signal } = controller;
  const live = () =>
    execution.entryPreparation === job &&
    !signal.aborted &&
    sessionOf(director) === record &&
    !record.terminal;
  try {
    const entry = await context.prepareExecutionArrivalEntry(token, {
      sessionId,
      signal,
      ...clock,
    });
    if (!live()) return;
    adopt(director, context, job, entry);
  } catch (error) {
    if (!live()) return;
    const failure = { ...blocked("actual-arrival-prediction-failed"), detail: detailOf(error) };
    execution.sampleDiagnostics = { ...execution.sampleDiagnostics, arrivalPrediction: failure };
  }
  execution.entryPreparation = null;
  context.releaseExecutionArrivalState(token, { sessionId });
  enter(director);
}

/** True if the preparation has started; it enters when it is done. */
export function prepareArrivalEntry(director: Director, dt: number, time: number): boolean {
  const { context, execution } = director;
  const { id, _session: record } = director.current!;
  if (!context || (id !== "relax" && id !== "read")) return false;
  const plan = record.prepared?.status === "ready" ? record.prepared : null;
  const remainder = plan?.arrivalContinuation;
  const handoff = {
    receiptWrapped: plan !== null && "plan" in plan,
    hasRemainder: remainder?.schema === REMAINDER,
    method: plan?.method ?? null,
    curvedDomain: remainder?.kind === "curved-proposals",
    bodyTrials: remainder?.bodyTrials ?? null,
    bodyTrialBudget: remainder?.bodyTrialBudget ?? null,
  };
  execution.arrivalHandoff = handoff;
  if (!handoff.hasRemainder || !execution.lastAcceptedSample) return false;

  const { sessionId } = inSession(record);
  const state = context.captureExecutionArrivalState(execution.lastAcceptedSample, { sessionId });
  const captureReason = state.status === "ready" ? null : state.reason;
  execution.arrivalHandoff = { ...handoff, captureStatus: state.status, captureReason };
  if (state.status !== "ready") return false;
  const job = { record, controller: new AbortController(), token: state.token };
  execution.entryPreparation = job;
  void run(director, context, job, { dt, time });
  return true;
}
