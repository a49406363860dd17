import type { OptionalFileOptions } from "../../../optional-assets/optional-file.ts";

interface SoundRead extends Pick<OptionalFileOptions, "fetcher" | "signal"> {
  maxBytes: number;
}

/** Its code comes with the first sound, so that no picture waits for it. */
const importReader = () => import("../../../optional-assets/optional-file.ts");

export async function readSound(url: string, { maxBytes, ...request }: SoundRead) {
  const { readOptionalFile } = await importReader();
  return readOptionalFile(url, {
    ...request,
    onProgress({ loaded }) {
      if (loaded > maxBytes) throw new Error("Sound exceeds its budget");
    },
  });
}

/** Takes the bytes: nobody can read them afterwards. */
export async function decodeSound(url: string, bytes: ArrayBuffer, context: AudioContext) {
  const { decodeFile } = await importReader();
  return decodeFile(url, () => context.decodeAudioData(bytes));
}

/** For a file whose place a hotel's page has taken in the browser's cache. */
export async function readSoundAnew(url: string, signal: AbortSignal) {
  const { distrustFile, readOptionalFile } = await importReader();
  distrustFile(url);
  return readOptionalFile(url, { signal });
}
