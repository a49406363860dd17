/*
 * Checks how a character's light follows the baked room around it, from single steps to the whole.
 * The first group turns sampled colours into a room light and applies it to a preset. The second
 * reads single atlas texels from raw data, images and compressed sources. The last puts a
 * character into a box room, where a probe runs asynchronously after `update` and its result shows
 * in later calls. Time there is a hand-driven clock, so tests must move it themselves.
 */
import {
  BackSide,
  BoxGeometry,
  BufferAttribute,
  Color,
  DataTexture,
  Group,
  Mesh,
  MeshBasicMaterial,
  SRGBColorSpace,
  Texture,
  Vector2,
  Vector3,
} from "three";
import { describe, expect, test, vi } from "vitest";
import { sampleCharacterLighting } from "../../../lib/game/character-lighting.ts";
import { yieldToTimers } from "../../../lib/yielding.ts";
import { createBakedTexelReader } from "./baked-texel-reader.ts";
import type { LightingBlendState } from "./lighting.ts";
import { createPresenceLighting } from "./presence-lighting.ts";
import { applyRoomLight, estimateRoomLight } from "./room-light.ts";

/**
 * Equal channels make the luminance equal to `light`, so the expected values can be read straight
 * from the inputs.
 */
const grey = (light: number) => new Color(light, light, light);

function dataTexture(bytes: number[], width: number, height = 1) {
  const texture = new DataTexture(new Uint8Array(bytes), width, height);
  texture.colorSpace = SRGBColorSpace;
  return texture;
}

describe("room light", () => {
  // The pick lies at or above the middle of the sorted values: the second of three, the fourth of
  // five. In the last case 0.99 and both 0.001 drop out, and the third of the remaining four, 0.4,
  // is taken.
  test.each([
    ["three samples", [0.4, 0.2, 0.3], 0.3],
    ["five", [0.1, 0.2, 0.3, 0.4, 0.5], 0.4],
    ["lamps and black corners left out", [0.2, 0.3, 0.4, 0.5, 0.99, 0.001, 0.001], 0.4],
  ])("is an upper median: %s", (_, lights, expected) => {
    expect(estimateRoomLight(lights.map(grey))!.luminance).toBeCloseTo(expected, 6);
  });

  test("hardly takes on the colour of one strong thing, and never much of any", () => {
    const red = new Color(0.6, 0.05, 0.05);
    const { tint, samples, neutralSamples } = estimateRoomLight([red, ...[0.3, 0.35].map(grey)])!;
    // Two neutral samples outweigh the red one, so the tint stays white. With nothing but red it
    // does colour, but stops at 1.12 and 0.88.
    expect(tint.getHex()).toBe(0xffffff);
    expect([samples, neutralSamples]).toEqual([3, 2]);
    const strong = estimateRoomLight([red, red, red])!.tint;
    expect([strong.r, strong.g, strong.b]).toEqual([1.12, 0.88, 0.88]);
    // A missing sample doesn't count, and the two that remain are too few for an estimate.
    expect(estimateRoomLight([grey(0.3), grey(0.3), undefined])).toBeUndefined();
  });

  test("moves a character's light within bounds and leaves its direction alone", () => {
    const base = sampleCharacterLighting(0);
    const seen = [0.001, 0.3, 0.35, 0.9].map((luminance) =>
      applyRoomLight(base, { luminance, tint: grey(1) }),
    );
    const gains = seen.map(({ gain }) => gain);
    // The luminances rise, so the gains must not fall; equal neighbours would pass. Even nearly
    // black and very bright rooms stay between 0.5 and 1.5.
    expect(gains).toEqual([...gains].sort((a, b) => a - b));
    expect(gains[0]).toBeGreaterThan(0.5);
    expect(gains[3]).toBeLessThan(1.5);
    expect(seen[0].key.r).toBeCloseTo(base.key.r * gains[0], 6);
    const { direction, fillDirection } = base;
    expect(seen[0]).toMatchObject({ direction, fillDirection });
    // Equal in value but a separate object, so changing the result's direction can't alter the
    // preset.
    expect(seen[0].direction).not.toBe(base.direction);
  });
});

