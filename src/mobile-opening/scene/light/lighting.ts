import {
  DataTexture,
  type Material,
  MathUtils,
  Matrix3,
  type Object3D,
  ShaderChunk,
  SRGBColorSpace,
  type Texture,
} from "three";
import { abortError } from "../../../lib/abort.ts";
import { displayError } from "../../../localization/display-errors.ts";
import { applyBakedAtlasCentroid } from "../../../scene-assets/baked-room-integrity.ts";
import { materialTextures, modelMaterials } from "../../../scene-assets/model-materials.ts";
import { releaseRoomTextures } from "../../room-files/room-warmup.ts";
import { prepareCoplanarFloorLayers } from "../coplanar-floor-layers.ts";
import type { LightingStop } from "./lighting-stops.ts";

/** The textures of one lighting state by atlas id (`atlas_<n>`). A partial set is a usable result. */
export type AtlasMapSet = Map<string, Texture> & {
  /** Atlas ids that failed to load. */
  missing?: readonly string[];
  /** The first load error. */
  failure?: unknown;
};

/** The two states that bracket `position`, and the weight of `to`. */
export interface LightingSample {
  from: string;
  to: string;
  position: number;
  mix: number;
}

/** A sample with the atlases that show it. */
export interface PresentedLightingSample extends LightingSample {
  fromMaps: AtlasMapSet;
  toMaps: AtlasMapSet;
}

/** The atlas pair bound to the room's materials; replaced as a whole, never changed in place. */
export interface LightingBlendState {
  readonly fromMaps: AtlasMapSet;
  readonly toMaps: AtlasMapSet;
  readonly mix: number;
}

export interface LightingCache {
  readonly maps: ReadonlyMap<string, AtlasMapSet>;
  /** Resolves once every state is in `maps`. */
  prepare(states: Iterable<string>, signal?: AbortSignal): Promise<void>;
  dispose(): void;
}

export interface LightingBlend {
  readonly current: LightingBlendState;
  update(fromMaps: AtlasMapSet, toMaps: AtlasMapSet, mix: number): void;
}

/** `stops` must not be empty. */
export function sampleLighting(stops: readonly LightingStop[], value: number): LightingSample {
  const first = stops[0];
  const last = stops[stops.length - 1];
  const position = MathUtils.clamp(value, first.position, last.position);
  const to = stops.find((stop) => stop.position >= position) ?? last;
  const from = stops.filter((stop) => stop.position <= position).pop() ?? first;
  const mix = from === to ? 0 : (position - from.position) / (to.position - from.position);
  return { from: from.state, to: to.state, position, mix };
}

/** The next displayed position on the way to `target`; independent of the frame rate, ends exactly. */
export function advanceLighting(current: number, target: number, elapsedSeconds: number): number {
  const next = current + (target - current) * (1 - Math.exp(-9 * Math.min(elapsedSeconds, 0.1)));
  return Math.abs(target - next) < 0.0001 ? target : next;
}

/**
 * One atlas set per lighting state of the shown room. It owns their textures. A failed state is
 * forgotten, so that the next demand loads it again; a demand joins a load that is under way.
 */
export function createLightingCache(
  initialState: string,
  initialMaps: AtlasMapSet,
  load: (state: string, signal?: AbortSignal) => Promise<AtlasMapSet>,
): LightingCache {
  const maps = new Map([[initialState, initialMaps]]);
  const pending = new Map<string, { operation: Promise<void>; signal?: AbortSignal }>();
  let disposed = false;

  function check(signal?: AbortSignal) {
    if (signal?.aborted) throw signal.reason;
    if (disposed) throw abortError();
  }

  async function store(state: string, signal?: AbortSignal) {
    const loaded = await Promise.resolve().then(() => load(state, signal));
    if (signal?.aborted || disposed) {
      releaseRoomTextures(loaded.values());
      throw abortError();
    }
    maps.set(state, loaded);
  }

  function start(state: string, signal?: AbortSignal) {
    const operation = store(state, signal).finally(() => {
      if (pending.get(state)?.operation === operation) pending.delete(state);
    });
    pending.set(state, { operation, signal });
    return operation;
  }

  return {
    maps,
    async prepare(states, signal) {
      for (const state of states) {
        check(signal);
        if (maps.has(state)) continue;
        const running = pending.get(state);
        await (running && !running.signal?.aborted ? running.operation : start(state, signal));
        check(signal);
      }
    },
    dispose() {
      disposed = true;
      releaseRoomTextures(new Set([...maps.values()].flatMap((set) => [...set.values()])));
      maps.clear();
    },
  };
}

const BAKED_MATERIAL = /^(atlas_\d+)_baked_unlit$/;

/** The atlas that a baked material samples; undefined for any other material. */
export function bakedAtlasId(material: Material): string | undefined {
  return BAKED_MATERIAL.exec(material.name)?.[1];
}

/** The hook that a blend installed on a material, for as long as nobody wrapped it. */
const installedHooks = new WeakMap<Material, Material["onBeforeCompile"]>();

/** True only while the material compiles with exactly the hook of a lighting blend. */
export function hasBakedLightingHook(material: Material): boolean {
  return installedHooks.get(material) === material.onBeforeCompile;
}

const PROGRAM_TAG = "|marquil-baked-lighting-centroid-v2";

