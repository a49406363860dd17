import { afterEach, expect, it, vi } from "vitest";
import { preparePhoto } from "../mobile-opening/furniture/memory/album/photo-library.ts";
import { readsTruePixels } from "./true-pixels.ts";

afterEach(() => void vi.restoreAllMocks());

const { getImageData } = CanvasRenderingContext2D.prototype;

function changed(change: (value: number) => number) {
  return function (this: CanvasRenderingContext2D, ...box: Parameters<typeof getImageData>) {
    const pixels = getImageData.apply(this, box);
    pixels.data.set(pixels.data.map(change));
    return pixels;
  };
}

it.each([
  ["shifts it unseen", changed((value) => value - 3), true],
  ["answers white", changed(() => 255), false],
  ["answers noise", changed(() => 256 * Math.random()), false],
  ["answers nothing", () => undefined as unknown as ImageData, false],
  [
    "refuses",
    () => {
      throw new DOMException("No", "SecurityError");
    },
    false,
  ],
])(
  "keeps a photo only from a canvas that is read truly: a browser that %s",
  async (_, answer, isTrue) => {
    vi.spyOn(CanvasRenderingContext2D.prototype, "getImageData").mockImplementation(answer);
    expect(readsTruePixels()).toBe(isTrue);
    const canvas = new OffscreenCanvas(8, 8);
    canvas.getContext("2d");
    const file = new File([await canvas.convertToBlob()], "a.png", { type: "image/png" });
    const photo = preparePhoto(file);
    expect(
      await photo.then(
        () => true,
        () => false,
      ),
    ).toBe(isTrue);
  },
);
