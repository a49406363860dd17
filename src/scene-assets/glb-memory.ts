import { MIB } from "../lib/bytes.ts";
import { wholeBytes } from "./memory-bytes.ts";

const GLB_MAGIC = 0x46546c67;
const JSON_CHUNK = 0x4e4f534a;
const BIN_CHUNK = 0x004e4942;

export interface GlbDecodeEstimate {
  /** What to reserve before parsing. */
  bytes: number;
  sourceBytes: number;
  /** Copies of the source that live during parsing, and the parser's own needs. */
  temporaryBytes: number;
  geometryCpuBytes: number;
  geometryGpuBytes: number;
  textureCpuBytes: number;
  textureGpuBytes: number;
  imageCount: number;
  textureCount: number;
  /** Some size could not be read, so that `bytes` is at least the fallback. */
  unknown: boolean;
}

interface Gltf {
  bufferViews?: BufferView[];
  images?: { bufferView?: number }[];
  textures?: { source?: number; extensions?: { EXT_texture_webp?: { source?: number } } }[];
}

interface BufferView {
  buffer?: number;
  byteOffset?: number;
  byteLength?: number;
  extensions?: { EXT_meshopt_compression?: { count?: number; byteStride?: number } };
}

const viewOf = (bytes: Uint8Array) => new DataView(bytes.buffer, bytes.byteOffset, bytes.length);

/** The size of a WebP image from its header alone. */
export function webpDimensions(bytes: Uint8Array): { width: number; height: number } | null {
  const view = viewOf(bytes);
  const tag = (at: number) => String.fromCharCode(...bytes.subarray(at, at + 4));
  if (bytes.length < 20 || tag(0) !== "RIFF" || tag(8) !== "WEBP") return null;
  for (let at = 12; at + 8 <= bytes.length; ) {
    const size = view.getUint32(at + 4, true);
    const payload = at + 8;
    if (payload + size > bytes.length) return null;
    const found = payloadDimensions(view, tag(at), payload, size);
    if (found) return found;
    at = payload + size + (size % 2);
  }
  return null;
}

function payloadDimensions(view: DataView, tag: string, at: number, size: number) {
  const uint24 = (offset: number) => view.getUint32(at + offset, true) & 0xffffff;
  if (tag === "VP8X" && size >= 10) {
    const height = view.getUint16(at + 7, true) | (view.getUint8(at + 9) << 16);
    return { width: uint24(4) + 1, height: height + 1 };
  }
  if (tag === "VP8 " && size >= 10 && uint24(3) === 0x2a019d) {
    const side = (offset: number) => view.getUint16(at + offset, true) & 0x3fff;
    return { width: side(6), height: side(8) };
  }
  if (tag === "VP8L" && size >= 5 && view.getUint8(at) === 0x2f) {
    const sides = view.getUint32(at + 1, true);
    return { width: (sides & 0x3fff) + 1, height: ((sides >>> 14) & 0x3fff) + 1 };
  }
  return null;
}

/** How much memory parsing and showing a binary glTF will take, from its headers alone. */
export function estimateGlbDecodeMemory(
  input: ArrayBuffer | ArrayBufferView<ArrayBuffer>,
  options: { unknownBytes?: number; overheadBytes?: number } = {},
): GlbDecodeEstimate {
  const unknownBytes = wholeBytes(options.unknownBytes ?? 384 * MIB, "unknownBytes");
  const overheadBytes = wholeBytes(options.overheadBytes ?? 8 * MIB, "overheadBytes");
  const source = ArrayBuffer.isView(input)
    ? new Uint8Array(input.buffer, input.byteOffset, input.byteLength)
    : new Uint8Array(input ?? 0);
  const temporaryBytes = 3 * source.length + overheadBytes;
  const common = { sourceBytes: source.length, temporaryBytes };
  try {
    const { gltf, binary } = readChunks(source);
    const geometry = geometryBytes(gltf);
    const textures = textureBytes(gltf, binary);
    const total =
      2 * geometry + textures.textureCpuBytes + textures.textureGpuBytes + temporaryBytes;
    return {
      bytes: Math.ceil(textures.unknown ? Math.max(unknownBytes, total) : total),
      ...common,
      geometryCpuBytes: geometry,
      geometryGpuBytes: geometry,
      ...textures,
    };
  } catch {
    return {
      bytes: Math.max(unknownBytes, temporaryBytes),
      ...common,
      geometryCpuBytes: 0,
      geometryGpuBytes: 0,
      textureCpuBytes: 0,
      textureGpuBytes: 0,
      imageCount: 0,
      textureCount: 0,
      unknown: true,
    };
  }
}