/** At rest one light is enough, and the second atlas is not read: that is a third of a frame's time. */
const BLENDED_MAP_FRAGMENT = ShaderChunk.map_fragment.replace(
  "texture2D( map, vMapUv )",
  `( bakeMix > 0.0
    ? mix( texture2D( map, vMapUv ), texture2D( bakeNext, vMapUv ), bakeMix )
    : texture2D( map, vMapUv ) )`,
);

type MappedMaterial = Material & { map: Texture | null };

interface Binding {
  material: MappedMaterial;
  atlas: string;
  bakeNext: { value: Texture };
  bakeMix: { value: number };
}

/** Patches the material for good; its uniform cells live outside the hook, which runs once per program. */
function bindMaterial(material: MappedMaterial, atlas: string, texture: Texture): Binding {
  const bakeNext = { value: texture };
  const bakeMix = { value: 0 };
  const previous = material.onBeforeCompile;
  const key = String(material.customProgramCacheKey()) + PROGRAM_TAG;
  const hook: Material["onBeforeCompile"] = (shader, renderer) => {
    previous.call(material, shader, renderer);
    applyBakedAtlasCentroid(shader, ShaderChunk);
    Object.assign(shader.uniforms, { bakeNext, bakeMix });
    shader.fragmentShader = `uniform sampler2D bakeNext;\nuniform float bakeMix;\n${shader.fragmentShader.replace("#include <map_fragment>", BLENDED_MAP_FRAGMENT)}`;
  };
  material.onBeforeCompile = hook;
  material.customProgramCacheKey = () => key;
  installedHooks.set(material, hook);
  material.map = texture;
  material.needsUpdate = true;
  return { material, atlas, bakeNext, bakeMix };
}

/** Stands in for an atlas that neither state of the shown pair could load: plain plaster, no white hole. */
const MISSING_ATLAS = new DataTexture(new Uint8Array([176, 171, 165, 255]), 1, 1);
MISSING_ATLAS.colorSpace = SRGBColorSpace;
MISSING_ATLAS.needsUpdate = true;

/** Which UV set of a mesh a texture is sampled with, and through which transform. */
type MapLayout = Pick<Texture, "channel" | "matrix" | "matrixAutoUpdate">;

const PLAIN_LAYOUT: MapLayout = { channel: 0, matrix: new Matrix3(), matrixAutoUpdate: false };

const isSameLayout = (a: MapLayout, b: MapLayout) =>
  a.channel === b.channel && a.matrix.equals(b.matrix);

/**
 * How the model file wants its atlases sampled, by atlas; without those that are sampled plainly, or
 * whose materials disagree: they share one texture.
 */
function atlasLayouts(materials: Set<MappedMaterial>): Map<string, MapLayout> {
  const layouts = new Map<string, MapLayout>();
  for (const material of materials) {
    const atlas = bakedAtlasId(material);
    if (!atlas || !material.map) continue;
    if (material.map.matrixAutoUpdate) material.map.updateMatrix();
    const { channel, matrix } = material.map;
    const layout = { channel, matrix, matrixAutoUpdate: false };
    const agrees = isSameLayout(layouts.get(atlas) ?? layout, layout);
    layouts.set(atlas, agrees ? layout : PLAIN_LAYOUT);
  }
  return new Map([...layouts].filter(([, layout]) => !isSameLayout(layout, PLAIN_LAYOUT)));
}

/** Releases the maps embedded in the model file that the atlases replaced and nothing else shows. */
function releaseReplaced(replaced: Set<Texture>, materials: Set<Material>) {
  const images = new Set<unknown>();
  for (const texture of materialTextures(materials)) {
    replaced.delete(texture);
    images.add(texture.image);
  }
  releaseRoomTextures(replaced, images);
}

/**
 * Makes every baked material of the model blend the atlases of two lighting states in linear light.
 * Changing the pair or the mix costs texture bindings and one float, never a compilation. The
 * materials stay patched for their life; the textures belong to the `LightingCache`.
 */
export function createLightingBlend(model: Object3D, initialMaps: AtlasMapSet): LightingBlend {
  // Carpets get their material clones here; clones made later would keep a retired atlas.
  prepareCoplanarFloorLayers(model);
  const materials = modelMaterials(model) as Set<MappedMaterial>;
  const layouts = atlasLayouts(materials);
  const layOut = (maps: AtlasMapSet) => {
    for (const [atlas, layout] of layouts) Object.assign(maps.get(atlas) ?? {}, layout);
  };
  layOut(initialMaps);
  const replaced = new Set<Texture>();
  const bindings: Binding[] = [];
  for (const material of materials) {
    const atlas = bakedAtlasId(material);
    const texture = atlas && initialMaps.get(atlas);
    if (!texture) continue;
    if (material.map && material.map !== texture) replaced.add(material.map);
    bindings.push(bindMaterial(material, atlas, texture));
  }
  releaseReplaced(replaced, materials);
  if (!bindings.length) throw displayError("空间缺少可切换的烘焙贴图材质");

  let current: LightingBlendState = { fromMaps: initialMaps, toMaps: initialMaps, mix: 0 };
  return {
    get current() {
      return current;
    },
    update(fromMaps, toMaps, mix) {
      current = { fromMaps, toMaps, mix };
      layOut(fromMaps);
      layOut(toMaps);
      for (const { material, atlas, bakeNext, bakeMix } of bindings) {
        const from = fromMaps.get(atlas) ?? toMaps.get(atlas) ?? MISSING_ATLAS;
        material.map = from;
        bakeNext.value = toMaps.get(atlas) ?? from;
        bakeMix.value = mix;
      }
    },
  };
}
