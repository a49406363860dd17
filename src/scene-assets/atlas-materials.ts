import type { Material, Object3D, Texture } from "three";
import { applyBakedAtlasCentroid } from "./baked-room-integrity.ts";
import { materialTextures, modelMaterials } from "./model-materials.ts";

/** The lighting states in the order of the lighting position: 0 day, 1 evening, 2 night. */
export const BAKED_LIGHT_STATES = ["day_open_off", "evening_open_off", "night_open_on"] as const;

const PROGRAM_TAG = "|marquil-baked-lighting-centroid-v2";
const MAP_DECLARATIONS = "#include <map_pars_fragment>";
const MAP_FRAGMENT = "#include <map_fragment>";

const UNIFORMS = `
uniform sampler2D marquilAtlasFrom;
uniform sampler2D marquilAtlasTo;
uniform float marquilAtlasMix;
`;

/** The textures decode to linear light when they are sampled, so that the mix is one of light. */
const BLEND = `
#ifdef USE_MAP
  diffuseColor *= mix(
    texture2D( marquilAtlasFrom, vMapUv ),
    texture2D( marquilAtlasTo, vMapUv ),
    marquilAtlasMix
  );
#endif
`;

type MappedMaterial = Material & { map: Texture | null };
/** Atlas name to texture. */
type AtlasTextures = ReadonlyMap<string, Texture>;
type MapsByState = ReadonlyMap<string, AtlasTextures>;

export interface BakedMapOwnership {
  /** Replaced textures that nothing uses any more; the room's loader releases them. */
  obsoleteTextures: Texture[];
  /** Images that textures in use still need, whatever else is released. */
  retainedImages: Set<unknown>;
}

export interface BakedAtlasLighting extends BakedMapOwnership {
  /** The textures of all states. */
  textures: Set<Texture>;
  materialCount: number;
  /** Moves along the time of day, 0 to 2, by changing uniforms only. */
  setPosition(position: number): number | undefined;
  /** Exchanges the textures without a new compilation, and renews the ownership records in place. */
  updateMaps(next: MapsByState): BakedMapOwnership;
  /** Takes the shader hooks off; textures stay. */
  dispose(): void;
}

export function bakedLightingBlend(position: number): {
  position: number;
  from: number;
  to: number;
  mix: number;
} {
  const clamped = Number.isFinite(position) ? Math.min(2, Math.max(0, position)) : 0;
  const from = clamped < 1 ? 0 : 1;
  return { position: clamped, from, to: from + 1, mix: clamped - from };
}

function bakedMaterials(model: Object3D): [material: MappedMaterial, atlas: string][] {
  return [...modelMaterials(model)].flatMap((material) => {
    const atlas = /(atlas_\d+)_baked_unlit/.exec(material.name)?.[1];
    return atlas ? [[material as MappedMaterial, atlas]] : [];
  });
}

const texturesInUse = (model: Object3D) => materialTextures(modelMaterials(model));

const imagesOf = (textures: Iterable<Texture>) =>
  new Set<unknown>([...textures].map(({ image }) => image).filter(Boolean));

/** Gives each baked material the texture of its atlas, and tells what that left without a user. */
export function replaceBakedAtlasMaps(model: Object3D, maps: AtlasTextures): BakedMapOwnership {
  const replaced = new Set<Texture>();
  for (const [material, atlas] of bakedMaterials(model)) {
    const texture = maps.get(atlas);
    if (!texture) continue;
    if (material.map && material.map !== texture) replaced.add(material.map);
    material.map = texture;
    material.needsUpdate = true;
  }
  const used = texturesInUse(model);
  return {
    obsoleteTextures: [...replaced].filter((texture) => !used.has(texture)),
    retainedImages: imagesOf(used),
  };
}

/** The three textures of every atlas asked for; fails before anything has been changed. */
function textureTriples(mapsByState: MapsByState, atlases: string[]): Texture[][] {
  const states = BAKED_LIGHT_STATES.map((state) => mapsByState.get(state));
  if (!states.every((maps) => maps instanceof Map)) {
    throw new Error("Three baked lighting states are required");
  }
  return atlases.map((atlas) =>
    states.map((maps, index) => {
      const texture = maps!.get(atlas);
      const missing = `${BAKED_LIGHT_STATES[index]}/${atlas}`;
      if (!texture) throw new Error(`Missing baked lighting atlas: ${missing}`);
      return texture;
    }),
  );
}

