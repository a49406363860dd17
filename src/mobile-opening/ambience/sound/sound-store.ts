import { decodedSize } from "./voice.ts";

interface Sound {
  readonly context: AudioContext;
  readonly done: Promise<AudioBuffer | undefined>;
  buffer?: AudioBuffer;
}

export interface SoundStoreOptions {
  context(): AudioContext | null | undefined;
  /** Fails where there is no sound that may be used. */
  load(name: string, context: AudioContext): Promise<AudioBuffer>;
  /** Ends the store, which then holds nothing. */
  signal: AbortSignal;
  /** Of all sounds together, as they lie in memory. */
  maxBytes?: number;
  onChange?(): void;
}

/**
 * Recordings by name, each loaded once for its owner's audio engine. One that failed is not loaded
 * again while its name stands in `failed`; the owner says for how long.
 */
export function createSoundStore(options: SoundStoreOptions) {
  const { signal, maxBytes = Number.POSITIVE_INFINITY } = options;
  const sounds = new Map<string, Sound>();
  const failed = new Set<string>();
  signal.addEventListener("abort", () => sounds.clear());

  const held = () => [...sounds.values()].flatMap(({ buffer }) => buffer ?? []);
  const decodedBytes = () => held().reduce((sum, buffer) => sum + decodedSize(buffer), 0);

  async function load(name: string, context: AudioContext): Promise<AudioBuffer | undefined> {
    const buffer = await options.load(name, context).catch(() => undefined);
    const sound = sounds.get(name);
    // The store has ended, or its owner has another engine by now.
    if (sound?.context !== context || options.context() !== context) return undefined;
    if (buffer && decodedBytes() + decodedSize(buffer) <= maxBytes) sound.buffer = buffer;
    else {
      sounds.delete(name);
      failed.add(name);
    }
    options.onChange?.();
    return sound.buffer;
  }

  return {
    /** Names of sounds, and of steps that the owner adds. */
    failed,
    decoded: (name: string) => sounds.get(name)?.buffer,
    async read(name: string): Promise<AudioBuffer | undefined> {
      const context = options.context();
      if (!context || signal.aborted || failed.has(name)) return undefined;
      let sound = sounds.get(name);
      if (sound?.context !== context) {
        sound = { context, done: load(name, context) };
        sounds.set(name, sound);
      }
      return sound.done;
    },
    /** How many are decoded. */
    get size() {
      return held().length;
    },
    get decodedBytes() {
      return decodedBytes();
    },
  };
}
