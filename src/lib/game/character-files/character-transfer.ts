/** One download of a character file, within its limits of time and size. */
import {
  assetRequestCredentials,
  fetchOptionalAsset,
} from "../../../optional-assets/optional-asset-delivery.ts";
import { linkAbort } from "../../abort.ts";
import { joinChunks, MIB, readChunks } from "../../bytes.ts";
import { abortIf, refusal } from "./character-errors.ts";

export const FILE_LIMIT = 64 * MIB;
const TOTAL_TIMEOUT_MS = 120_000;

export interface CharacterDownloadProgress {
  loaded: number;
  /** The declared length; 0 without one. */
  total: number;
  fromCache?: boolean;
}

export type OnProgress = (progress: CharacterDownloadProgress) => void;

async function readBody(response: Response, signal: AbortSignal, report: OnProgress) {
  const total = Number(response.headers.get("content-length")) || 0;
  if (!response.ok) throw refusal("status", { p0: response.status });
  if (total > FILE_LIMIT) throw refusal("fileSize");
  const hear = (loaded: number, length = total) => {
    report({ loaded, total: length });
    abortIf(signal);
    if (loaded > FILE_LIMIT) throw refusal("fileSize");
  };
  hear(0);
  let bytes: ArrayBuffer;
  try {
    const read = response.body && (await readChunks(response.body, hear, signal));
    bytes = read ? joinChunks(read.chunks, read.length).buffer : await response.arrayBuffer();
  } catch (error) {
    // This is how browsers tell that a connection broke in the middle of a body.
    throw error instanceof TypeError ? refusal("incomplete") : error;
  }
  hear(bytes.byteLength, total || bytes.byteLength);
  return bytes;
}

/** Fails when no new bytes have come for `idleMs`. */
export async function transferFile(
  url: URL,
  { signal, cache }: { signal: AbortSignal; cache?: RequestCache },
  idleMs: number,
  onProgress?: OnProgress,
): Promise<ArrayBuffer> {
  const transfer = linkAbort(signal, TOTAL_TIMEOUT_MS);
  const startIdleTimer = () => setTimeout(() => transfer.abort(), idleMs);
  let idleTimer = startIdleTimer();
  let furthest = 0;
  const report: OnProgress = (progress) => {
    if (progress.loaded > furthest) {
      furthest = progress.loaded;
      clearTimeout(idleTimer);
      idleTimer = startIdleTimer();
    }
    onProgress?.(progress);
  };
  try {
    const response = await fetchOptionalAsset(url.href, {
      signal: transfer.signal,
      credentials: assetRequestCredentials(url),
      cache,
      redirect: "follow",
      onProgress: report,
    });
    return await readBody(response, transfer.signal, report);
  } catch (error) {
    const timedOut = transfer.signal.aborted && !signal.aborted;
    // A refused body would else go on arriving.
    transfer.abort();
    throw timedOut ? refusal("timeout") : error;
  } finally {
    clearTimeout(idleTimer);
    transfer.release();
  }
}
