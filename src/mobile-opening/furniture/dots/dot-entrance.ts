import { type DotEntry, dotKey, setData } from "./dot-entry.ts";

const ENTRANCE_MS = 10_000;
const SETTLING_MS = 750;
const INTROS_A_WORLD = 5;

interface Entrance {
  sceneKey: unknown;
  world: object;
  elapsed: number;
  /** Of the last sample, if dots were shown then. */
  lastVisibleAt?: number;
}

/** The first seconds of a visit, in which the dots stand out. Only time with dots on screen counts. */
export function createDotEntrance(layer: HTMLElement, now: () => number) {
  let entrance: Entrance | undefined;
  let told: { stage: string; isRunning: boolean } | undefined;
  return {
    /** The key names a visit, not a room: two posts may share one world. */
    begin(sceneKey: unknown, world: object): boolean {
      if (entrance?.world === world && entrance.sceneKey === sceneKey) return false;
      entrance = { sceneKey, world, elapsed: 0 };
      return true;
    },
    sample(world: object | undefined, isVisible: boolean) {
      if (entrance?.world !== world) entrance = undefined;
      const time = now();
      if (entrance) entrance.elapsed += Math.max(0, time - (entrance.lastVisibleAt ?? time));
      const elapsed = entrance?.elapsed ?? Number.POSITIVE_INFINITY;
      const isOver = elapsed >= ENTRANCE_MS + SETTLING_MS;
      if (entrance) entrance.lastVisibleAt = isVisible && !isOver ? time : undefined;
      const ending = isOver ? "idle" : "settling";
      const [stage, isRunning] = [elapsed < ENTRANCE_MS ? "active" : ending, isVisible && !isOver];
      if (stage === told?.stage && isRunning === told.isRunning) return;
      told = { stage, isRunning };
      setData(layer, "entrance", stage);
      setData(layer, "entranceRunning", String(isRunning));
    },
  };
}

/** The first few dots of a world ring once as they appear. */
export function createDotIntros(window: Window | null) {
  const stillness = window?.matchMedia("(prefers-reduced-motion: reduce)");
  const played = new Set<string>();
  let playedIn: object | undefined;
  return {
    follow(world: object | undefined, entries: readonly DotEntry[]) {
      if (world === playedIn) return;
      playedIn = world;
      played.clear();
      for (const { button } of entries) setData(button, "intro", undefined);
    },
    play(entry: DotEntry) {
      if (played.size >= INTROS_A_WORLD || played.has(dotKey(entry)) || stillness?.matches) return;
      played.add(dotKey(entry));
      setData(entry.button, "intro", "play");
    },
  };
}
