import { publicAssetUrl } from "../../../every-page/mobile-deployment-paths.ts";
import { decodeSound, readSound } from "../../ambience/sound/sound-bytes.ts";

/** The folder of the planet's wind. Its other sounds lie in folders beside it. */
export const planetAudioBase = () =>
  new URL("planet-v1/", publicAssetUrl("mobile-assets/audio/")).href;

export interface SoundFileOptions {
  url: string;
  maxBytes: number;
  maxSeconds: number;
  fetcher: typeof fetch;
  context(): AudioContext | null;
  /** Ends the read, and lets go of the sound. */
  signal: AbortSignal;
}

/** A recording that is read once when first wanted. A failed read gives null and is tried again. */
export function createSoundFile(options: SoundFileOptions) {
  const { url, maxBytes, maxSeconds, fetcher, signal } = options;
  let buffer: AudioBuffer | null = null;
  let reading: Promise<AudioBuffer | null> | null = null;
  signal.addEventListener("abort", () => (buffer = reading = null));

  async function decode() {
    const bytes = await readSound(url, { fetcher, signal, maxBytes });
    const context = options.context();
    const decoded = context && (await decodeSound(url, bytes, context));
    return decoded && decoded.duration <= maxSeconds && !signal.aborted ? decoded : null;
  }

  return {
    read: () =>
      (reading ??= decode()
        .catch(() => null)
        .then((decoded) => {
          if (!decoded) reading = null;
          return (buffer = decoded);
        })),
    get seconds() {
      return buffer?.duration ?? 0;
    },
  };
}
