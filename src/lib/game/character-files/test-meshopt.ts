import { MeshoptEncoder } from "meshoptimizer";
import {
  type CompressedView,
  type GltfRange,
  packGlb,
  parseCharacterGlb,
} from "./character-glb.ts";

/** Bytes of one element; every view is padded to whole ones. */
const STRIDE = 4;

/** A file's meshes as compressors write them: in a buffer that holds none of their bytes itself. */
export async function meshoptFile(file: ArrayBuffer): Promise<ArrayBuffer> {
  await MeshoptEncoder.ready;
  const { json, binary } = parseCharacterGlb(file);
  const views = json.bufferViews!;
  const images = new Set(json.images?.map(({ bufferView }) => bufferView));
  const chunks: (Uint8Array | undefined)[] = [];
  const packed: Uint8Array[] = [];
  const compressed: CompressedView[] = [];
  let fallbackLength = 0;
  for (const [index, view] of views.entries()) {
    const { byteOffset = 0, byteLength } = view;
    const source = new Uint8Array(Math.ceil(byteLength / STRIDE) * STRIDE);
    source.set(binary.subarray(byteOffset, byteOffset + byteLength));
    if (images.has(index)) {
      chunks.push(source.subarray(0, byteLength));
      continue;
    }
    const count = source.length / STRIDE;
    const bytes = MeshoptEncoder.encodeGltfBuffer(source, count, STRIDE, "ATTRIBUTES");
    const extension: GltfRange = Object.assign(
      { byteLength: bytes.length },
      { count, byteStride: STRIDE, mode: "ATTRIBUTES" },
    );
    Object.assign(view, { buffer: 1, byteOffset: fallbackLength });
    view.extensions = { EXT_meshopt_compression: extension };
    fallbackLength += source.length;
    chunks.push(undefined);
    compressed.push({ extension, index: views.length + packed.length });
    packed.push(bytes);
  }
  views.push(...packed.map(({ length }) => ({ buffer: 0, byteLength: length })));
  const fallback = { EXT_meshopt_compression: { fallback: true } };
  json.buffers.push({ byteLength: fallbackLength, extensions: fallback });
  const names = ["EXT_meshopt_compression"];
  Object.assign(json, { extensionsUsed: names, extensionsRequired: names });
  return packGlb(json, [...chunks, ...packed], compressed);
}
