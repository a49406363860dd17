import { expect, test } from "vitest";
import { reviewedLocalSources } from "../../../distribution/local-characters.ts";
import { MIB } from "../../bytes.ts";
import type { ImageSize } from "./character-glb.ts";
import { localCharacterTexturePlan, localTextureBytes } from "./character-local-texture-plan.ts";
import { planReservation } from "./character-reservation.ts";
import { characterTextureBytes, characterTextureSizes } from "./character-texture-policy.ts";
import { modelFile, pngHeader } from "./test-model.ts";

const reviewed = (sourceSha256: string = reviewedLocalSources["nitro-preview"]) => {
  const tolvaneLocalRig = {
    schema: "tolvane-local-rig/v1",
    runtimeKey: "nitro-preview",
    assetId: "local-character-nitro-preview",
    revision: 1,
    retarget: "reviewed-world-space",
    sourceSha256,
  };
  return { scenes: [{ extras: { tolvaneLocalRig } }] };
};

const coloured = (index: number, name?: string) => ({
  name,
  pbrMetallicRoughness: { baseColorTexture: { index } },
});

test("colour images get the colour cap, through extensions too", () => {
  const sizes = characterTextureSizes(
    {
      images: [{}, {}, {}],
      textures: [{ extensions: { KHR_texture_basisu: { source: 2 } } }, { source: 9 }],
      materials: [coloured(0), coloured(1), coloured(7)],
    },
    2048,
  );
  expect(sizes).toEqual([1024, 1024, 2048]);
  expect(characterTextureBytes(sizes)).toBe(56 * MIB);
});

test("a local character walks down the ladder, its face last", () => {
  const json = {
    ...reviewed(),
    images: [{}, {}, {}],
    textures: [{ source: 0 }, { source: 1 }, { source: 2 }],
    materials: [coloured(0, "Body_Face"), coloured(1, "Surface")],
  };
  const dimensions: ImageSize[] = [
    [4096, 4096],
    [4096, 4096],
    [4096, 4096],
  ];
  const rungs: number[][] = [];
  for (let room = Infinity; ; ) {
    const plan = localCharacterTexturePlan(json, dimensions, 2048, room);
    if (!plan) break;
    rungs.push(plan.sizes);
    room = plan.bytes - 1;
  }
  expect(rungs.join(" ")).toBe(
    "2048,2048,1024 2048,1024,512 2048,1024,256 1024,512,256 1024,512,128 1024,256,128 512,512,256 512,256,128",
  );
  const twice = { textures: [{ source: 0 }, { source: 0 }] };
  expect(localTextureBytes(twice, [[4096, 4096]], [1024])).toBe(Math.ceil((4 * MIB * 11) / 3));
});

test.each([
  ["an ordinary model is charged by its caps", {}, 2048, 72, [2048, 39.3]],
  ["it steps down once from 1024", {}, 1024, 10, [512, 4.3]],
  ["it never steps down from 2048", {}, 2048, 39, undefined],
  ["a reviewed one is charged by its real size and its effects", reviewed(), 2048, 72, [256, 14.6]],
  [
    "a record of another source is an ordinary model",
    reviewed("0".repeat(64)),
    2048,
    72,
    [2048, 39.3],
  ],
  ["no rung fits", reviewed(), 2048, 14, undefined],
  ["a count that is no number", { accessors: [{ count: "many" }] }, 2048, 72, undefined],
])("%s", (_, changes, colourSize, freeMiB, expected) => {
  const plan = planReservation(
    modelFile({ image: pngHeader(256, 256), changes }),
    colourSize,
    freeMiB * MIB,
  );
  expect(plan && [plan.textureSize, Number((plan.bytes / MIB).toFixed(1))]).toEqual(expected);
});

test("a reviewed file over its limit is refused before an image is read", () => {
  const file = modelFile({ image: new Uint8Array(17_811_592), changes: reviewed() });
  expect(() => planReservation(file, 2048, 72 * MIB)).toThrow("超过手机版文件预算");
});
