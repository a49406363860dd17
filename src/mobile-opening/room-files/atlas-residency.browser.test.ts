import { LinearMipmapLinearFilter, SRGBColorSpace, Texture, WebGLRenderer } from "three";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { abortError } from "../../lib/abort.ts";
import {
  type AtlasResidencyOptions,
  type BakedTextureSource,
  createAtlasResidency,
} from "./atlas-residency.ts";

let renderer: WebGLRenderer;
beforeEach(() => {
  renderer = new WebGLRenderer();
});
afterEach(() => renderer.dispose());

async function picture(colour: string): Promise<Blob> {
  const canvas = new OffscreenCanvas(8, 8);
  const context = canvas.getContext("2d")!;
  context.fillStyle = colour;
  context.fillRect(0, 0, 8, 8);
  return canvas.convertToBlob();
}

function makeTexture(image: ImageBitmap): Texture {
  const texture = new Texture(image);
  texture.flipY = false;
  texture.colorSpace = SRGBColorSpace;
  texture.minFilter = LinearMipmapLinearFilter;
  return texture;
}

function readPatch(image: ImageBitmap, x: number, y: number): Uint8ClampedArray {
  const context = new OffscreenCanvas(3, 3).getContext("2d")!;
  context.drawImage(image, x - 1, y - 1, 3, 3, 0, 0, 3, 3);
  return context.getImageData(0, 0, 3, 3).data;
}

/** A residency over the real GPU, with two atlases on it and a third as compressed bytes. */
async function open(options: Partial<AtlasResidencyOptions> = {}) {
  const images: ImageBitmap[] = [];
  const decode = vi.fn(async (blob: Blob) => {
    const image = await createImageBitmap(blob);
    images.push(image);
    return image;
  });
  const upload = vi.fn((texture: Texture) => {
    expect((texture.image as ImageBitmap).width).toBe(8);
    renderer.initTexture(texture);
  });
  const residency = createAtlasResidency({ decode, makeTexture, upload, readPatch, ...options });
  const load = async (colour: string, resident: boolean) =>
    residency.load(await picture(colour), undefined, { resident });
  const day = await load("orange", true);
  const evening = await load("red", true);
  const night = await load("blue", false);
  const onGpu = () =>
    Object.entries({ day, evening, night })
      .filter(([, texture]) => texture.userData.bakedSource.gpuResident)
      .map(([name]) => name);
  /** No decoded image outlives its upload. */
  const openImages = () => images.filter(({ width }) => width > 0).length;
  return { residency, day, evening, night, decode, upload, onGpu, openImages };
}

const suspended = { name: "AbortError", message: "Atlas suspended" };

test("a pair of lighting states replaces another, and what both share stays", async () => {
  const during = vi.fn();
  const { residency, day, evening, night, upload, onGpu, openImages } = await open({
    yieldTask: async () => during(residency.busy, residency.ready([evening]), onGpu()),
  });
  const commit = vi.fn();
  const immediate = residency.activate([day, evening, day], commit);
  expect(commit).toHaveBeenCalledTimes(1);
  expect(residency.activationStatus(immediate)).toBeNull();

  upload.mockClear();
  const operation = residency.activate([evening, night], commit);
  expect(residency.activationStatus(operation)).toBe("current");
  expect(await operation).toBe(true);
  expect(commit).toHaveBeenCalledTimes(2);
  expect(during.mock.calls).toEqual([[true, false, ["evening"]]]);
  expect(upload.mock.calls).toEqual([[night]]);
  expect([onGpu(), openImages()]).toEqual([["evening", "night"], 0]);
  expect(residency.ready([evening, night])).toBe(true);
  expect(residency.diagnostics).toMatchObject({
    count: 3,
    residentCount: 2,
    decodedBytes: 0,
    gpuBytesEstimate: Math.ceil((2 * 8 * 8 * 4 * 4) / 3),
  });
  expect(renderer.info.memory.textures).toBe(2);
});

test("a failed exchange brings the old pair back and says why", async () => {
  const { residency, day, evening, night, decode, onGpu } = await open();
  decode.mockRejectedValueOnce(new Error("damaged image"));
  const commit = vi.fn();
  await expect(residency.activate([evening, night], commit)).rejects.toThrow("damaged image");
  expect(commit).not.toHaveBeenCalled();
  expect([onGpu(), residency.busy]).toEqual([["day", "evening"], false]);
  expect(residency.diagnostics.activationFailure).toEqual({
    epoch: 0,
    primary: { name: "Error", message: "damaged image" },
    rollback: null,
  });
  await expect(residency.activate([new Texture()], commit)).rejects.toMatchObject(suspended);
  expect(residency.ready([day, evening])).toBe(true);
});

