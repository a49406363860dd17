import { sendPageEvent } from "../../lib/page-events.ts";

/** What the account shell needs to show the roaming view. */
export type RoamAction = Record<string, unknown> & { action: "roam"; roomId: string };

export function createOpeningRoamDispatch(toast: (text: string) => void, target?: EventTarget) {
  return (action: RoamAction) => {
    toast("正在进入漫游…");
    sendPageEvent("marquil:opening-action", action, { target });
  };
}

export interface RoamHandoffOptions<Snapshot extends { roomId: string }> {
  snapshot(): Snapshot;
  /** Stops the room. */
  suspend(): void;
  /** Frees the room's GPU resources. */
  clear(): void;
  dispatch(action: RoamAction): void;
  /** True when the room is back exactly as saved; `isCurrent` turns false when this was superseded. */
  restore(saved: Snapshot, isCurrent: () => boolean): Promise<boolean>;
}

/**
 * Gives the screen to the roaming view and brings the room back afterwards. The snapshot of the first
 * entry is kept until the room is restored, so that a failed return can be tried again.
 */
export function createRoamHandoff<Snapshot extends { roomId: string }>(
  options: RoamHandoffOptions<Snapshot>,
) {
  let phase: "idle" | "roaming" | "restoring" | "pending" = "idle";
  let saved: Snapshot | undefined;
  let restoration: Promise<boolean> | undefined;
  /** Raised by every entry and discard; a restoration of an older generation changes nothing. */
  let generation = 0;

  function enter(action: RoamAction): true {
    generation++;
    restoration = undefined;
    phase = "roaming";
    options.suspend();
    options.clear();
    options.dispatch(action);
    return true;
  }

  async function restore(snapshot: Snapshot, ticket: number): Promise<boolean> {
    const isCurrent = () => generation === ticket;
    await Promise.resolve();
    const back =
      isCurrent() && (await options.restore(snapshot, isCurrent).catch(() => false)) === true;
    if (!isCurrent()) return false;
    if (back) saved = undefined;
    phase = back ? "idle" : "pending";
    restoration = undefined;
    return back;
  }

  const canReopen = (matches: (snapshot: Snapshot) => boolean) =>
    (phase === "restoring" || phase === "pending") && saved !== undefined && matches(saved);

  return {
    /** The roaming view has the screen. */
    get active() {
      return phase === "roaming";
    },
    get restoring() {
      return restoration !== undefined;
    },
    /** A return failed; its snapshot waits for another attempt. */
    get pending() {
      return phase === "pending";
    },
    canReopen,
    /** Enters the saved room again without restoring it first. */
    reopen: (action: RoamAction, matches: (snapshot: Snapshot) => boolean) =>
      canReopen(matches) && action.roomId === saved?.roomId && enter(action),
    open(action: RoamAction): boolean {
      if (saved || restoration) return false;
      saved = options.snapshot();
      return enter(action);
    },
    resume(): Promise<boolean> {
      if (restoration) return restoration;
      if (!saved) return Promise.resolve(true);
      phase = "restoring";
      restoration = restore(saved, generation);
      return restoration;
    },
    discard() {
      generation++;
      saved = undefined;
      restoration = undefined;
      phase = "idle";
    },
  };
}
