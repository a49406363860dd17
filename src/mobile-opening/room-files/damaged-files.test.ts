import sharp from "sharp";
import { expect, onTestFinished, test, vi } from "vitest";
import { writeGlb } from "../../scene-assets/glb.fixture.ts";
import { damagedFiles, isWholeFile } from "./damaged-files.ts";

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
  expect(await isWholeFile(kind, new Blob([file, "written by some tool"]))).toBe(true);
  expect(await isWholeFile(kind === "model" ? "image" : "model", file)).toBe(false);
  expect(await isWholeFile(kind, file.slice(0, -16))).toBe(false);
  expect(await isWholeFile(kind, file.slice(0, 4))).toBe(false);
  expect(await isWholeFile(kind, file.slice(4))).toBe(false);
  expect(await isWholeFile(kind, new Blob(["<html>Welcome to the hotel</html>"]))).toBe(false);
});

test("an address is remembered until 32 others have failed, and takes the place of one", () => {
  const kept = new Map<string, string>();
  vi.stubGlobal("localStorage", {
    getItem: (key: string) => kept.get(key) ?? null,
    setItem: (key: string, value: string) => kept.set(key, value),
  });
  onTestFinished(() => void vi.unstubAllGlobals());
  for (const url of ["a", ...Array(40).fill("b")]) damagedFiles.add(url);
  expect(damagedFiles.has("a")).toBe(true);
  for (let other = 0; other < 31; other++) damagedFiles.add(`c${other}`);
  expect(["a", "b", "c30"].map(damagedFiles.has)).toEqual([false, true, true]);
});
