/** Holds the pets of a room's first reveal back until the room has been drawn with its resident. */
import { abortError, unlessAborted } from "../../../lib/abort.ts";
import { type Stage, sameStage } from "../shown-stage.ts";
import {
  type Controller,
  checkOwner,
  isInFlight,
  isOpen,
  type RevealOwner,
  selectionKey,
  squadIn,
} from "./controller.ts";
import type { DeferredReveal } from "./pet-records.ts";

const OWNER_CHANGED = "Deferred pet reveal owner changed";

/** The open reveal, if it is one of this stage and selection. */
export const revealOf = ({ reveal }: Controller, stage: Stage, key: string) =>
  reveal?.key === key && sameStage(reveal.stage, stage) ? reveal : undefined;

export const liveReveal = (pets: Controller) =>
  pets.reveal && revealOf(pets, pets.options.getContext(), selectionKey(pets));

function isDrawn({ options, dataset }: Controller): boolean {
  const { presencePreparing, renderCovered } = options.getContext();
  return !presencePreparing && dataset.loadState === "ready" && renderCovered?.() !== true;
}

function createRevealOwner(pets: Controller): RevealOwner {
  const stage = { ...pets.options.getContext() };
  const life = new AbortController();
  let open = () => {};
  const opened = new Promise<void>((resolve) => {
    open = resolve;
  });
  const foreground = unlessAborted(opened, life.signal);
  foreground.catch(() => {}); // no pet may be waiting
  const owner: RevealOwner = {
    stage,
    key: selectionKey(pets),
    initialGeneration:
      pets.pending && pets.pending.root === stage.root ? pets.generation : undefined,
    initialSettled: !isInFlight(pets) && squadIn(pets, stage) !== undefined,
    foreground,
    current: () =>
      liveReveal(pets) === owner &&
      isOpen(pets, pets.options.getContext()) &&
      owner.currentHuman?.() !== false,
    refresh() {
      if (!owner.current()) owner.retire();
      else if (owner.currentHuman && isDrawn(pets)) open();
    },
    retire() {
      life.abort(abortError("Deferred pet reveal retired"));
      if (pets.reveal === owner) pets.reveal = undefined;
    },
  };
  return owner;
}

export function beginDeferredReveal(pets: Controller): RevealOwner {
  if (pets.reveal?.current()) return pets.reveal;
  pets.reveal?.retire();
  pets.reveal = createRevealOwner(pets);
  if (pets.detached) pets.detached.reveal = pets.reveal;
  return pets.reveal;
}

/** Warm-ups that began under the cover end while it is still there; all later ones wait for the draw. */
export async function promoteDeferredReveal(
  pets: Controller,
  given: DeferredReveal,
  currentHuman: () => boolean,
) {
  const owner = pets.reveal;
  const holds = () => given.current() && currentHuman();
  if (owner !== given || !holds()) throw abortError(OWNER_CHANGED);
  const covered = [...pets.coveredWarmups].filter(([, stage]) => sameStage(stage, owner.stage));
  await Promise.allSettled(covered.map(([warmup]) => warmup));
  if (!holds()) throw abortError(OWNER_CHANGED);
  owner.currentHuman = currentHuman;
  if (pets.detached?.reveal === owner) pets.detached.promote();
  owner.refresh();
}

/** Only a later `sync` ends this wait, so nothing before the room's first draw may await it. */
export async function waitForForeground(owner: RevealOwner, signal: AbortSignal): Promise<void> {
  const check = () => checkOwner({ signal, current: owner.current }, OWNER_CHANGED);
  check();
  owner.refresh();
  await unlessAborted(owner.foreground, signal);
  check();
}
