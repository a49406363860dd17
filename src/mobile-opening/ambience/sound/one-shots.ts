import type { AssetStore } from "./sound-assets.ts";
import type { SoundEngine } from "./sound-engine.ts";
import { startVoice, type Voice } from "./voice.ts";

const MAX_VOICES = 2;

/** Sounds that play once: foley, pets and the dice. A third at a time is refused. */
export function createOneShots(engine: SoundEngine, store: AssetStore, report: () => void) {
  const voices = new Set<Voice>();
  const full = () => voices.size >= MAX_VOICES;

  function start(name: string, buffer: AudioBuffer, offset = 0, onEnd?: () => void) {
    const voice = startVoice(engine.master!, buffer, {
      gain: store.gain(name),
      offset,
      onRelease(own) {
        voices.delete(own);
        onEnd?.();
        report();
      },
    });
    if (voice) voices.add(voice);
    return voice;
  }

  return {
    start,
    full,
    /** A sound of the room. One that is not decoded yet is only read: it never plays late. */
    play(name: string): Voice | undefined {
      if (!engine.allowed()) return undefined;
      const buffer = store.decoded(name);
      if (!buffer) void store.read(name);
      const voice = buffer && !full() ? start(name, buffer) : undefined;
      if (voice) report();
      return voice;
    },
    stop() {
      for (const voice of voices) voice.release();
    },
    get size() {
      return voices.size;
    },
  };
}

export type OneShots = ReturnType<typeof createOneShots>;
