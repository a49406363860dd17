import {
  Color,
  DataTexture,
  Group,
  Mesh,
  MeshBasicMaterial,
  OrthographicCamera,
  PlaneGeometry,
  Scene,
  ShaderChunk,
  SRGBColorSpace,
  type Texture,
  WebGLRenderer,
} from "three";
import { expect, onTestFinished, test } from "vitest";
import { BAKED_LIGHT_STATES, createBakedAtlasLighting } from "./atlas-materials.ts";

function texture(css: string): Texture {
  const color = new Color(css).getHex(SRGBColorSpace);
  const bytes = [color >> 16, (color >> 8) & 255, color & 255, 255];
  const result = new DataTexture(new Uint8Array(bytes), 1, 1);
  result.colorSpace = SRGBColorSpace;
  result.needsUpdate = true;
  return result;
}

const states = (...colours: string[]) =>
  new Map(
    BAKED_LIGHT_STATES.map((state, index) => [
      state as string,
      new Map([["atlas_01", texture(colours[index]!)]]),
    ]),
  );

function room() {
  const embedded = texture("white");
  const material = new MeshBasicMaterial({ map: embedded, name: "atlas_01_baked_unlit" });
  const plane = () => new Mesh(new PlaneGeometry(2, 2), material);
  return { model: new Group().add(plane(), plane()), material, embedded };
}

function createView(model: Group) {
  const renderer = new WebGLRenderer({ preserveDrawingBuffer: true });
  onTestFinished(() => renderer.dispose());
  renderer.setSize(2, 2);
  const scene = new Scene().add(model);
  const camera = new OrthographicCamera(-1, 1, 1, -1, -1, 1);
  return {
    renderer,
    pixel(): number[] {
      renderer.render(scene, camera);
      const gl = renderer.getContext();
      const bytes = new Uint8Array(4);
      gl.readPixels(0, 0, 1, 1, gl.RGBA, gl.UNSIGNED_BYTE, bytes);
      return [...bytes.slice(0, 3)];
    },
  };
}

test("the time of day and the textures change without a new shader", () => {
  const { model, material, embedded } = room();
  const lighting = createBakedAtlasLighting(model, states("red", "lime", "black"), ShaderChunk);
  const { renderer, pixel } = createView(model);
  expect(lighting.materialCount).toBe(1);
  expect(lighting.obsoleteTextures).toEqual([embedded]);
  expect(pixel()).toEqual([255, 0, 0]);
  expect(lighting.setPosition(1)).toBe(1);
  expect(pixel()).toEqual([0, 255, 0]);
  lighting.setPosition(1.5);
  // Half the light, which is more than half the byte.
  expect(Math.abs(pixel()[1]! - 188)).toBeLessThanOrEqual(1);
  expect(lighting.setPosition(9)).toBe(2);

  const key = material.customProgramCacheKey();
  const placeholders = [...lighting.textures];
  lighting.updateMaps(states("red", "lime", "blue"));
  expect(pixel()).toEqual([0, 0, 255]);
  expect(lighting.obsoleteTextures).toEqual(placeholders);
  expect(material.customProgramCacheKey()).toBe(key);
  expect(renderer.info.programs).toHaveLength(1);
});

test("an incomplete set changes nothing, and disposal gives the material back", () => {
  const { model, material, embedded } = room();
  const { onBeforeCompile, customProgramCacheKey } = material;
  const complete = states("red", "lime", "black");
  const incomplete = new Map([...complete, ["night_open_on", new Map<string, Texture>()]]);
  expect(() => createBakedAtlasLighting(model, incomplete, ShaderChunk)).toThrow(
    "Missing baked lighting atlas: night_open_on/atlas_01",
  );
  expect(material.map).toBe(embedded);
  const lighting = createBakedAtlasLighting(model, complete, ShaderChunk);
  lighting.dispose();
  expect(material.onBeforeCompile).toBe(onBeforeCompile);
  expect(material.customProgramCacheKey).toBe(customProgramCacheKey);
  expect(lighting.setPosition(1)).toBeUndefined();
  expect(() => lighting.updateMaps(complete)).toThrow("Cannot update disposed baked lighting");
});
