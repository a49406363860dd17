import { DICE_THROW } from "./discovery-dice-recording.ts";
import type { OneShots } from "./one-shots.ts";
import type { AssetStore } from "./sound-assets.ts";
import type { SoundEngine } from "./sound-engine.ts";
import type { Voice } from "./voice.ts";

type FinalState = "ended" | "cancelled" | "blocked" | "unavailable" | "expired";
export type DiscoveryState = "unlocking" | "playing" | FinalState;

export interface DiscoveryCueHandle {
  readonly state: DiscoveryState;
  /** The state after the attempt to start. */
  readonly ready: Promise<DiscoveryState>;
  readonly finished: Promise<FinalState>;
  cancel(): void;
}

export interface DiscoveryCueOptions {
  engine: SoundEngine;
  context: AudioContext;
  store: AssetStore;
  oneShots: OneShots;
  now(): number;
  onPlayed(): void;
  report(): void;
}

/**
 * The sound of one throw of the dice; call it inside the click. A slow start joins the throw where
 * it is by then, or stays silent.
 */
export function startDiscoveryCue(options: DiscoveryCueOptions): DiscoveryCueHandle {
  const { engine, context, store, oneShots, now, report } = options;
  const { revision } = engine;
  const clickedAt = now();
  const claim = {};
  let state: DiscoveryState = "unlocking";
  let voice: Voice | undefined;
  let resolveFinished: (state: FinalState) => void;
  const finished = new Promise<FinalState>((resolve) => {
    resolveFinished = resolve;
  });
  const over = () => state !== "unlocking" && state !== "playing";

  function finish(final: FinalState) {
    if (over()) return;
    state = final;
    voice?.release();
    resolveFinished(final);
    engine.claims.delete(claim);
    void engine.suspendWhenIdle();
    report();
  }

  function obstacle(): FinalState | undefined {
    if (over() || !engine.interfaceAllowed() || revision !== engine.revision) return "cancelled";
    return context.state === "running" ? undefined : "blocked";
  }

  /** The reason why it did not start, if it didn't. */
  async function start(): Promise<FinalState | undefined> {
    // Also a running context: a suspension may be on its way.
    await context.resume();
    if (obstacle()) return obstacle();
    const buffer = store.decoded("discovery") ?? (await store.read("discovery"));
    if (obstacle() === "cancelled") return "cancelled";
    if (!buffer) return "unavailable";
    if (obstacle()) return "blocked";
    const lateMs = Math.max(0, now() - clickedAt);
    if (lateMs >= DICE_THROW.settledMs) return "expired";
    if (oneShots.full()) return "unavailable";
    voice = oneShots.start("discovery", buffer, lateMs / 1000, () => finish("ended"));
    if (!voice) throw new Error("The dice cue did not start");
    state = "playing";
    store.failed.delete("discovery-playback");
    options.onPlayed();
    report();
    return undefined;
  }

  function blocked(): FinalState {
    if (!over()) store.failed.add("discovery-playback");
    return "blocked";
  }

  engine.claims.add(claim);
  const ready = start()
    .catch(blocked)
    .then((reason) => {
      // A cue that was cancelled while it resumed the context must still let it rest again.
      if (over()) void engine.suspendWhenIdle();
      else if (reason) finish(reason);
      return state;
    });
  return {
    get state() {
      return state;
    },
    ready,
    finished,
    cancel: () => finish("cancelled"),
  };
}
