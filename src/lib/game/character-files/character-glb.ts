/** The binary glTF container of a character, read and written without the renderer's loader. */
import { refusal } from "./character-errors.ts";

export interface GltfTexture {
  source?: number;
  extensions?: Record<string, { source?: number } | null>;
}

export interface GltfMaterial {
  name?: string;
  pbrMetallicRoughness?: { baseColorTexture?: { index: number } };
  emissiveTexture?: { index: number };
}

export interface GltfRange {
  buffer?: number;
  byteOffset?: number;
  byteLength: number;
}

interface GltfBuffer {
  uri?: string;
  byteLength?: number;
  /** A fallback has no bytes in the file: it is where decoders without Meshopt would find theirs. */
  extensions?: { EXT_meshopt_compression?: { fallback?: boolean } };
}

/** The parts of a glTF document that budgets and downsizing read. */
export interface GltfDocument {
  buffers: GltfBuffer[];
  bufferViews?: (GltfRange & { extensions?: { EXT_meshopt_compression?: GltfRange } })[];
  accessors?: { count: number; type: string; componentType: number }[];
  images?: { uri?: string; bufferView?: number; mimeType?: string }[];
  textures?: GltfTexture[];
  materials?: GltfMaterial[];
  scene?: number;
  scenes?: { extras?: { tolvaneLocalRig?: unknown } }[];
}

export type Bytes = Uint8Array<ArrayBuffer>;

export interface CharacterGlb {
  json: GltfDocument;
  /** A view of the file's own bytes. */
  binary: Bytes;
}

export type ImageSize = [width: number, height: number];

const MAGIC = 0x46546c67;
const JSON_CHUNK = 0x4e4f534a;
const BINARY_CHUNK = 0x004e4942;
const JSON_AT = 20;
/** The file's header and those of its two chunks. */
const HEADERS = 28;

const isInFile = ({ uri, extensions }: GltfBuffer, index: number) =>
  index === 0 ? !uri : extensions?.EXT_meshopt_compression?.fallback === true;

/** The loader would download a fallback buffer for a view that has its bytes there. */
const hasBytesInFile = (view: NonNullable<GltfDocument["bufferViews"]>[number]) =>
  !(view.extensions?.EXT_meshopt_compression ?? view).buffer;

export function parseCharacterGlb(bytes: ArrayBuffer): CharacterGlb {
  const word = (at: number) => new DataView(bytes).getUint32(at, true);
  if (bytes.byteLength < HEADERS || word(0) !== MAGIC || word(4) !== 2) throw refusal("notGlb");
  const binaryAt = HEADERS + word(12);
  if (Math.max(binaryAt, word(8)) > bytes.byteLength || word(16) !== JSON_CHUNK) {
    throw refusal("incomplete");
  }
  const text = new TextDecoder().decode(new Uint8Array(bytes, JSON_AT, word(12)));
  const json: GltfDocument | null = JSON.parse(text);
  const isWhole =
    json?.buffers?.length &&
    json.buffers.every(isInFile) &&
    (json.bufferViews ?? []).every(hasBytesInFile);
  if (!isWhole || json.images?.some(({ uri }) => uri)) throw refusal("externalFiles");
  return { json, binary: new Uint8Array(bytes, binaryAt) };
}

export const rangeOf = (binary: Bytes, { byteOffset = 0, byteLength }: GltfRange): Bytes =>
  binary.subarray(byteOffset, byteOffset + byteLength);

const COMPONENTS = new Map(
  Object.entries({ SCALAR: 1, VEC2: 2, VEC3: 3, VEC4: 4, MAT2: 4, MAT3: 9 }),
);
const COMPONENT_BYTES = new Map([
  [5120, 1],
  [5121, 1],
  [5122, 2],
  [5123, 2],
]);

/** One copy in memory and one on the GPU. */
export function characterGeometryBytes({
  accessors = [],
}: Pick<GltfDocument, "accessors">): number {
  let bytes = 0;
  for (const { count, type, componentType } of accessors) {
    bytes += count * (COMPONENTS.get(type) ?? 16) * (COMPONENT_BYTES.get(componentType) ?? 4);
  }
  return 2 * bytes;
}

const JPEG_FRAMES = [0xc0, 0xc1, 0xc2, 0xc3, 0xc5, 0xc6, 0xc7, 0xc9, 0xca, 0xcb, 0xcd, 0xce, 0xcf];

