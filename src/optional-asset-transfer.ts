import { abortError } from "./lib/abort.ts";
import { joinChunks } from "./lib/bytes.ts";
import { sha256Hex } from "./lib/digest.ts";
import { markStaticDisplayError } from "./shell-display-locale.ts";

const FAILED = "资源加载失败，请重试";

export class OptionalAssetError extends Error {
  override name = "OptionalAssetError";
  readonly kind = "asset";

  constructor(readonly code: string) {
    super(FAILED);
    markStaticDisplayError(this, FAILED);
  }
}

/** Accepts bytes only with the length and the digest that the registry pins. */
export async function verifyAsset(
  blob: Blob,
  { bytes, sha256 }: { bytes: number; sha256: string },
): Promise<ArrayBuffer> {
  if (blob.size !== bytes) throw new OptionalAssetError("ASSET_LENGTH_MISMATCH");
  const buffer = await blob.arrayBuffer();
  if ((await sha256Hex(buffer)) !== sha256) throw new OptionalAssetError("ASSET_HASH_MISMATCH");
  return buffer;
}

export interface AssetTransfer {
  row: { bytes: number; sha256: string; contentType: string };
  signal: AbortSignal;
  /** Told after every chunk. */
  onProgress: (loaded: number) => void;
  /** The answer to a request that must carry `signal`. */
  response: Response;
  /** Content types that count besides the row's own; "" stands for none at all. */
  otherTypes: readonly string[];
}

/** Reads and checks the body of one answer, giving up as soon as it can't be the pinned file. */
export async function receiveAsset(transfer: AssetTransfer): Promise<Blob> {
  const { row, response } = transfer;
  if (!response.ok) throw new OptionalAssetError(`ASSET_HTTP_${response.status}`);
  const type = (response.headers.get("content-type") ?? "").split(";")[0]!.trim();
  if (type !== row.contentType && !transfer.otherTypes.includes(type)) {
    throw new OptionalAssetError("ASSET_MIME_MISMATCH");
  }
  const declared = response.headers.get("content-length");
  if (declared !== null && Number(declared) !== row.bytes) {
    throw new OptionalAssetError("ASSET_LENGTH_MISMATCH");
  }
  const body = response.body
    ? await readStream(response.body.getReader(), transfer)
    : await response.arrayBuffer();
  const blob = new Blob([body], { type: row.contentType });
  await verifyAsset(blob, row);
  return blob;
}

async function readStream(
  reader: ReadableStreamDefaultReader<Uint8Array>,
  { row, signal, onProgress }: AssetTransfer,
): Promise<Uint8Array<ArrayBuffer>> {
  const check = () => {
    if (signal.aborted) throw signal.reason ?? abortError();
  };
  const stop = () => void reader.cancel().catch(() => {});
  signal.addEventListener("abort", stop, { once: true });
  const chunks: Uint8Array[] = [];
  let loaded = 0;
  try {
    for (;;) {
      check();
      const { done, value } = await reader.read();
      check();
      if (done) return joinChunks(chunks, loaded);
      if (value.length === 0) continue;
      loaded += value.length;
      if (loaded > row.bytes) throw new OptionalAssetError("ASSET_LENGTH_MISMATCH");
      chunks.push(value);
      onProgress(loaded);
    }
  } catch (error) {
    stop();
    throw error;
  } finally {
    signal.removeEventListener("abort", stop);
  }
}
