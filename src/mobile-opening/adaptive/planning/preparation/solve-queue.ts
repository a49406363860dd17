/** Furniture solves, in slices and strictly one after another: there is one planning actor. */
import type { Vector3 } from "three";
import { isAbortError } from "../../../../lib/abort.ts";
import { blocked, detailOf } from "../../../body/pose/verdict.ts";
import {
  createPlanningActor,
  type PlanningSandbox,
} from "../../planning-copy/presence-planning-actor.ts";
import type { ActionRequest, PreparedPlan } from "../action-types.ts";
import { prepareEnvironmentAction, type SliceOptions } from "../prepare-environment-action.ts";
import { type FactCache, isLive, type PreparationEntry } from "./fact-cache.ts";
import type { FactPins } from "./fact-pins.ts";
import type { Fact, PreparationLease, PreparationSetting } from "./preparation-options.ts";

export const CANCELLED = "seat-preparation-cancelled";
export const FAILED = "seat-preparation-failed";
export const NOT_PREPARED = "seat-contact-not-prepared";
export const OWNER_CHANGED = "seat-preparation-owner-changed";
export const NO_ADMISSION = "missing-prepared-action-admission";

const RETRYABLE = new Set([
  "no-safe-entry",
  "no-reachable-plant-triangle",
  "no-current-legacy-bed-contact",
  "planning-actor-busy",
]);

function withRetryable(fact: Fact): Fact {
  if (fact.status === "ready" || fact.retryable !== undefined) return fact;
  return { ...fact, retryable: fact.reason.startsWith("bounded-") || RETRYABLE.has(fact.reason) };
}

const holds = (lease?: PreparationLease) => !lease?.signal?.aborted && lease?.current?.() !== false;
const isCurrent = (entry: PreparationEntry) => isLive(entry) && holds(entry.lease);

function bindLease(entry: PreparationEntry, { signal, current }: PreparationLease) {
  const abort = () => entry.controller.abort();
  if (signal?.aborted) abort();
  else signal?.addEventListener("abort", abort, { once: true });
  const release = () => {
    signal?.removeEventListener("abort", abort);
    entry.lease = undefined;
  };
  entry.lease = { signal, current, release };
}

export function createSolveQueue(setting: PreparationSetting, pins: FactPins, cache: FactCache) {
  const { context, character, room, yieldControl, budgetMs, now } = setting;
  let tail: Promise<unknown> = Promise.resolve();
  let fallback: PlanningSandbox | undefined;

  function plan(entry: PreparationEntry, request: ActionRequest) {
    const options: SliceOptions = {
      signal: entry.controller.signal,
      current: () => isCurrent(entry),
      yieldControl,
      budgetMs,
      now,
      onProgress(progress) {
        if (isCurrent(entry)) setting.onPreparationProgress(progress);
      },
    };
    if (context.prepareEnvironmentRequest) {
      return context.prepareEnvironmentRequest(request, entry.origin, options);
    }
    fallback ??= createPlanningActor(character);
    fallback.reset();
    fallback.captureHints(entry.source);
    return prepareEnvironmentAction(fallback.actor, room, request, entry.origin, options);
  }

  async function solve(entry: PreparationEntry): Promise<Fact> {
    const request = { ...entry.request, anchor: entry.source };
    const admit = (solved: Awaited<ReturnType<typeof plan>>) =>
      context.resolvePreparedRequest?.(request, entry.origin, solved as PreparedPlan) ??
      blocked(NO_ADMISSION);
    try {
      if (!isCurrent(entry)) return blocked(CANCELLED);
      // The placeholder comes back only if all the cheap gates let it pass.
      const gates = admit(blocked(NOT_PREPARED));
      if (gates.status === "ready" || gates.reason !== NOT_PREPARED) return gates;
      // Whoever is on furniture keeps the planning actor, and the next one isn't there yet.
      await context.preparePlanningActor?.(() => yieldControl(entry.controller.signal));
      const solved = await plan(entry, request);
      return isCurrent(entry) ? admit(solved) : blocked(CANCELLED);
    } catch (error) {
      if (isAbortError(error) || !isCurrent(entry)) return blocked(CANCELLED);
      return blocked(FAILED, { detail: detailOf(error) });
    }
  }

  async function complete(entry: PreparationEntry): Promise<Fact> {
    const fact = withRetryable(await solve(entry));
    entry.result = fact;
    cache.revision++;
    const isOwned = isCurrent(entry) && cache.has(entry);
    const isVerdict = fact.status === "ready" || ![CANCELLED, FAILED].includes(fact.reason);
    if (!isOwned || !isVerdict) cache.forget(entry);
    // A finished fact is the cache's; the lease ends as soon as the director acts on it.
    entry.lease?.release();
    if (isOwned) cache.own(entry, fact);
    return fact;
  }

  async function share(entry: PreparationEntry, lease: PreparationLease): Promise<Fact> {
    // What the visitor waits for is no longer the schedule's to cancel.
    if (!lease.signal && !lease.current) entry.lease?.release();
    const fact = await (entry.promise ?? entry.result);
    return fact && holds(lease) ? fact : blocked(CANCELLED);
  }

  /** A refusal is always tried anew; an admission or a pending solve is shared. */
  async function prepare(request: ActionRequest, from: Vector3, lease: PreparationLease) {
    if (!context.resolvePreparedRequest) return blocked(NO_ADMISSION);
    const known = cache.find(request, from);
    if (known && known.result?.status !== "blocked") return share(known, lease);
    if (known) {
      cache.forget(known);
      cache.revision++;
    }
    const pin = pins.pin(request, from);
    if (!pin?.current()) return blocked(OWNER_CHANGED);
    const entry: PreparationEntry = { ...pin, request, controller: new AbortController() };
    bindLease(entry, lease);
    cache.add(entry);
    const run = () => complete(entry);
    tail = entry.promise = tail.then(run, run);
    return entry.promise;
  }

  return { prepare, dispose: () => fallback?.dispose() };
}
