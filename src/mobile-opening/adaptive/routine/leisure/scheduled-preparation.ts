/** Furniture that nobody commanded is planned between frames, while an idle holds the resident. */
import { isAbortError } from "../../../../lib/abort.ts";
import { blocked } from "../../../body/pose/verdict.ts";
import { sourceOf, surfacesFor } from "../../planning/action-vocabulary.ts";
import { type Director, staleReason } from "../director-state.ts";
import type { RoutineRequest } from "../director-types.ts";
import type { Admission } from "../ports.ts";
import { retirement } from "../retirement.ts";
import { beginIdle, sessionRequest } from "../sessions/requests.ts";
import { ownerReceipt, pinStandstill } from "./stroll.ts";

const MAX_ATTEMPTS = 3;

/** All that a plan for this furniture is solved against, each with its revision. */
function factsOf({ room }: Director, { id, anchor }: RoutineRequest): unknown[] {
  const source = sourceOf(anchor!);
  const facts = [room.actionGeometry, source.poseGeometry, ...surfacesFor(id, source)];
  return facts.flatMap((fact) => [fact, fact?.getRevision()]);
}

async function prepare(director: Director, next: RoutineRequest, attempt: number): Promise<void> {
  const { context, ambient, scheduled } = director;
  const idle = director.current!._session;
  const origin = director.root.position.clone();
  const pending = { request: next, controller: new AbortController() };
  const [standsStill, receipt] = [pinStandstill(director), ownerReceipt(director)];
  const facts = factsOf(director, next);
  const current = () =>
    director.scheduledPreparation === pending &&
    director.desired === next &&
    director.scheduled === scheduled &&
    director.ambient === ambient &&
    (!idle.terminal || (idle.outcome?.kind === "completed" && idle.phase === "grounded")) &&
    standsStill();
  const wanted = () =>
    current() &&
    [null, "geometry-revision-changed"].includes(staleReason(director, receipt, "prepare"));
  director.scheduledPreparation = pending;

  let admission: Admission | null | undefined;
  // Not within the tick that asked.
  await Promise.resolve();
  try {
    const lease = { signal: pending.controller.signal, current };
    if (wanted()) admission = await context?.prepareScheduledRequest?.(next, origin, lease);
  } catch (error) {
    admission = blocked(`scheduled-preparation-${isAbortError(error) ? "cancelled" : "failed"}`);
  }
  const stillWanted = wanted();
  if (director.scheduledPreparation === pending) director.scheduledPreparation = null;
  if (!stillWanted) return;

  const cancelled =
    admission?.status === "blocked" && admission.reason === "seat-preparation-cancelled";
  const changed = factsOf(director, next).some((fact, at) => fact !== facts[at]);
  if (cancelled && changed && attempt < MAX_ATTEMPTS) return prepare(director, next, attempt + 1);
  const prepared = admission ?? blocked("missing-scheduled-admission");
  director.desired = sessionRequest(director, next, { prepared, origin });
  director.begin();
}

export function prepareScheduled(director: Director, next: RoutineRequest): void {
  beginIdle(director);
  if (retirement(director)) return;
  director.desired = next;
  void prepare(director, next, 1);
}
