import { fetchOptionalAsset } from "../../../optional-assets/optional-asset-delivery.ts";
import { readOptionalFile } from "../../../optional-assets/optional-file.ts";
import { petLocalError } from "./pet-errors.ts";

/** `failure` is what a visitor reads when the file doesn't come. */
export const readPetFile = (url: string, signal: AbortSignal, failure: string) =>
  readOptionalFile(url, {
    signal,
    fetcher: fetchOptionalAsset,
    failure: () => petLocalError(failure),
  });
