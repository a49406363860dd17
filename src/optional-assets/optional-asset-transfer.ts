import { declaredLength, joinChunks, readChunks } from "../lib/bytes.ts";
import { sha256Hex } from "../lib/digest.ts";
import { markStaticDisplayError } from "../localization/display-errors.ts";
import { type AssetContent, contentSize } from "../scene-assets/asset-store.ts";

const FAILED = "资源加载失败，请重试";

export class OptionalAssetError extends Error {
  override name = "OptionalAssetError";
  readonly kind = "asset";

  constructor(readonly code: string) {
    super(FAILED);
    markStaticDisplayError(this, FAILED);
  }
}

export const pageUrl = () => globalThis.location?.href ?? "http://localhost/";
export const urlOf = (input: RequestInfo | URL) =>
  input instanceof Request ? input.url : String(input);

/** Cookies go to the page's own origin only, never to a store. */
export function assetRequestCredentials(
  input: RequestInfo | URL,
  baseURL: string = pageUrl(),
): RequestCredentials {
  const page = new URL(baseURL);
  const own = new URL(urlOf(input), page).origin === page.origin;
  return own && /^https?:$/.test(page.protocol) ? "same-origin" : "omit";
}

/** Accepts bytes only with the length and the digest that the registry pins. */
export async function verifyAsset(
  content: AssetContent,
  { bytes, sha256 }: { bytes: number; sha256: string },
): Promise<ArrayBuffer> {
  if (contentSize(content) !== bytes) throw new OptionalAssetError("ASSET_LENGTH_MISMATCH");
  const buffer = content instanceof Blob ? await content.arrayBuffer() : content;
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
export async function receiveAsset(transfer: AssetTransfer): Promise<ArrayBuffer> {
  const { row, response } = transfer;
  if (!response.ok) throw new OptionalAssetError(`ASSET_HTTP_${response.status}`);
  const type = (response.headers.get("content-type") ?? "").split(";")[0]!.trim();
  if (type !== row.contentType && !transfer.otherTypes.includes(type)) {
    throw new OptionalAssetError("ASSET_MIME_MISMATCH");
  }
  // A store may send the file packed; what arrives is measured in any case.
  const declared = declaredLength(response);
  if (declared && declared !== row.bytes) {
    throw new OptionalAssetError("ASSET_LENGTH_MISMATCH");
  }
  return verifyAsset(await readBody(transfer), row);
}

async function readBody({
  row,
  response,
  signal,
  onProgress,
}: AssetTransfer): Promise<ArrayBuffer> {
  if (!response.body) return response.arrayBuffer();
  const hear = (loaded: number) => {
    if (loaded > row.bytes) throw new OptionalAssetError("ASSET_LENGTH_MISMATCH");
    onProgress(loaded);
  };
  const { chunks, length } = await readChunks(response.body, hear, signal);
  return joinChunks(chunks, length).buffer;
}