describe("texel reader", () => {
  const at = (x: number, y = 0.5) => new Vector2(x, y);

  test("reads data in linear light and remembers it", () => {
    // With room for one texel, each new read pushes out the one before, which is why
    // `cachedTexels` ends at 1.
    const reader = createBakedTexelReader({ limit: 1 });
    const texture = dataTexture([255, 0, 0, 255, 0, 188, 0, 255, 9, 9, 9, 0], 3);
    expect(reader.read(texture, at(0.1))).toEqual(new Color(1, 0, 0));
    expect(reader.read(texture, at(0.5))!.g).toBeCloseTo(0.5, 2);
    // The third texel has alpha 0 and yields no colour. That answer is remembered too: four calls
    // in this test make three texture reads.
    for (const again of [at(0.9), at(0.9)]) expect(reader.read(texture, again)).toBeUndefined();
    expect(reader.diagnostics).toEqual({ textureReads: 3, textureFailures: 0, cachedTexels: 1 });
  });

  test("asks only once for a texel that can't be read", () => {
    const reader = createBakedTexelReader();
    // A bare size object holds no pixels to draw. The failure is counted once although the texel
    // is asked for twice.
    const texture = new Texture({ width: 4, height: 4 });
    expect([reader.read(texture, at(0.5)), reader.read(texture, at(0.5))]).toEqual([
      undefined,
      undefined,
    ]);
    expect(reader.diagnostics).toMatchObject({ textureReads: 0, textureFailures: 1 });
  });

  test("averages the neighbours in an image", async () => {
    const pixels = new ImageData(4, 4);
    for (let pixel = 0; pixel < 16; pixel += 1) {
      // White columns 0 and 1, black ones 2 and 3.
      const light = pixel % 4 < 2 ? 255 : 0;
      pixels.data.set([light, light, light, 255], pixel * 4);
    }
    const texture = new Texture(await createImageBitmap(pixels));
    texture.colorSpace = SRGBColorSpace;
    const reader = createBakedTexelReader();
    // 0.3 of 4 columns is column 1, whose neighbourhood covers columns 0 to 2: two white and one
    // black, so 2/3. The mean is taken in linear light; averaging the bytes first would give about
    // 0.4. At 0.9 the neighbourhood is all black.
    expect(reader.read(texture, at(0.3))!.r).toBeCloseTo(2 / 3, 2);
    expect(reader.read(texture, at(0.9))!.r).toBe(0);
  });

  test("waits for an atlas that is still compressed", () => {
    const reader = createBakedTexelReader();
    const source = { width: 8, height: 8, revision: 0, getPatch: vi.fn() };
    const texture = new Texture();
    texture.userData.bakedSource = source;
    expect(reader.read(texture, at(0.5))).toBeUndefined();
    // 36 bytes are a patch of 3 by 3 RGBA texels. The earlier empty answer must not stick: once
    // the source has a patch and a new revision, the same texel is readable.
    source.getPatch.mockReturnValue(new Uint8Array(36).fill(255));
    source.revision = 1;
    expect(reader.revision).toBe(1);
    expect(reader.read(texture, at(0.5))).toEqual(new Color(1, 1, 1));
    // 0.5 of 8 texels is 4 on both axes.
    expect(source.getPatch).toHaveBeenLastCalledWith(4, 4);
  });
});

