/** Pixels as they were baked: the room's shader expects them neither premultiplied nor converted. */
export function decodeAtlas(blob: Blob): Promise<ImageBitmap> {
  return createImageBitmap(blob, { premultiplyAlpha: "none", colorSpaceConversion: "none" });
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
