import { publicAssetUrl } from "../../../every-page/mobile-deployment-paths.ts";
import { loadSound } from "../../ambience/sound/sound-bytes.ts";
import { createSoundStore } from "../../ambience/sound/sound-store.ts";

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
export function createSoundFile({ url, context, signal, ...request }: SoundFileOptions) {
  const store = createSoundStore({
    context,
    signal,
    load: (_, engine) => loadSound(url, engine, { ...request, signal }),
  });

  return {
    async read(): Promise<AudioBuffer | null> {
      const buffer = await store.read(url);
      store.failed.clear();
      return buffer ?? null;
    },
    get seconds() {
      return store.decoded(url)?.duration ?? 0;
    },
  };
}
