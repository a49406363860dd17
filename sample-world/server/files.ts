import { createHash } from "node:crypto";
import { readFile } from "node:fs/promises";
import { extname, join, normalize, sep } from "node:path";
import { gzipSync } from "node:zlib";

const types: Record<string, string> = {
  ".css": "text/css; charset=utf-8",
  ".glb": "model/gltf-binary",
  ".html": "text/html; charset=utf-8",
  ".jpeg": "image/jpeg",
  ".jpg": "image/jpeg",
  ".js": "text/javascript; charset=utf-8",
  ".json": "application/json",
  ".m4a": "audio/mp4",
  ".map": "application/json",
  ".mp3": "audio/mpeg",
  ".mp4": "video/mp4",
  ".png": "image/png",
  ".svg": "image/svg+xml",
  ".wasm": "application/wasm",
  ".wav": "audio/wav",
  ".webm": "video/webm",
  ".webp": "image/webp",
};

/** The file that a URL path names below one of the folders; undefined when there is none. */
export async function findFile(
  folders: readonly string[],
  path: string,
): Promise<{ name: string; bytes: Uint8Array<ArrayBuffer> } | undefined> {
  const name = safePath(path);
  if (name === undefined) return undefined;
  for (const folder of folders) {
    try {
      return { name, bytes: new Uint8Array(await readFile(join(folder, name))) };
    } catch {
      // Not in this folder, or itself a folder.
    }
  }
  return undefined;
}

function safePath(path: string): string | undefined {
  let decoded: string;
  try {
    decoded = decodeURIComponent(path);
  } catch {
    return undefined;
  }
  const inside = normalize(decoded.endsWith("/") ? `${decoded}index.html` : decoded);
  return inside.includes("\0") || inside.split(sep).includes("..") ? undefined : inside;
}

const contentType = (name: string) => types[extname(name)] ?? "application/octet-stream";
export const isPicture = (name: string) => contentType(name).startsWith("image/");

/** The file, or the one range of it that the request asks for: players seek by ranges. */
function fileResponse(request: Request, name: string, bytes: Uint8Array<ArrayBuffer>): Response {
  const headers = { "content-type": contentType(name), "accept-ranges": "bytes" };
  const asked = /^bytes=(\d*)-(\d*)$/.exec(request.headers.get("range") ?? "");
  if (!asked || (!asked[1] && !asked[2])) return new Response(bytes, { headers });

  const size = bytes.length;
  const first = asked[1] ? Number(asked[1]) : Math.max(0, size - Number(asked[2]));
  const last = asked[1] && asked[2] ? Math.min(Number(asked[2]), size - 1) : size - 1;
  if (first > last) {
    return new Response(null, { status: 416, headers: { "content-range": `bytes */${size}` } });
  }
  return new Response(bytes.subarray(first, last + 1), {
    status: 206,
    headers: { ...headers, "content-range": `bytes ${first}-${last}/${size}` },
  });
}

/** Tag of a file's content → the file, compressed. */
const compressed = new Map<string, Uint8Array<ArrayBuffer>>();
const isPacked = (name: string) => /^text|json|svg|gltf/.test(contentType(name));

/**
 * A file as a delivery network sends it: texts and models compressed, and nothing at all when the
 * browser has it already.
 */
export function networkFileResponse(
  request: Request,
  name: string,
  bytes: Uint8Array<ArrayBuffer>,
): Response {
  const etag = `"${createHash("sha1").update(bytes).digest("base64url")}"`;
  if (request.headers.get("if-none-match") === etag) return new Response(null, { status: 304 });
  const zips = request.headers.get("accept-encoding")?.includes("gzip");
  if (!zips || !isPacked(name)) {
    const response = fileResponse(request, name, bytes);
    response.headers.set("etag", etag);
    return response;
  }
  if (!compressed.has(etag)) compressed.set(etag, new Uint8Array(gzipSync(bytes)));
  const headers = { "content-type": contentType(name), "content-encoding": "gzip", etag };
  return new Response(compressed.get(etag), { headers });
}
