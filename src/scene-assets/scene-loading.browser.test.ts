import { expect, test, vi } from "vitest";
import { decodeAtlasImage } from "./scene-loading.ts";

async function picture(width: number, height: number): Promise<Blob> {
  const canvas = new OffscreenCanvas(width, height);
  const context = canvas.getContext("2d")!;
  context.fillStyle = "#3060c0";
  context.fillRect(0, 0, width, height);
  return canvas.convertToBlob({ type: "image/webp", quality: 1 });
}

function colourOf(image: CanvasImageSource): number[] {
  const context = new OffscreenCanvas(4, 4).getContext("2d")!;
  context.drawImage(image, 0, 0);
  return [...context.getImageData(3, 3, 1, 1).data];
}

/** A decoder that accepts the options and ignores them, as older web views do. */
const unresized = vi.fn((blob: Blob) =>
  createImageBitmap(blob),
) as unknown as typeof createImageBitmap;
const refusing: typeof createImageBitmap = () => Promise.reject(new TypeError("Unknown option"));

test.each([
  ["in the decoder", undefined, ImageBitmap],
  ["on a canvas where the decoder doesn't resize", unresized, HTMLCanvasElement],
  ["through an image where the decoder refuses", refusing, HTMLCanvasElement],
  ["through an image where there is no decoder", null, HTMLCanvasElement],
])("an atlas becomes a square of the size asked for, %s", async (_, bitmapImpl, kind) => {
  const image = await decodeAtlasImage(await picture(6, 3), { size: 4, bitmapImpl });
  expect(image).toBeInstanceOf(kind);
  expect([image.width, image.height]).toEqual([4, 4]);
  const [red, green, blue, alpha] = colourOf(image);
  expect(
    [red, green, blue].every((value, index) => Math.abs(value! - [48, 96, 192][index]!) < 8),
  ).toBe(true);
  expect(alpha).toBe(255);
});

test("what is no image fails, and a late bitmap is closed", async () => {
  const page = new Blob(["<html>"], { type: "image/webp" });
  await expect(decodeAtlasImage(page, { size: 4 })).rejects.toThrow("Texture decode failed");

  const bitmap = await createImageBitmap(await picture(4, 4));
  const slow = () => new Promise<ImageBitmap>((done) => setTimeout(done, 20, bitmap));
  const read = decodeAtlasImage(page, { size: 4, timeoutMs: 5, bitmapImpl: slow });
  await expect(read).rejects.toThrow("Texture decode timed out");
  await expect.poll(() => bitmap.width).toBe(0);
});
