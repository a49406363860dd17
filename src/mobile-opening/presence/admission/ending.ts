/** How a start-up ends. Its failures are told in the status attributes, and never passed on. */
import { isAbortError } from "../../../lib/abort.ts";
import { yieldPresenceFrame } from "../../../lib/game/presence-frame.ts";
import { isOwnedRoomSemanticsError } from "../../room-files/owned-room-semantics.ts";
import { type Host, isDisposed } from "../host/host.ts";
import { detachCharacter } from "../host/interrupts.ts";
import { messageOf, pageShown, sameStage } from "../shown-stage.ts";
import { preparedHumanForReveal, type StartupRun } from "./startup-run.ts";

const MAX_RETRIES = 2;

export function reportUnavailable({ status }: Host, failure: { error: string; detail: string }) {
  status.set("presence", "unavailable");
  status.set("presenceError", failure.error);
  status.set("presenceErrorDetail", failure.detail);
}

/** The same room is open to it, on a working GPU context that is not the one it began with. */
function hasNewGpu({ host, context, gl, currentSourceOwner }: StartupRun): boolean {
  const live = context.renderer.getContext();
  return (
    currentSourceOwner() &&
    !host.options.getContext().blocked &&
    live !== gl &&
    !live.isContextLost()
  );
}

export async function handleFailure(run: StartupRun, error: unknown): Promise<void> {
  const { host, token, stage, signal } = run;
  const detail = messageOf(error);
  host.traceStartup("catch", {
    token,
    currentOwner: run.currentOwner(),
    signalAborted: signal.aborted,
    error: (error as Partial<Error> | undefined)?.name,
    message: detail,
    stage,
    initialLoadGeneration: run.context.loadGeneration,
  });
  const replaced = isAbortError(error) && hasNewGpu(run);
  const stillWanted = () => !signal.aborted && (replaced ? hasNewGpu(run) : run.currentOwner());
  const { retries } = host.startup;
  if (!retries || !stillWanted()) return;
  // A cancellation that nobody asked for: the geometry changed, or a panel has come and gone.
  const retryable = isAbortError(error) && !isOwnedRoomSemanticsError(error);
  if (retryable && retries.count < MAX_RETRIES) {
    const attempt = ++retries.count;
    host.traceStartup(replaced ? "context-retry" : "geometry-retry", { token, attempt, stage });
    await yieldPresenceFrame(signal);
    run.retry = stillWanted();
    if (run.retry) detachCharacter(host);
    return;
  }
  const failure = { error: replaced ? "context" : stage, detail };
  detachCharacter(host);
  host.startup.settled = { root: run.context.root, key: run.key };
  reportUnavailable(host, failure);
  if (retryable) retries.exhausted = failure;
  console.warn("Room presence unavailable:", detail);
}

/** The same load of the room is still wanted, but with another scene, camera or renderer. */
function hasNewSource({ host, context, signal, key }: StartupRun): boolean {
  const live = host.options.getContext();
  const open = pageShown() && !live.blocked && !live.presenceBlocked;
  const sameLoad = live.root === context.root && live.loadGeneration === context.loadGeneration;
  const wanted = !signal.aborted && host.choice.selectedKey() === key;
  return open && sameLoad && wanted && !sameStage(live, context);
}

function settle(run: StartupRun) {
  const { host, context, signal, key, finished } = run;
  const live = host.options.getContext();
  host.startup.pending = undefined;
  // What cancelled it is over already. The `sync` that told so has joined it, and no other will come.
  if (!finished && (run.currentOwner() || hasNewGpu(run))) run.retry = true;
  if (finished && !signal.aborted && sameStage(live, context) && !live.presenceBlocked)
    host.startup.settled = { root: context.root, key };
}

export async function cleanUp(run: StartupRun, syncAgain: () => void): Promise<void> {
  const { host, token } = run;
  const { startup } = host;
  if (!run.finished && token === startup.generation && host.resident) {
    run.retry ||= hasNewSource(run);
    detachCharacter(host);
  }
  for (const release of run.releases) release();
  // The legacy room goes on asking its floor under this signal, for as long as the resident lives.
  if (host.engine.algorithm !== "legacy" || !run.finished || !run.currentNavigationOwner()) {
    run.navigationOwner.abort();
    run.navigationOwner.release();
  }
  if (run.navigation) await run.navigation.room;
  run.candidate?.motion?.dispose?.();
  run.candidate?.figure.dispose();
  if (token === startup.generation) settle(run);
  if (!isDisposed(host)) {
    if (!run.petsOverlap || preparedHumanForReveal(host, run.context))
      host.pets.sync({ retryFailed: false }).catch(() => {});
    if (run.retry) syncAgain();
  }
  run.ready.open();
  host.traceStartup("finish", {
    token,
    navigationRetry: run.retry,
    startupFinished: run.finished,
    signalAborted: run.signal.aborted,
  });
  if (startup.running === run) startup.running = undefined;
  run.done.open();
}
