/** The search for the pets' first place, run ahead while the resident is still being placed. */
import type { Vector3 } from "three";
import { abortError } from "../../../../lib/abort.ts";
import { createPresencePreparation } from "../../../room-model/presence-preparation.ts";
import { unnoticed } from "../../diagnostics/presence-tasks.ts";
import type { PresenceContext } from "../../presence-context.ts";
import { messageOf, pageShown } from "../../shown-stage.ts";
import type { FindPosition } from "./published-pet-spawn.ts";
import { isPlaceable, type PlaceableContext, takeRoomSnapshot } from "./room-snapshot.ts";

/** Milliseconds of the page's clock. */
export interface PetPlacementState {
  phase: "preparing" | "prepared" | "consumed" | "released" | "retired";
  startedAt: number;
  finishedAt?: number | null;
  consumedAt?: number;
  /** Why nothing was handed out. */
  missReason?: string;
}

export interface PetPlacementOptions {
  getContext(): PresenceContext;
  /** Names the pets that are asked for. */
  getKey(): string;
  findPosition: FindPosition;
  isHidden?(): boolean;
  onState?(state: PetPlacementState): void;
}

interface Caller {
  signal?: AbortSignal;
  current?(): boolean;
}

interface Starter extends Caller {
  /** Answers whether the search is worth making. */
  before?(): Promise<boolean>;
}

export type PlacementOutcome = { ok: true; value: Vector3 | null } | { ok: false; error?: unknown };

interface Slot {
  readonly life: AbortController;
  readonly times: Omit<PetPlacementState, "phase">;
  owns(): boolean;
  /** Throws when the room is no longer as it was. */
  checkRoom(): void;
  readonly operation: Promise<PlacementOutcome>;
}

interface Preparation extends Required<PetPlacementOptions> {
  slot?: Slot;
  /** Those of retired slots too. */
  readonly running: Set<Promise<unknown>>;
  disposed: boolean;
}

function retire(state: Preparation, slot = state.slot, reason: "retired" | "released" = "retired") {
  const wasHeld = slot && state.slot === slot;
  if (wasHeld) state.slot = undefined;
  slot?.life.abort();
  if (wasHeld)
    state.onState({
      phase: slot.times.consumedAt === undefined ? reason : "consumed",
      ...slot.times,
    });
}

function retireOnAbort(state: Preparation, slot: Slot, signal?: AbortSignal): void {
  signal?.addEventListener("abort", () => retire(state, slot), { signal: slot.life.signal });
}

function reconcile(state: Preparation): void {
  if (state.slot && !unnoticed(state.slot.owns)) retire(state);
}

async function search(
  state: Preparation,
  slot: Slot,
  context: PlaceableContext,
  { before }: Starter,
): Promise<PlacementOutcome> {
  const {
    life: { signal },
    owns: current,
    times,
  } = slot;
  function check(): void {
    signal.throwIfAborted();
    if (!current()) throw abortError("Pet placement owner changed");
    slot.checkRoom();
  }
  try {
    check();
    if ((await before?.()) === false) return { ok: false };
    check();
    const options = { signal, current, asyncPreparation: true, avoidPoints: [] };
    const point = await state.findPosition(context.root, context.bounds, context.camera, options);
    check();
    times.finishedAt = performance.now();
    state.onState({ phase: "prepared", ...times });
    return { ok: true, value: point?.clone() ?? null };
  } catch (error) {
    return { ok: false, error };
  }
}

function openSlot(state: Preparation, context: PlaceableContext, starter: Starter): Slot {
  const life = new AbortController();
  const snapshot = takeRoomSnapshot(context, state.getKey());
  function owns(): boolean {
    const live = state.getContext();
    const isOpen =
      !life.signal.aborted && !state.isHidden() && !live.blocked && !live.presenceBlocked;
    return isOpen && starter.current?.() !== false && snapshot.matches(live, state.getKey());
  }
  const pins = createPresencePreparation({
    root: context.root,
    signal: life.signal,
    current: owns,
  });
  const slot: Slot = {
    life,
    times: { startedAt: performance.now(), finishedAt: null },
    owns,
    checkRoom() {
      pins.check();
      if (!snapshot.isIntact()) throw abortError("Pet placement snapshot changed");
    },
    operation: Promise.resolve().then(() => search(state, slot, context, starter)),
  };
  return slot;
}

function start(state: Preparation, starter: Starter): Promise<PlacementOutcome> | null {
  if (state.disposed || starter.signal?.aborted || state.isHidden()) return null;
  const context = { ...state.getContext() };
  if (!isPlaceable(context) || context.blocked || context.presenceBlocked) return null;
  reconcile(state);
  if (state.slot) return state.slot.operation;
  const slot = openSlot(state, context, starter);
  const { operation, times } = slot;
  state.slot = slot;
  retireOnAbort(state, slot, starter.signal);
  state.running.add(operation);
  void operation.then(() => state.running.delete(operation));
  state.onState({ phase: "preparing", startedAt: times.startedAt });
  return operation;
}

async function takeFrom(state: Preparation, slot: Slot, { signal, current }: Caller) {
  function check(): void {
    signal?.throwIfAborted();
    if (current?.() === false || !slot.owns()) throw abortError("Pet placement no longer matches");
    slot.checkRoom();
  }
  retireOnAbort(state, slot, signal);
  try {
    check();
    const outcome = await slot.operation;
    check();
    if (!outcome.ok) throw outcome.error ?? new Error("selection-unavailable");
    slot.times.consumedAt = performance.now();
    return { point: outcome.value?.clone() ?? null };
  } catch (error) {
    slot.times.missReason = messageOf(error);
    if (signal?.aborted) throw error;
    return null;
  } finally {
    retire(state, slot, "released");
    await slot.operation;
  }
}

export type PetPlacementPreparation = ReturnType<typeof createPetPlacementPreparation>;

export function createPetPlacementPreparation(options: PetPlacementOptions) {
  const defaults = { isHidden: () => !pageShown(), onState() {} };
  const state: Preparation = { ...defaults, ...options, running: new Set(), disposed: false };
  const drain = () => (state.running.size ? Promise.all(state.running) : null);
  return {
    /** Null when no search can start. One for an unchanged room is shared. It never rejects. */
    start: (starter: Starter = {}) => start(state, starter),
    /** What was found, once, if the room is still exactly the same. No search runs afterwards. */
    async take(caller: Caller = {}): Promise<{ point: Vector3 | null } | null> {
      if (state.slot) return takeFrom(state, state.slot, caller);
      await drain();
      caller.signal?.throwIfAborted();
      return null;
    },
    reconcile: () => reconcile(state),
    cancel: () => retire(state),
    drain,
    dispose(): void {
      state.disposed = true;
      retire(state);
    },
  };
}
