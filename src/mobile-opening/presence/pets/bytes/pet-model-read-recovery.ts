/** Second chances for a pet's files: after a lost connection, and after the visitor's own cancelling. */
import { abortError } from "../../../../lib/abort.ts";
import type { PetChoice } from "../../../../lib/game/pets/catalog/pet-catalog.ts";
import { untilAborted } from "../../../../lib/yielding.ts";
import { unnoticed } from "../../diagnostics/presence-tasks.ts";
import { PET_RESOURCE_FOLDER } from "./pet-model-response.ts";

/** It never holds an address or a body. */
export interface PetModelReadState {
  phase: "request" | "ready" | "retry" | "failed";
  attempt: number;
  bytes?: number;
  /** The error's name. */
  error?: string;
  code?: string;
}

interface RetryOptions {
  signal?: AbortSignal;
  current?(): boolean;
  onState?(state: PetModelReadState): void;
  retryDelayMs?: number;
}

function describeFailure(failure: unknown): Pick<PetModelReadState, "error" | "code"> {
  const { name, code } = Object(failure) as { name?: string; code?: unknown };
  const error = name || "Error";
  if (typeof code === "string" && /^ASSET_[A-Z0-9_]{1,64}$/.test(code)) return { error, code };
  return failure instanceof TypeError ? { error, code: "ASSET_TRANSPORT_FAILED" } : { error };
}

const pause = (ms: number, signal?: AbortSignal) =>
  untilAborted(signal, (done) => {
    const timer = setTimeout(done, ms);
    return () => clearTimeout(timer);
  });

/** Tries once more when no answer came at all, which the HTTP client tells by a `TypeError`. */
export async function readPetModelWithRetry(
  read: () => Promise<ArrayBuffer>,
  { signal, current, onState, retryDelayMs = 250 }: RetryOptions = {},
): Promise<ArrayBuffer> {
  const report = (state: PetModelReadState) => unnoticed(() => onState?.(state));
  function checkOwner(): void {
    signal?.throwIfAborted();
    if (current?.() === false) throw abortError("Pet resource owner retired");
  }
  for (let attempt = 1; ; attempt += 1) {
    checkOwner();
    report({ phase: "request", attempt });
    try {
      const bytes = await read();
      checkOwner();
      report({ phase: "ready", attempt, bytes: bytes.byteLength });
      return bytes;
    } catch (error) {
      checkOwner();
      const retries = attempt === 1 && error instanceof TypeError;
      report({ phase: retries ? "retry" : "failed", attempt, ...describeFailure(error) });
      if (!retries) throw error;
    }
    await pause(retryDelayMs, signal);
  }
}

function resourcePath(address: string | undefined, assetBase: string): string[] {
  if (!address || !URL.canParse(address, assetBase)) return [];
  const [url, folder] = [new URL(address, assetBase), new URL("assets/pets/", assetBase)];
  const file = url.pathname.slice(folder.pathname.length);
  const isPlain =
    url.origin === folder.origin &&
    url.pathname.startsWith(folder.pathname) &&
    !(url.username || url.password || url.hash) &&
    [...url.searchParams.keys()].every((name) => name === "v") &&
    /^[\w./-]*\.(?:glb|webp)$/.test(file) &&
    !file.split("/").includes("..");
  return isPlain ? [PET_RESOURCE_FOLDER + file] : [];
}

/** Lifts the cancellation of exactly these pets' models and coats, and answers their paths. */
export function resumePetModelReads(
  choices: readonly Pick<PetChoice, "url" | "coat">[],
  { reader, assetBase }: { reader: { retry(path: string): unknown }; assetBase: string },
): string[] {
  const addresses = choices.flatMap(({ url, coat }) => [url, coat]);
  const paths = [...new Set(addresses.flatMap((address) => resourcePath(address, assetBase)))];
  for (const path of paths) reader.retry(path);
  return paths;
}
