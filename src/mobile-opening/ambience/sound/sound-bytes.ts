import {
  decodeFile,
  type OptionalFileOptions,
  readOptionalFile,
} from "../../../optional-assets/optional-file.ts";

interface SoundRead extends Pick<OptionalFileOptions, "fetcher" | "signal"> {
  maxBytes: number;
}

export const readSound = (url: string, { maxBytes, ...request }: SoundRead) =>
  readOptionalFile(url, {
    ...request,
    onProgress({ loaded }) {
      if (loaded > maxBytes) throw new Error("Sound exceeds its budget");
    },
  });

/** Takes the bytes: nobody can read them afterwards. */
export const decodeSound = (url: string, bytes: ArrayBuffer, context: AudioContext) =>
  decodeFile(url, () => context.decodeAudioData(bytes));
