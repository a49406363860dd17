/** Every trigger ends here: join the start-up that is running, begin one, or find that none is due. */
import { type Host, isDisposed } from "../host/host.ts";
import { detachCharacter } from "../host/interrupts.ts";
import type { PresenceContext } from "../presence-context.ts";
import { pageShown } from "../shown-stage.ts";
import { commit, completeNavigation, confirmSemantics } from "./attachment.ts";
import { buildCandidate } from "./candidate.ts";
import { cleanUp, handleFailure, reportUnavailable } from "./ending.ts";
import { nominate } from "./nomination.ts";
import {
  beginRun,
  type Identity,
  isOnStage,
  liveRoom,
  noClearFloor,
  type StartupRun,
  sameIdentity,
} from "./startup-run.ts";

/** The room is shown, or is being prepared under its cover. */
function admits(host: Host, context: PresenceContext): boolean {
  const shown = host.options.viewport.dataset.loadState === "ready" || context.presencePreparing;
  const open = !context.blocked && !context.presenceBlocked;
  return !isDisposed(host) && pageShown() && open && shown;
}

function identityOf(context: PresenceContext, key: string): Identity {
  const { root, scene, renderer, camera, loadGeneration } = context;
  return { root, scene, renderer, camera, loadGeneration, key };
}

export function sync(host: Host, { awaitHumanReady = false } = {}): Promise<void> {
  const { startup } = host;
  const context = host.options.getContext();
  const key = host.choice.selectedKey();
  host.prefetch.cancelUnless(key);
  const identity = identityOf(context, key);
  const admitted = key !== "" && context.root !== undefined && admits(host, context);
  const running = sameIdentity(startup.joinable, identity) ? startup.joinable : undefined;
  host.traceStartup("sync", { admitted, sameOwner: running !== undefined, choice: key });
  if (!admitted) return syncCurrent(host);
  const current = running?.generation === startup.generation;
  if (running && (running.starting || (current && startup.pending === context.root)))
    return awaitHumanReady ? running.ready : running.operation;
  if (startup.pending && !current) detachCharacter(host);
  const begun = beginJoinable(host, identity);
  return awaitHumanReady ? begun.ready : begun.operation;
}

/** The record stands before the start-up's first step, which may call `sync` again. */
function beginJoinable(host: Host, identity: Identity) {
  const { startup } = host;
  let follow!: (started: Promise<void>) => void;
  const operation = new Promise<void>((resolve) => {
    follow = resolve;
  });
  const { generation } = startup;
  const record = { ...identity, operation, ready: operation, starting: true, generation };
  startup.joinable = record;
  follow(syncCurrent(host));
  record.ready = startup.running?.ready.opened ?? operation;
  record.starting = false;
  record.generation = startup.generation;
  const forget = () => {
    if (startup.joinable === record) startup.joinable = undefined;
  };
  operation.then(forget, forget);
  return record;
}

/** For those who don't wait: a start-up tells its failures in the status attributes. */
export const syncSoon = (host: Host) => void sync(host).catch(() => {});

async function syncCurrent(host: Host): Promise<void> {
  const { choice, startup, pets, traceStartup } = host;
  if (choice.isOutdated()) {
    choice.adoptSelected();
    detachCharacter(host);
  }
  choice.reportSelection();
  const context = liveRoom(host);
  // They hold the room that they belong to, and the next one may have nobody to count for.
  if (startup.retries?.root !== context.root) startup.retries = undefined;
  if (context.presenceBlocked) return traceStartup("skip-admission");
  const syncPets = () => {
    const retryFailed = !context.presencePreparing && !pets.isRevealDeferred();
    pets.sync({ retryFailed }).catch(() => {});
  };
  if (host.resident && host.resident.stage.root === context.root) {
    traceStartup("skip-attached");
    syncPets();
    return host.loop.start();
  }
  const { shown } = choice;
  if (!shown || !admits(host, context) || !isOnStage(context) || context.root === startup.pending) {
    const { loadState, lightingReady } = host.options.viewport.dataset;
    const flags = { disposed: isDisposed(host), choice: Boolean(shown), hidden: !pageShown() };
    traceStartup("skip-guard", { ...flags, loadState, lightingReady });
    return syncPets();
  }
  const identity = identityOf(context, choice.selectedKey());
  if (!sameIdentity(startup.retries, identity)) startup.retries = { ...identity, count: 0 };
  if (startup.retries?.exhausted) {
    reportUnavailable(host, startup.retries.exhausted);
    return traceStartup("skip-exhausted-retry");
  }
  detachCharacter(host);
  return attempt(beginRun(host, context, shown));
}

async function attempt(run: StartupRun): Promise<void> {
  const { host } = run;
  host.traceStartup("start", { token: run.token });
  // With a start-up pending, all this does is retire the pets of the room before.
  host.pets.sync().catch(() => {});
  host.status.set("presence", "loading");
  try {
    await start(run);
  } catch (error) {
    await handleFailure(run, error);
  } finally {
    await cleanUp(run, () => syncSoon(host));
  }
}

async function start(run: StartupRun): Promise<void> {
  const { loaded, point } = await nominate(run);
  const candidate = point && (await buildCandidate(run, loaded, point));
  if (!candidate) return noClearFloor(run);
  await confirmSemantics(run);
  const refusal = await run.host.road.admitSpawn?.(run, candidate);
  run.check();
  if (refusal) return noClearFloor(run, refusal);
  await completeNavigation(run, commit(run, candidate, loaded));
}
