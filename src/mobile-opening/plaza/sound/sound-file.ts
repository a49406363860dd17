import { publicAssetUrl } from "../../../every-page/mobile-deployment-paths.ts";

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
    const response = await fetcher(url, { signal, cache: "force-cache" });
    const bytes = response.ok ? await response.arrayBuffer() : null;
    if (!bytes || bytes.byteLength > maxBytes || signal.aborted) return null;
    const decoded = await options.context()?.decodeAudioData(bytes);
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
