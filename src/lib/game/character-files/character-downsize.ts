import type { LoadingStageDiagnostics } from "../loading-stage-diagnostics.ts";
import { abortIf, refusal } from "./character-errors.ts";
import {
  type Bytes,
  type CharacterGlb,
  type CompressedView,
  cappedSize,
  embeddedImageSize,
  type ImageSize,
  packGlb,
  parseCharacterGlb,
  rangeOf,
} from "./character-glb.ts";
import { type RunStage, stageRunner } from "./run-stage.ts";

/** The size at which the loader shall decode an image, by the image's index. */
export type DecodeSizes = Map<number, ImageSize>;

/** The new size of every image over its cap. Refuses before anything has been decoded. */
function oversizedImages(glb: CharacterGlb, caps: readonly number[], signal?: AbortSignal) {
  const sizes: DecodeSizes = new Map();
  for (const [index, { mimeType }] of (glb.json.images ?? []).entries()) {
    abortIf(signal);
    const size = embeddedImageSize(glb, index);
    if (Math.max(...size) <= caps[index]) continue;
    if (mimeType === "image/ktx2") throw refusal("compressedImageSize");
    sizes.set(index, cappedSize(size, caps[index]));
  }
  return sizes;
}

/**
 * A chunk for each buffer view that has bytes in the file. Meshopt's lie outside the views, so they
 * get new ones.
 */
function cutChunks({ json, binary }: CharacterGlb) {
  const views = json.bufferViews ?? [];
  const chunks = views.map((view) => (view.buffer ? undefined : rangeOf(binary, view)));
  const compressed: CompressedView[] = [];
  for (const extension of views.flatMap((view) => view.extensions?.EXT_meshopt_compression ?? [])) {
    compressed.push({ extension, index: views.length });
    chunks.push(rangeOf(binary, extension));
    views.push({ buffer: 0, byteLength: extension.byteLength });
  }
  return { chunks, compressed };
}

async function encodeResized(
  image: Blob,
  [width, height]: ImageSize,
  run: RunStage,
  signal?: AbortSignal,
): Promise<Bytes> {
  const resize = { resizeWidth: width, resizeHeight: height, resizeQuality: "high" } as const;
  const bitmap = await run("texture-decode", () => createImageBitmap(image, resize));
  const canvas = document.createElement("canvas");
  try {
    abortIf(signal);
    await run("texture-draw", () => {
      const context = Object.assign(canvas, { width, height }).getContext("2d");
      if (!context) throw refusal("noCanvas");
      context.drawImage(bitmap, 0, 0, width, height);
    });
    const png = await run("texture-encode", async () => {
      const blob = await new Promise<Blob | null>((resolve) => canvas.toBlob(resolve, "image/png"));
      if (!blob) throw refusal("imageEncode");
      return blob;
    });
    abortIf(signal);
    const bytes = await run("texture-read", () => png.arrayBuffer());
    abortIf(signal);
    return new Uint8Array(bytes);
  } finally {
    // Phones free a canvas's memory only late, unless it is shrunk.
    Object.assign(canvas, { width: 1, height: 1 });
    bitmap.close();
  }
}

/**
 * The model with no image over its cap, as a new file. With `decodeSizes` it only notes there what
 * the loader must shrink while it decodes, and returns `bytes` as they are. `localFailure` hears of
 * a failure that lies with this device and not with the file.
 */
export async function downsizeModel(
  bytes: ArrayBuffer,
  sizes: readonly number[],
  signal?: AbortSignal,
  localFailure?: () => void,
  stages?: LoadingStageDiagnostics,
  decodeSizes?: DecodeSizes,
): Promise<ArrayBuffer> {
  const glb = parseCharacterGlb(bytes);
  const oversized = oversizedImages(glb, sizes, signal);
  if (decodeSizes) {
    for (const [index, size] of oversized) decodeSizes.set(index, size);
    return bytes;
  }
  const run = stageRunner(stages, signal);
  const { chunks, compressed } = cutChunks(glb);
  for (const [index, size] of oversized) {
    abortIf(signal);
    const image = glb.json.images![index];
    const source = new Blob([chunks[image.bufferView!]!], { type: image.mimeType });
    try {
      chunks[image.bufferView!] = await encodeResized(source, size, run, signal);
    } catch (error) {
      localFailure?.();
      throw error;
    }
    image.mimeType = "image/png";
  }
  abortIf(signal);
  return run("texture-pack", () => packGlb(glb.json, chunks, compressed));
}
