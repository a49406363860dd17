import { roomAudioBase } from "./audio-folders.ts";
import { DISCOVERY_DICE_AUDIO } from "./discovery-dice-recording.ts";
import { decodeSound, readSound } from "./sound-bytes.ts";
import { decodedSize } from "./voice.ts";

/** A file below the opening page's audio folder, and the gain that it is played at. */
export type SoundAsset = readonly [file: string, gain: number];

export const SOUND_ASSETS = {
  day: ["beds/day.mp3", 0.35],
  night: ["beds/night.mp3", 0.28],
  rain: ["beds/rain.mp3", 0.6],
  settle: ["foley/settle.mp3", 0.4],
  cloth: ["foley/cloth.mp3", 0.3],
  paper: ["foley/paper.mp3", 0.35],
  discovery: [DISCOVERY_DICE_AUDIO.file, DISCOVERY_DICE_AUDIO.volume],
} satisfies Record<string, SoundAsset>;

/** The seconds of a bed's file that repeat; what lies around them absorbs the format's padding. */
export const BED_LOOP = { start: 0.25, end: 16.25 };

const MAX_FILE_BYTES = 512_000;

/** Reads and decodes each sound once. A name that failed is not read again until it is forgiven. */
export function createSoundStore(options: {
  assets: ReadonlyMap<string, SoundAsset>;
  context(): AudioContext | undefined;
  fetcher: typeof fetch;
  signal: AbortSignal;
  onChange(): void;
}) {
  const { assets, fetcher, signal } = options;
  const buffers = new Map<string, AudioBuffer>();
  const reads = new Map<string, Promise<AudioBuffer | undefined>>();
  const failed = new Set<string>();
  signal.addEventListener("abort", () => buffers.clear());

  async function fetchAndDecode(name: string, file: string, context: AudioContext) {
    try {
      const url = new URL(file, roomAudioBase()).href;
      const bytes = await readSound(url, { fetcher, signal, maxBytes: MAX_FILE_BYTES });
      const buffer = await decodeSound(url, bytes, context);
      if (!signal.aborted) buffers.set(name, buffer);
    } catch {
      failed.add(name);
    }
    options.onChange();
    return buffers.get(name);
  }

  return {
    /** Assets that could not be read, and steps that their owner adds. */
    failed,
    gain: (name: string) => assets.get(name)?.[1] ?? 0,
    decoded: (name: string) => buffers.get(name),
    async read(name: string): Promise<AudioBuffer | undefined> {
      const [file] = assets.get(name) ?? [];
      const context = options.context();
      if (!file || !context || buffers.has(name) || failed.has(name)) return buffers.get(name);
      if (!reads.has(name))
        reads.set(
          name,
          fetchAndDecode(name, file, context).finally(() => reads.delete(name)),
        );
      return reads.get(name);
    },
    get decodedBytes() {
      return [...buffers.values()].reduce((sum, buffer) => sum + decodedSize(buffer), 0);
    },
  };
}

export type SoundStore = ReturnType<typeof createSoundStore>;
