import { expect, test } from "vitest";
import { decodeAtlas, longestAtlasSide } from "./atlas-images.ts";

test.each([
  [2, 4, 4096],
  [12, 4, 2048],
  [16, 4, 2048],
  [12, 2, 1024],
  [12, 8, 2048],
])("%i atlases on a device with %i GB may be %i pixels long", (count, memory, side) => {
  expect(longestAtlasSide(count, memory)).toBe(side);
});

test("an image that is too long comes at half its size, with the colours as baked", async () => {
  const canvas = new OffscreenCanvas(64, 32);
  const context = canvas.getContext("2d")!;
  context.fillStyle = "#3a7bd5";
  context.fillRect(0, 0, 64, 32);
  const picture = await canvas.convertToBlob();
  for (const [maxSide, width, height] of [
    [64, 64, 32],
    [40, 32, 16],
  ]) {
    const image = await decodeAtlas(picture, maxSide!);
    expect([image.width, image.height]).toEqual([width, height]);
    context.drawImage(image, 0, 0);
    expect([...context.getImageData(5, 5, 1, 1).data]).toEqual([0x3a, 0x7b, 0xd5, 255]);
  }
});