const allTextures = (mapsByState: MapsByState) =>
  BAKED_LIGHT_STATES.flatMap((state) => [...mapsByState.get(state)!.values()]);

/**
 * Lets a room's baked materials blend two neighbouring lighting states in the shader. Not to be
 * mixed with another lighting blend in one renderer: their programs carry the same key.
 */
export function createBakedAtlasLighting(
  model: Object3D,
  mapsByState: MapsByState,
  shaderChunks: object,
): BakedAtlasLighting {
  const baked = bakedMaterials(model);
  const atlases = baked.map(([, atlas]) => atlas);
  const triples = textureTriples(mapsByState, atlases);
  const mix = { value: 0 };
  const textures = new Set(allTextures(mapsByState));
  const replaced = replaceBakedAtlasMaps(model, mapsByState.get(BAKED_LIGHT_STATES[0])!);
  const bindings = baked.map(([material], index) =>
    bindMaterial(material, triples[index]!, mix, shaderChunks),
  );
  let position = 0;
  let disposed = false;

  function setPosition(value: number): number | undefined {
    if (disposed) return undefined;
    const blend = bakedLightingBlend(value);
    position = blend.position;
    mix.value = blend.mix;
    for (const { textures: triple, from, to } of bindings) {
      from.value = triple[blend.from]!;
      to.value = triple[blend.to]!;
    }
    return position;
  }

  const lighting: BakedAtlasLighting = {
    obsoleteTextures: replaced.obsoleteTextures.filter((texture) => !textures.has(texture)),
    retainedImages: new Set([...replaced.retainedImages, ...imagesOf(textures)]),
    textures,
    materialCount: bindings.length,
    setPosition,
    updateMaps(next) {
      if (disposed) throw new Error("Cannot update disposed baked lighting");
      const nextTriples = textureTriples(next, atlases);
      const previous = new Set([...textures, ...bindings.map(({ material }) => material.map!)]);
      for (const [index, binding] of bindings.entries()) {
        binding.textures = nextTriples[index]!;
        binding.material.map = binding.textures[0]!;
      }
      refill(textures, allTextures(next));
      const retained = new Set([...textures, ...texturesInUse(model)]);
      refill(lighting.retainedImages, imagesOf(retained));
      const obsolete = [...previous].filter((texture) => !retained.has(texture));
      lighting.obsoleteTextures.splice(0, Number.POSITIVE_INFINITY, ...obsolete);
      setPosition(position);
      return lighting;
    },
    dispose() {
      if (disposed) return;
      disposed = true;
      for (const { release } of bindings) release();
    },
  };
  return lighting;
}

function refill<T>(set: Set<T>, values: Iterable<T>): void {
  set.clear();
  for (const value of values) set.add(value);
}

function bindMaterial(
  material: MappedMaterial,
  textures: Texture[],
  mix: { value: number },
  shaderChunks: object,
) {
  const from = { value: textures[0]! };
  const to = { value: textures[1]! };
  const { onBeforeCompile, customProgramCacheKey } = material;
  const key = `${customProgramCacheKey?.call(material) ?? ""}${PROGRAM_TAG}`;
  const compile: Material["onBeforeCompile"] = (shader, renderer) => {
    onBeforeCompile?.call(material, shader, renderer);
    applyBakedAtlasCentroid(shader, shaderChunks);
    if (!shader.fragmentShader.includes(MAP_FRAGMENT)) {
      throw new Error("Baked material has no base map to light");
    }
    Object.assign(shader.uniforms, {
      marquilAtlasFrom: from,
      marquilAtlasTo: to,
      marquilAtlasMix: mix,
    });
    shader.fragmentShader = shader.fragmentShader
      .replace(MAP_DECLARATIONS, `${MAP_DECLARATIONS}${UNIFORMS}`)
      .replace(MAP_FRAGMENT, BLEND);
  };
  const programKey = () => key;
  material.onBeforeCompile = compile;
  material.customProgramCacheKey = programKey;
  material.needsUpdate = true;
  return {
    material,
    textures,
    from,
    to,
    /** A hook that somebody installed later stays. */
    release() {
      if (material.onBeforeCompile === compile) material.onBeforeCompile = onBeforeCompile;
      if (material.customProgramCacheKey === programKey) {
        material.customProgramCacheKey = customProgramCacheKey;
      }
    },
  };
}
