/** How a request gets its session, waits its turn and takes over. */
import { type BeginOptions, type Director, intentOf, sessionOf } from "../director-state.ts";
import type { RoutineRequest, SessionOutcome } from "../director-types.ts";
import { retirement } from "../retirement.ts";
import type { SessionOptions } from "./action-sessions.ts";
import { clearQueue, enqueueAsDue } from "./request-queue.ts";
import type { ActionSession, BoundRequest, SessionRequest } from "./session-records.ts";
import { discardSessionSample } from "./teardown.ts";

export const automaticIdle = (label = "放松一下"): RoutineRequest => ({
  id: "idle",
  label,
  automatic: true,
  inPlace: true,
});

export function sessionRequest(
  director: Director,
  next: SessionRequest,
  options: Omit<SessionOptions, "phase"> & { record?: ActionSession | null } = {},
): BoundRequest {
  const { manual = false, prepared, origin } = options;
  const record = options.record ?? director.sessions.create(intentOf(next), { manual });
  if (prepared) record.prepared = prepared;
  if (origin) record.origin = origin.clone();
  if (manual) director.actionRequest = record.token;
  return {
    ...next,
    manual: manual || Boolean(next.manual),
    requestToken: manual ? record.token : (next.requestToken ?? null),
    sessionId: record.sessionId,
    _session: record,
  };
}

/** Ends the session of a request that will never begin. */
export function dropRequest(
  director: Director,
  request: SessionRequest | null | undefined,
  kind: SessionOutcome["kind"],
  reason: string,
): void {
  const record = request?._session;
  if (record !== sessionOf(director)) director.sessions.finish(record, kind, reason);
}

export function dropQueued(director: Director, kind: SessionOutcome["kind"], reason: string): void {
  dropRequest(director, director.request, kind, reason);
  clearQueue(director);
}

export function setDesired(director: Director, next: SessionRequest): void {
  const { desired } = director;
  if (desired?._session !== next._session) {
    dropRequest(director, desired, "superseded", "newer-command");
  }
  director.desired = next;
}

export function beginIdle(director: Director, options?: BeginOptions): void {
  setDesired(director, automaticIdle());
  director.begin(options);
}

function stopsOf({ walkingStop, execution }: Director) {
  const { grounding, headingTurn, walkRecovery } = execution;
  return [walkingStop, grounding, headingTurn?.stop, walkRecovery?.stop];
}

/** What the resident begins once it has come to a stop; nothing that was refused or replaced since. */
export const nextAfterStop = (director: Director) =>
  stopsOf(director).find((stop) => stop?.next && !stop.next._session?.terminal)?.next;

/** Whether the visitor's command waits until the resident has got up, or has come to a stop. */
export function hasWaitingCommand(director: Director): boolean {
  const waiting = [director.desired, ...stopsOf(director).map((stop) => stop?.next)];
  return waiting.some(
    (next) => next?.manual && !next._session?.terminal && next._session !== sessionOf(director),
  );
}

/** Ends the successors that wait behind a stop, except for `next`. */
export function supersedeDeferredStop(
  director: Director,
  next: SessionRequest | null,
  reason = "supported-stop-replaced",
): void {
  for (const stop of stopsOf(director)) {
    const record = stop?.next?._session;
    if (!stop || !record || record === next?._session || record === sessionOf(director)) continue;
    director.sessions.finish(record, "superseded", reason);
    stop.next = null;
  }
}

/** For the very next tick. False if the director retired over it. */
export function queueRequest(director: Director, next: SessionRequest): boolean {
  const running = sessionOf(director);
  if (running && running !== next._session) {
    const cause = next.id === "idle" ? "command-cancelled" : "command-replaced";
    discardSessionSample(director, running, cause);
  }
  if (!retirement(director)) supersedeDeferredStop(director, next);
  if (!retirement(director)) dropRequest(director, director.request, "superseded", "newer-command");
  if (retirement(director)) return false;
  enqueueAsDue(director, next);
  return true;
}

/** Says how the current session will end, now that `next` is to replace it. */
export function markReplaced(director: Director, next: SessionRequest): void {
  const record = sessionOf(director);
  if (!record) return;
  const kind = next.id === "idle" ? "cancelled" : "superseded";
  record.pendingOutcome ??= { kind, reason: "manual-replacement" };
}

const isBound = (request: SessionRequest): request is BoundRequest => Boolean(request._session);

/** Changes the current request while it is under way. */
export function amendCurrent(director: Director, change: Partial<BoundRequest>): BoundRequest {
  director.current = { ...director.current!, ...change };
  return director.current;
}

/** Makes the desired request the current one. Null if the director retired over it. */
export function beginSession(director: Director): BoundRequest | null {
  const desired = director.desired ?? { id: "idle", inPlace: true };
  const next = isBound(desired) ? desired : sessionRequest(director, desired);
  director.desired = next;
  const prior = sessionOf(director);
  if (prior && prior !== next._session) {
    const { kind = "completed", reason = null } = prior.pendingOutcome ?? {};
    director.sessions.finish(prior, kind, reason);
  }
  if (retirement(director)) return null;
  director.sessions.activate(next._session);
  director.execution = next._session.execution;
  director.current = next;
  return next;
}