test("a hidden page frees the GPU, and its return uploads only what was shown", async () => {
  const during = vi.fn();
  const { residency, day, evening, night, onGpu } = await open({ yieldTask: async () => during() });
  during.mockImplementationOnce(() => residency.releaseGPU());
  const late = residency.activate([night], () => {});
  await expect(late).rejects.toMatchObject(suspended);
  expect(residency.activationStatus(late)).toBe("retired");
  expect([onGpu(), residency.diagnostics.activationFailure]).toEqual([[], null]);
  expect(renderer.info.memory.textures).toBe(0);
  await expect(residency.load(await picture("green"))).rejects.toMatchObject(suspended);

  expect(await residency.restore()).toBe(true);
  expect(onGpu()).toEqual(["day", "evening"]);
  const interrupted = residency.restore();
  residency.releaseGPU();
  expect([await interrupted, residency.ready([day, evening]), onGpu()]).toEqual([false, false, []]);
});

test("an atlas in the midst of its upload can't be drawn, and leaves nothing when it is unwanted", async () => {
  let steps = 0;
  const between = vi.fn();
  const { residency, night, onGpu } = await open({
    *upload(texture) {
      texture.source.dataReady = false;
      renderer.initTexture(texture);
      steps += 1;
      queueMicrotask(between);
      yield;
      // Its pixels are still to come.
      expect((texture.image as ImageBitmap).width).toBe(8);
      texture.source.dataReady = true;
      steps += 1;
    },
  });
  expect([steps, onGpu(), renderer.info.memory.textures]).toEqual([4, ["day", "evening"], 2]);

  between.mockImplementationOnce(() => {
    expect([onGpu(), renderer.info.memory.textures]).toEqual([[], 1]);
    residency.releaseGPU();
  });
  const commit = vi.fn();
  await expect(residency.activate([night], commit)).rejects.toMatchObject(suspended);
  expect([steps, commit.mock.calls, renderer.info.memory.textures]).toEqual([5, [], 0]);
});

test("texels are read in batches, with one decode for all that was asked", async () => {
  const onChange = vi.fn();
  const { night, decode, openImages } = await open({ onChange });
  const source: BakedTextureSource = night.userData.bakedSource;
  decode.mockClear();
  expect([source.getPatch(2, 2), source.getPatch(3, 3)]).toEqual([null, null]);
  await expect.poll(() => onChange).toHaveBeenCalledTimes(1);
  expect([...source.getPatch(2, 2)!.slice(0, 4)]).toEqual([0, 0, 255, 255]);
  expect([source.revision, decode.mock.calls.length, openImages()]).toEqual([1, 1, 0]);

  for (let texel = 0; texel < 96; texel++) source.getPatch(texel + 10, 0);
  await expect.poll(() => source.revision).toBe(2);
  expect(source.getPatch(105, 0)).not.toBeNull();
  expect(source.getPatch(2, 2)).toBeNull();
});

test("texels whose read ended with a hidden page are asked for again", async () => {
  const { residency, night } = await open();
  const source: BakedTextureSource = night.userData.bakedSource;
  expect(source.getPatch(2, 2)).toBeNull();
  residency.releaseGPU();
  await residency.restore();
  expect([source.revision, source.getPatch(2, 2)]).toEqual([1, null]);
  await expect.poll(() => source.revision).toBe(2);
  expect(source.getPatch(2, 2)).not.toBeNull();
});

test("an owner's disposal ends the atlas, and an aborted load leaves none", async () => {
  const beforeWork = vi.fn(async () => {});
  const { residency, day, decode } = await open({ beforeWork });
  const before = residency.diagnostics;
  day.dispose();
  expect(residency.diagnostics.count).toBe(2);
  expect(residency.diagnostics.compressedBytes).toBeLessThan(before.compressedBytes);
  expect(day.userData.bakedSource.getPatch(1, 1)).toBeNull();

  beforeWork.mockRejectedValueOnce(abortError("Next room"));
  await expect(residency.load(await picture("green"))).rejects.toThrow("Next room");
  expect(residency.diagnostics.count).toBe(2);
  const late = await createImageBitmap(await picture("green"));
  decode.mockImplementationOnce(async () => {
    residency.dispose();
    return late;
  });
  await expect(residency.load(new Blob())).rejects.toThrow("Atlas disposed");
  expect([residency.diagnostics.count, late.width]).toEqual([0, 0]);
});
