import sharp from "sharp";
import { expect, test } from "vitest";
import { writeGlb } from "../../scene-assets/glb.fixture.ts";
import { isWholeFile } from "./damaged-files.ts";

const picture = async (format: "webp" | "png" | "jpeg") => {
  const create = { width: 8, height: 8, channels: 3, background: "teal" } as const;
  return new Uint8Array(await sharp({ create }).toFormat(format).toBuffer()).buffer;
};

test.each([
  ["glb", "model", async () => writeGlb({}, new Uint8Array(8))],
  ["webp", "image", () => picture("webp")],
  ["png", "image", () => picture("png")],
  ["jpeg", "image", () => picture("jpeg")],
] as const)("a %s is whole only with both its ends, and only as a %s", async (_, kind, make) => {
  const file = await make();
  expect(await isWholeFile(kind, file)).toBe(true);
  expect(await isWholeFile(kind, new Blob([file]))).toBe(true);
  expect(await isWholeFile(kind === "model" ? "image" : "model", file)).toBe(false);
  expect(await isWholeFile(kind, file.slice(0, -16))).toBe(false);
  expect(await isWholeFile(kind, file.slice(0, 4))).toBe(false);
  expect(await isWholeFile(kind, new Blob(["<html>Welcome to the hotel</html>"]))).toBe(false);
});
