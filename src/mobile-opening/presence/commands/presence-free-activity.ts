import type { Director } from "../engines/engine-parts.ts";

type FreeDirector = Pick<Director, "freeActivity" | "startFreeActivity"> &
  Partial<Pick<Director, "stopFreeActivity" | "cancelMicroActions">>;

export interface FreeActivityOptions {
  getCharacter(): object | null | undefined;
  getDirector(): FreeDirector | null | undefined;
  /** Whether something other than the director holds the resident; `release` asks that to let go. */
  busy?(): boolean;
  release?(): void;
  /** Ends whatever else the resident was asked to do. */
  prepare?(): void;
  changed?(): void;
}

export interface PresenceFreeActivity {
  /** Whether it started, or will as soon as the resident is free. */
  start(owner?: object | null): boolean;
  /** Whether it started in this very call; for the beginning of each frame. */
  update(): boolean;
  cancel(): void;
  readonly pending: boolean;
}

/** Remembers the visitor's wish for free activity until the director can take it. */
export function createPresenceFreeActivity(options: FreeActivityOptions): PresenceFreeActivity {
  const { getCharacter, getDirector, busy, release, prepare, changed } = options;
  let waiting: object | null = null;

  function update(): boolean {
    if (!waiting) return false;
    const director = waiting === getCharacter() ? getDirector() : null;
    if (director && busy?.()) return false;
    waiting = null;
    return director?.startFreeActivity() === true;
  }

  return {
    start(owner = getCharacter()) {
      const director = getDirector();
      if (!owner || owner !== getCharacter() || !director) return false;
      if (waiting === owner || director.freeActivity) return true;
      waiting = owner;
      director.cancelMicroActions?.("free-activity");
      prepare?.();
      if (busy?.()) release?.();
      const isAccepted = busy?.() || update();
      changed?.();
      return isAccepted;
    },
    update,
    cancel() {
      waiting = null;
      getDirector()?.stopFreeActivity?.();
    },
    get pending() {
      return waiting !== null;
    },
  };
}
