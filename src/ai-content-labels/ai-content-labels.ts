/**
 * Labels exported pictures and videos as AI-made: visibly before they are encoded, and in the file's
 * own metadata afterwards. What can't be labelled safely is refused with a text for the user, and so
 * is a file that has a label already.
 */
import { MIB } from "../lib/bytes.ts";
import { concat, type Pieces } from "./file-bytes.ts";
import { jpeg } from "./jpeg.ts";
import type { AigcMetadata } from "./label-record.ts";
import { mp4 } from "./mp4.ts";
import { png } from "./png.ts";
import { webm } from "./webm.ts";

export { AI_LABEL_PROVIDER, type AigcMetadata, createAigcMetadata } from "./label-record.ts";
export { AI_DISCLOSURE_FONT_SIZE, AI_GENERATED_TEXT, AI_POSSIBLE_TEXT } from "./label-texts.ts";
export { stampAiContentLabel } from "./stamp.ts";

const MAX_BYTES = 64 * MIB;

const LABELLERS = new Map<string, (bytes: Uint8Array, meta: AigcMetadata) => Pieces>([
  ["image/png", png],
  ["image/jpeg", jpeg],
  ["video/mp4", mp4],
  ["video/webm", webm],
]);

/** The declared type chooses the format; the result has the same type, codecs included. */
export async function labelEncodedMedia(
  blob: Blob,
  meta: AigcMetadata,
  signal?: AbortSignal,
): Promise<Blob> {
  signal?.throwIfAborted();
  if (blob.size === 0 || blob.size > MAX_BYTES) throw new Error("文件尺寸暂不支持AI标识");
  const bytes = new Uint8Array(await blob.arrayBuffer());
  signal?.throwIfAborted();
  const label = LABELLERS.get(blob.type.split(";")[0].toLowerCase());
  if (!label) throw new Error("暂不支持该文件格式的AI标识");
  const pieces = label(bytes, meta);
  signal?.throwIfAborted();
  // The browser shares what stays of the file with the old one, and would copy our bytes.
  const parts = pieces.map((piece) => {
    const isFromFile = piece.buffer === bytes.buffer && piece.length >= MIB;
    const { byteOffset: start, length } = piece;
    return isFromFile ? blob.slice(start, start + length) : piece;
  });
  return new Blob(parts as BlobPart[], { type: blob.type });
}

const JPEG_URL = "data:image/jpeg;base64,";
/** As many characters as one call may safely be given. */
const TEXT_STEP = 0x2000;

export function labelJpegDataUrl(dataUrl: string, meta: AigcMetadata): string {
  if (!dataUrl.startsWith(JPEG_URL)) throw new Error("图片编码无效");
  const decoded = atob(dataUrl.slice(JPEG_URL.length));
  if (decoded.length > MAX_BYTES) throw new Error("图片尺寸暂不支持AI标识");
  const bytes = new Uint8Array(decoded.length).map((_, at) => decoded.charCodeAt(at));
  const labelled = concat(jpeg(bytes, meta));
  let text = "";
  for (let at = 0; at < labelled.length; at += TEXT_STEP) {
    text += String.fromCharCode(...labelled.subarray(at, at + TEXT_STEP));
  }
  return JPEG_URL + btoa(text);
}
