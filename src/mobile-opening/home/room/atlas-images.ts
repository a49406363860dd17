import { MIB } from "../../../lib/bytes.ts";

/** What all atlases that are on the GPU at once may take, for each GB of the device's memory. */
const GPU_BYTES_PER_GB = 140 * MIB;
/** Beyond that they may take no more. */
const ENOUGH_MEMORY_GB = 6;
/** No iPhone tells its memory, and some have no more. */
const SMALL_PHONE_GB = 3;
/** Four to a pixel, and a third more for the smaller copies. */
const BYTES_PER_PIXEL = 16 / 3;

/** Firefox and Safari don't tell it on a desk either, where there is enough. */
function deviceMemoryGb({ deviceMemory, maxTouchPoints }: Navigator & { deviceMemory?: number }) {
  return deviceMemory ?? (maxTouchPoints > 0 ? SMALL_PHONE_GB : ENOUGH_MEMORY_GB);
}

/** Up to this side, a power of two, so many square atlases fit into the device's memory. */
export function longestAtlasSide(count: number, memoryGb = deviceMemoryGb(navigator)): number {
  const bytes = GPU_BYTES_PER_GB * Math.min(memoryGb, ENOUGH_MEMORY_GB);
  return 2 ** Math.floor(Math.log2(Math.sqrt(bytes / BYTES_PER_PIXEL / Math.max(1, count))));
}

/** Pixels as they were baked: the room's shader expects them neither premultiplied nor converted. */
export const AS_BAKED = { premultiplyAlpha: "none", colorSpaceConversion: "none" } as const;

/** The one pixel with which the worker says that it listens, in a colour that no other texture is likely to have. */
export const GREETING = [71, 29, 113, 255];

/** Halves an image until no side is longer than `maxSide`. */
export async function decodeAtlas(blob: Blob, maxSide: number): Promise<ImageBitmap> {
  const image = await createImageBitmap(blob, AS_BAKED);
  const { width, height } = image;
  let parts = 1;
  while (Math.max(width, height) / parts > maxSide) parts *= 2;
  if (parts === 1) return image;
  try {
    return await createImageBitmap(image, {
      ...AS_BAKED,
      resizeWidth: Math.ceil(width / parts),
      resizeHeight: Math.ceil(height / parts),
      resizeQuality: "medium",
    });
  } finally {
    image.close();
  }
}

const PATCH = 3;

/** Reads the texels around a point, from which the characters take their light. */
export function createPatchReader() {
  const canvas = document.createElement("canvas");
  canvas.width = PATCH;
  canvas.height = PATCH;
  const context = canvas.getContext("2d", { willReadFrequently: true });
  return (image: ImageBitmap, x: number, y: number): Uint8ClampedArray => {
    const left = Math.max(0, x - 1);
    const top = Math.max(0, y - 1);
    const width = Math.min(PATCH, image.width - left);
    const height = Math.min(PATCH, image.height - top);
    context!.clearRect(0, 0, PATCH, PATCH);
    context!.drawImage(image, left, top, width, height, 0, 0, PATCH, PATCH);
    return context!.getImageData(0, 0, PATCH, PATCH).data;
  };
}