function readChunks(source: Uint8Array): { gltf: Gltf; binary: Uint8Array } {
  const view = viewOf(source);
  const whole =
    source.length >= 20 &&
    view.getUint32(0, true) === GLB_MAGIC &&
    view.getUint32(4, true) === 2 &&
    view.getUint32(8, true) === source.length;
  if (!whole) throw new Error("Not a binary glTF");
  let gltf: Gltf | null = null;
  let binary: Uint8Array | null = null;
  for (let at = 12; at + 8 <= source.length; ) {
    const end = at + 8 + view.getUint32(at, true);
    const type = view.getUint32(at + 4, true);
    if (end > source.length) throw new Error("Chunk beyond the end");
    const payload = source.subarray(at + 8, end);
    if (type === JSON_CHUNK) gltf = JSON.parse(new TextDecoder().decode(payload));
    if (type === BIN_CHUNK) binary = payload;
    at = end;
  }
  if (!gltf || !binary) throw new Error("Chunks missing");
  return { gltf, binary };
}

/** Compressed views count as what they decode to. */
function geometryBytes({ bufferViews = [], images = [] }: Gltf): number {
  const imageViews = new Set(images.map(({ bufferView }) => bufferView));
  return bufferViews.reduce((total, view, index) => {
    if (imageViews.has(index)) return total;
    const { count = 0, byteStride = 0 } = view.extensions?.EXT_meshopt_compression ?? {};
    const bytes = Math.max(view.byteLength ?? 0, count * byteStride);
    return total + wholeBytes(bytes, "byteLength");
  }, 0);
}

/** Every texture is an allocation of its own on the GPU, even where several share an image. */
function textureBytes(
  { bufferViews = [], images = [], textures = [] }: Gltf,
  binary: Uint8Array,
): Pick<
  GlbDecodeEstimate,
  "textureCpuBytes" | "textureGpuBytes" | "imageCount" | "textureCount" | "unknown"
> {
  const uses = new Map<unknown, number>();
  let unknown = false;
  let textureCpuBytes = 0;
  let textureGpuBytes = 0;
  for (const { source, extensions } of textures) {
    const image = extensions?.EXT_texture_webp?.source ?? source;
    if (!Number.isInteger(image)) unknown = true;
    uses.set(image, (uses.get(image) ?? 0) + 1);
  }
  for (const [index, { bufferView }] of images.entries()) {
    const bytes = imageBytes(bufferViews[bufferView ?? -1], binary);
    const { width, height } = (bytes && webpDimensions(bytes)) ?? { width: 0, height: 0 };
    if (!width || !height) {
      unknown = true;
      continue;
    }
    textureCpuBytes += width * height * 4;
    textureGpuBytes += Math.ceil((width * height * 16) / 3) * Math.max(1, uses.get(index) ?? 0);
  }
  const counts = { imageCount: images.length, textureCount: textures.length };
  return { textureCpuBytes, textureGpuBytes, ...counts, unknown };
}

function imageBytes(view: BufferView | undefined, binary: Uint8Array): Uint8Array | null {
  const { buffer = 0, byteOffset = 0, byteLength = 0 } = view ?? {};
  const inside = byteOffset >= 0 && byteLength > 0 && byteOffset + byteLength <= binary.length;
  return buffer === 0 && inside ? binary.subarray(byteOffset, byteOffset + byteLength) : null;
}
