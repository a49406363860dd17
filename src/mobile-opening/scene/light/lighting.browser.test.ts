/*
 * Draws small walls through a pixel probe and reads back the colours that materials patched by
 * `createLightingBlend` give. Each test builds its model from the helpers below, whose material
 * names and map keys must agree on the atlas id. The first two tests then drive `update` with full
 * and partial pairs. The others cover which embedded maps are released and how antialiased edges
 * sample.
 */
import {
  DataTexture,
  Group,
  type Material,
  Mesh,
  MeshBasicMaterial,
  PlaneGeometry,
  SRGBColorSpace,
  type Texture,
} from "three";
import { afterEach, expect, test, vi } from "vitest";
import { createPixelProbe } from "../testing/pixel-probe.ts";
import { type AtlasMapSet, createLightingBlend, hasBakedLightingHook } from "./lighting.ts";

let probe: ReturnType<typeof createPixelProbe> | undefined;
afterEach(() => probe?.dispose());

/** One row of sRGB texels. */
function texture(...texels: [number, number, number][]): Texture {
  const made = new DataTexture(
    new Uint8Array(texels.flatMap((texel) => [...texel, 255])),
    texels.length,
    1,
  );
  made.colorSpace = SRGBColorSpace;
  made.needsUpdate = true;
  return made;
}

/**
 * The name decides the wall's part: `atlas_0_baked_unlit` gets bound to `atlas_0`, while any name
 * that doesn't fit the baked pattern is left unpatched.
 */
function wall(name: string, map: Texture) {
  const material = new MeshBasicMaterial({ map });
  material.name = name;
  return new Mesh(new PlaneGeometry(2, 2), material);
}

const atlas = (map: Texture): AtlasMapSet => new Map([["atlas_0", map]]);

test("two lighting states blend in linear light, also when one of them lacks an atlas", () => {
  probe = createPixelProbe();
  const embedded = texture([0, 255, 0]);
  const released = vi.fn();
  embedded.addEventListener("dispose", released);
  const mesh = wall("atlas_0_baked_unlit", embedded);
  const model = new Group().add(mesh);
  probe.scene.add(model);
  const day = atlas(texture([255, 0, 0]));
  const night = atlas(texture([0, 0, 255]));

  const blend = createLightingBlend(model, day);
  expect(probe.centre()).toEqual([255, 0, 0]);
  expect(released).toHaveBeenCalledOnce();
  const before = blend.current;
  blend.update(day, night, 0.5);
  // Half of full red is 0.5 in linear light, which is 188 in sRGB; a mix of the encoded bytes
  // would give 128.
  expect(probe.centre()).toEqual([188, 0, 188]);
  expect(before).toEqual({ fromMaps: day, toMaps: day, mix: 0 });
  const programs = probe.renderer.info.programs!.length;
  // A state without the atlas borrows the other's texture, so red mixes with red here and blue
  // with blue below. Only when both lack it does the plaster colour 176, 171, 165 show.
  blend.update(day, new Map(), 0.5);
  expect(probe.centre()).toEqual([255, 0, 0]);
  blend.update(new Map(), night, 0.5);
  expect(probe.centre()).toEqual([0, 0, 255]);
  blend.update(new Map(), new Map(), 0);
  expect(probe.centre()).toEqual([176, 171, 165]);
  expect(probe.renderer.info.programs).toHaveLength(programs);

  expect(hasBakedLightingHook(mesh.material)).toBe(true);
  const hook = mesh.material.onBeforeCompile;
  // The wrapper does the same work, but the check compares function identity, so a wrapped hook no
  // longer counts.
  mesh.material.onBeforeCompile = (...shader) => hook.apply(mesh.material, shader);
  expect(hasBakedLightingHook(mesh.material)).toBe(false);
});

test("an atlas is sampled with the UV set and the transform of the maps that it replaces", () => {
  probe = createPixelProbe();
  const embedded = texture([0, 255, 0]);
  embedded.channel = 1;
  embedded.repeat.x = 0.5;
  const mesh = wall("atlas_0_baked_unlit", embedded);
  const model = new Group().add(mesh);
  const { uv } = mesh.geometry.attributes;
  // The middle of the wall is at 0.25 of the atlas in the second set, and at 1 in the first.
  mesh.geometry.setAttribute("uv1", uv.clone());
  // Must follow the clone above, which keeps the original coordinates for the second set.
  for (let at = 0; at < uv.count; at += 1) uv.setX(at, 1);
  probe.scene.add(model);
  const day = atlas(texture([255, 0, 0], [0, 255, 0]));
  // Fresh textures on each call, so `update` itself has to give them the layout; none can carry it
  // over from an earlier call.
  const night = () => atlas(texture([0, 0, 255], [0, 255, 0]));

  const blend = createLightingBlend(model, day);
  expect(probe.centre()).toEqual([255, 0, 0]);
  blend.update(day, night(), 0.5);
  expect(probe.centre()).toEqual([188, 0, 188]);
  blend.update(night(), day, 0);
  expect(probe.centre()).toEqual([0, 0, 255]);
  blend.update(new Map(), night(), 0);
  expect(probe.centre()).toEqual([0, 0, 255]);
});

test("a model keeps the embedded maps that it still shows, and one without baked materials is refused", () => {
  const shared = texture([9, 9, 9]);
  const released = vi.fn();
  shared.addEventListener("dispose", released);
  // One spy serves both the texture's dispose event and the picture's `close`. The clone is
  // replaced, yet its picture must stay open because the lamp still shows it.
  Object.assign(shared.image as object, { close: released });
  const lamp = wall("lamp", shared);
  // Two textures of a file may share one picture.
  const baked = [shared, shared.clone()].map((map) => wall("atlas_0_baked_unlit", map));
  createLightingBlend(new Group().add(...baked, lamp), atlas(texture([1, 2, 3])));
  expect(released).not.toHaveBeenCalled();
  expect(() => createLightingBlend(new Group().add(lamp), new Map())).toThrow(
    "空间缺少可切换的烘焙贴图材质",
  );
});

test("edges sample inside their own chart of the atlas", () => {
  probe = createPixelProbe({ size: 64, antialias: true, background: 0xffffff });
  // The wall's chart is the white half; its neighbour in the atlas is black.
  const map = texture([255, 255, 255], [0, 0, 0]);
  // Passing a material only skips the blend; the wall drawn is the same. With a white background,
  // any dark pixel must come from the black neighbour.
  const darkest = (material?: Material) => {
    const mesh = wall("atlas_0_baked_unlit", map);
    const uv = mesh.geometry.attributes.uv;
    for (let at = 0; at < uv.count; at += 1) uv.setX(at, uv.getX(at) / 2);
    mesh.scale.setScalar(0.6);
    mesh.rotation.z = 0.3;
    probe!.scene.clear();
    probe!.scene.add(mesh);
    if (!material) createLightingBlend(mesh, atlas(map));
    return Math.min(...probe!.draw().map(([red]) => red));
  };
  // The control: unpatched edges do pick up the neighbour, so the 255 below is owed to centroid
  // sampling.
  expect(darkest(new MeshBasicMaterial())).toBeLessThan(230);
  expect(darkest()).toBe(255);
});