describe("presence lighting", () => {
  const base = sampleCharacterLighting(0);
  // One texel per state, so every place in the room has the same light. At mix 0 only the first
  // value counts.
  const states = (...lights: [number, number]): LightingBlendState => {
    const [fromMaps, toMaps] = lights.map(
      (light) => new Map([["atlas_3", dataTexture([light, light, light, 255], 1)]]),
    );
    return { fromMaps, toMaps, mix: 0 };
  };

  function setUp() {
    // The rays start inside the box and meet its inner faces, which a front-sided material would
    // not let them hit.
    const material = new MeshBasicMaterial({ side: BackSide });
    material.name = "atlas_3_baked_unlit";
    const room = new Mesh(new BoxGeometry(6, 3, 6), material);
    // Half the height of 3 puts the floor at y = 0, so the origin is a place on the floor in the
    // middle of the room.
    room.position.y = 1.5;
    room.userData.sourceInstance = -1;
    let clock = 0;
    const onUpdate = vi.fn();
    const lighting = createPresenceLighting(new Group().add(room), {
      onUpdate,
      now: () => clock,
      // Takes no real time but still ends asynchronously, so tests have to wait for `onUpdate`
      // before they read a result.
      yieldControl: async () => {},
    });
    return { room, lighting, onUpdate, wait: (ms: number) => void (clock += ms) };
  }

  test("follows the baked room and the time of day", async () => {
    const { lighting, onUpdate, wait } = setUp();
    const place = new Vector3();
    const bright = states(230, 60);
    // No probe has finished yet, so the preset comes back as the same object.
    expect(lighting.update(place, base, bright)).toBe(base);
    await expect.poll(() => onUpdate).toHaveBeenCalledOnce();
    const day = lighting.update(place, base, bright).key.r;
    expect(day).toBeGreaterThan(base.key.r);
    expect(lighting.diagnostics).toMatchObject({ source: "room-bake", rays: 9, samples: 9 });
    // 100 frames of 16 ms give the light 1.6 s to move to the second state, whose byte 60 is about
    // 0.05 in linear light against 0.79 for 230.
    for (let frame = 0; frame < 100; frame += 1) {
      wait(16);
      lighting.update(place, base, { ...bright, mix: 1 });
    }
    expect(lighting.update(place, base, { ...bright, mix: 1 }).key.r).toBeLessThan(day);
    lighting.dispose();
    expect(lighting.update(place, base, bright)).toBe(base);
  });

  test("looks an atlas up with the UV set that its material uses", async () => {
    const { room, lighting, onUpdate } = setUp();
    // Only the material's own map names the second UV set; the atlas textures keep channel 0. The
    // first set points at the dark texel (u = 0.25) and the second at the bright one (u = 0.75),
    // so a light above the preset proves the right lookup.
    room.material.map = Object.assign(new Texture(), { channel: 1 });
    const { uv } = room.geometry.attributes;
    const everywhere = (u: number) =>
      new BufferAttribute(new Float32Array(2 * uv.count).fill(u), 2);
    room.geometry.setAttribute("uv", everywhere(0.25)).setAttribute("uv1", everywhere(0.75));
    const maps = new Map([["atlas_3", dataTexture([9, 9, 9, 255, 230, 230, 230, 255], 2)]]);
    const light = () =>
      lighting.update(new Vector3(), base, { fromMaps: maps, toMaps: maps, mix: 0 });
    light();
    await expect.poll(() => onUpdate).toHaveBeenCalledOnce();
    expect(light().key.r).toBeGreaterThan(base.key.r);
  });

  test("probes again only after a while and a walk", async () => {
    const { lighting, onUpdate, wait } = setUp();
    // `ms` is added to the clock, `x` is the new place, and `probes` is the total so far.
    const visit = async (x: number, ms: number, probes: number) => {
      wait(ms);
      lighting.update(new Vector3(x, 0, 0), base, null);
      // Lets a probe that did start finish, so that an unwanted one would be counted too.
      await yieldToTimers();
      expect(onUpdate).toHaveBeenCalledTimes(probes);
    };
    await visit(0, 0, 1);
    // Far enough, but 1999 ms is too soon. Next, at 3999 ms, half a unit is too near to the last
    // probe at 0. Only at 4000 ms and one unit away do both conditions hold.
    await visit(1, 1999, 1);
    await visit(0.5, 2000, 1);
    await visit(1, 1, 2);
  });

  // An empty model offers nothing to probe, so the bright maps have no effect and the preset
  // object itself is returned.
  test("a room without architecture keeps the preset", () => {
    const lighting = createPresenceLighting(new Group());
    expect(lighting.update(new Vector3(), base, states(200, 200))).toBe(base);
    expect(lighting.diagnostics.source).toBe("preset-no-architecture");
  });
});