function jpegSize(view: DataView): ImageSize | undefined {
  for (let at = 2; at + 9 < view.byteLength && view.getUint8(at) === 0xff; ) {
    if (JPEG_FRAMES.includes(view.getUint8(at + 1))) {
      return [view.getUint16(at + 7), view.getUint16(at + 5)];
    }
    const segment = view.getUint16(at + 2);
    if (segment < 2) break;
    at += segment + 2;
  }
  return undefined;
}

function webpSize(view: DataView, kind: string): ImageSize | undefined {
  const word = (at: number) => view.getUint32(at, true);
  if (kind === "VP8X") return [1 + (word(24) & 0xffffff), 1 + (word(27) & 0xffffff)];
  if (kind === "VP8 ") return [word(26) & 0x3fff, (word(26) >>> 16) & 0x3fff];
  if (kind === "VP8L") return [1 + (word(21) & 0x3fff), 1 + ((word(21) >>> 14) & 0x3fff)];
  return undefined;
}

function headerSize(bytes: Uint8Array): ImageSize | undefined {
  const view = new DataView(bytes.buffer, bytes.byteOffset, bytes.length);
  const text = (at: number) => String.fromCharCode(...bytes.subarray(at, at + 4));
  const mark = (bytes[0] << 8) | bytes[1];
  if (mark === 0x8950 && bytes.length > 24) return [view.getUint32(16), view.getUint32(20)];
  if (mark === 0xffd8) return jpegSize(view);
  if (text(0) === "RIFF" && bytes.length > 30) return webpSize(view, text(12));
  if (mark === 0xab4b && bytes.length > 28)
    return [view.getUint32(20, true), view.getUint32(24, true)];
  return undefined;
}

/** From the header of a PNG, JPEG, WebP or KTX2 file. */
export function imageDimensions(bytes: Uint8Array): ImageSize {
  const size = headerSize(bytes);
  if (!size) throw refusal("imageFormat");
  return size;
}

export function embeddedImageSize({ json, binary }: CharacterGlb, index: number): ImageSize {
  const view = json.bufferViews?.[json.images?.[index].bufferView ?? -1];
  if (!view) throw refusal("imageMissing");
  return imageDimensions(rangeOf(binary, view));
}

/** The size with its longest edge held to `cap`. */
export function cappedSize([width, height]: ImageSize, cap: number): ImageSize {
  const factor = Math.min(1, cap / Math.max(width, height));
  return [Math.max(1, Math.round(width * factor)), Math.max(1, Math.round(height * factor))];
}

/** A Meshopt extension, and the buffer view that now holds its compressed bytes. */
export interface CompressedView {
  extension: GltfRange;
  index: number;
}

const padded = (length: number) => Math.ceil(length / 4) * 4;

/**
 * A new file in which chunk i is buffer view i; one that lies in a fallback buffer has no chunk. The
 * new offsets are written into `json`.
 */
export function packGlb(
  json: GltfDocument,
  chunks: readonly (Uint8Array | undefined)[],
  compressed: readonly CompressedView[] = [],
): ArrayBuffer {
  const views = json.bufferViews ?? [];
  let total = 0;
  for (const [index, chunk] of chunks.entries()) {
    if (!chunk) continue;
    Object.assign(views[index], { byteOffset: total, byteLength: chunk.length });
    total += padded(chunk.length);
  }
  for (const { extension, index } of compressed) {
    Object.assign(extension, { buffer: 0, byteOffset: views[index].byteOffset });
  }
  json.buffers[0].byteLength = total;

  const text = new TextEncoder().encode(JSON.stringify(json));
  const textLength = padded(text.length);
  const binaryAt = HEADERS + textLength;
  const file = new Uint8Array(binaryAt + total);
  const writeWords = (at: number, ...words: number[]) => {
    const view = new DataView(file.buffer, at);
    for (const [index, word] of words.entries()) view.setUint32(index * 4, word, true);
  };
  writeWords(0, MAGIC, 2, file.length, textLength, JSON_CHUNK);
  file.fill(0x20, JSON_AT, JSON_AT + textLength).set(text, JSON_AT);
  writeWords(JSON_AT + textLength, total, BINARY_CHUNK);
  for (const [index, chunk] of chunks.entries())
    if (chunk) file.set(chunk, binaryAt + views[index].byteOffset!);
  return file.buffer;
}
