import { newToken, type Token } from "./verdict.ts";

/** How a refused trial is taken back out of a solver. The bones are the caller's to put back. */
export interface StateChannel {
  captureState(): Token;
  /** Any number of times; false for a token that is foreign or was released. */
  restoreState(token: Token): boolean;
  releaseState(token: Token): boolean;
}

/** Both callbacks copy whatever the solver changes in place, so that a snapshot serves again. */
export function createPresenceStateChannel<Snapshot>(
  capture: () => Snapshot,
  restore: (snapshot: Snapshot) => void,
): StateChannel {
  const snapshots = new WeakMap<Token, Snapshot>();
  return {
    captureState() {
      const token = newToken();
      snapshots.set(token, capture());
      return token;
    },
    restoreState(token) {
      if (!snapshots.has(token)) return false;
      restore(snapshots.get(token)!);
      return true;
    },
    releaseState: (token) => snapshots.delete(token),
  };
}

/** Puts the solver's state back afterwards, also when `run` throws. */
export function withPreservedState<Result>(channel: StateChannel, run: () => Result): Result {
  const token = channel.captureState();
  try {
    return run();
  } finally {
    channel.restoreState(token);
    channel.releaseState(token);
  }
}
