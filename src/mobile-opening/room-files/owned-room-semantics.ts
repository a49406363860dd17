import { abortError, unlessAborted } from "../../lib/abort.ts";

/** What ties semantics to one loaded room. All members are compared by identity. */
export interface RoomSemanticsContext {
  root?: unknown;
  geometryRoot?: unknown;
  room?: unknown;
  metadata?: unknown;
  bindings?: unknown;
  result?: unknown;
  loadGeneration?: unknown;
  roomId?: unknown;
}

const OWNED = [
  "root",
  "geometryRoot",
  "room",
  "metadata",
  "bindings",
  "result",
  "loadGeneration",
  "roomId",
] as const;

export type SemanticsPhase = "preparing" | "prepared" | "failed" | "retired";
export type SemanticsOutcome<T> = { ok: true; value: T } | { ok: false; error: unknown };

export interface OwnedRoomSemanticsOptions<C, T> {
  signal?: AbortSignal | null;
  current?: () => boolean;
  /** The live context. */
  getContext?: () => C | null | undefined;
  read: (context: C, options: { signal: AbortSignal }) => Promise<T>;
  onStage?: (stage: { phase: SemanticsPhase }) => void;
}

export interface OwnedRoomSemantics<C, T> {
  /** The read's value, unless the room or `next` is no longer the one that it was read for. */
  take(next?: C): Promise<T>;
  dispose(): void;
  /** Never fails. */
  readonly settled: Promise<SemanticsOutcome<T>>;
}

const ownerErrors = new WeakSet<object>();

function ownerChanged(): DOMException {
  const error = abortError("Room semantics owner changed");
  ownerErrors.add(error);
  return error;
}

/** Whoever meets this error passes it on, instead of falling back to another floor. */
export function isOwnedRoomSemanticsError(error: unknown): boolean {
  return error instanceof Object && ownerErrors.has(error);
}

/** The documents can change in place; their text then tells. */
function descriptorSignature({ metadata, bindings, result }: RoomSemanticsContext): string {
  try {
    return JSON.stringify([metadata, bindings, result]);
  } catch {
    throw ownerChanged();
  }
}

/** Reads a loaded room's semantics once, early, for all start-up steps of its resident. */
export function createOwnedRoomSemantics<C extends RoomSemanticsContext, T>(
  context: C,
  {
    signal,
    current = () => true,
    getContext = () => context,
    read,
    onStage,
  }: OwnedRoomSemanticsOptions<C, T>,
): OwnedRoomSemantics<C, T> {
  const initial = { ...context };
  const signature = descriptorSignature(initial);
  const owner = new AbortController();

  const isSame = (other: C | null | undefined) =>
    other != null && OWNED.every((member) => Object.is(other[member], initial[member]));

  function live(): C | null | undefined {
    try {
      return getContext();
    } catch {
      return null;
    }
  }

  function check(next: C = initial): void {
    if (owner.signal.aborted) throw owner.signal.reason;
    const same = current() && isSame(next) && isSame(live());
    if (!same || descriptorSignature(initial) !== signature) throw ownerChanged();
  }

  function tell(phase: SemanticsPhase): void {
    try {
      onStage?.({ phase });
    } catch {
      // Progress is for diagnostics only.
    }
  }

  async function work(): Promise<SemanticsOutcome<T>> {
    try {
      check();
      const value = await read(initial, { signal: owner.signal });
      check();
      tell("prepared");
      return { ok: true, value };
    } catch (error) {
      tell(owner.signal.aborted ? "retired" : "failed");
      return { ok: false, error };
    }
  }

  const cancel = () => owner.abort(signal?.reason ?? ownerChanged());
  if (signal?.aborted) cancel();
  else signal?.addEventListener("abort", cancel, { once: true });
  tell("preparing");
  const settled = Promise.resolve().then(work);

  return {
    settled,
    async take(next) {
      check(next);
      const outcome = await unlessAborted(settled, owner.signal);
      check(next);
      if (!outcome.ok) throw outcome.error;
      return outcome.value;
    },
    dispose() {
      signal?.removeEventListener("abort", cancel);
      owner.abort(ownerChanged());
    },
  };
}
