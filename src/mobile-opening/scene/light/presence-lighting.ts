import {
  type BufferGeometry,
  Color,
  type Intersection,
  type IUniform,
  type Material,
  type Mesh,
  type MeshBasicMaterial,
  type Object3D,
  Raycaster,
  type Vector2,
  Vector3,
} from "three";
import type { CharacterLightingSample } from "../../../lib/game/character-lighting.ts";
import { bindMaterialLighting } from "../../../lib/game/material-lighting.ts";
import { clamp, finiteOr } from "../../../lib/numbers.ts";
import { yieldToTimers } from "../../../lib/yielding.ts";
import { architectureMeshes } from "../../geometry/architecture-floor.ts";
import {
  type BakedTexelReader,
  createBakedTexelReader,
  type TexelReaderDiagnostics,
} from "./baked-texel-reader.ts";
import { type AtlasMapSet, bakedAtlasId, type LightingBlendState } from "./lighting.ts";
import {
  type AdjustedLightingSample,
  applyRoomLight,
  estimateRoomLight,
  type RoomLightEstimate,
} from "./room-light.ts";

export interface PresenceLightingDiagnostics extends TexelReaderDiagnostics {
  source:
    | "room-bake"
    | "preset-probing"
    | "preset-no-readable-indoor-samples"
    | "preset-no-architecture";
  probeLuminance: number;
  gain: number;
  probes: number;
  rays: number;
  probeCpuMs: number;
  maxRayMs: number;
  samples: number;
  neutralSamples: number;
}

export interface PresenceLighting {
  /**
   * The base sample in the light of the room at a character's feet, or `base` itself while nothing is
   * known. The result is reused by the next call; its directions may be overwritten.
   */
  update(
    position: Vector3,
    base: CharacterLightingSample,
    lighting?: LightingBlendState | null,
  ): CharacterLightingSample;
  dispose(): void;
  readonly diagnostics: PresenceLightingDiagnostics;
}

/** A place in an atlas that the character sees. */
interface ProbeAnchor {
  atlas: string;
  uv: Vector2;
  color: Color;
}

/** Chest height above the feet, metres. */
const PROBE_HEIGHT = 1.15;
const PROBE_INTERVAL_MS = 2000;
/** Metres that a character must have moved for a new probe. */
const PROBE_DISTANCE = 0.8;
const PROBE_DIRECTIONS = [
  [1, 0.12, 0],
  [-1, 0.12, 0],
  [0, 0.12, 1],
  [0, 0.12, -1],
  [1, -0.35, 1],
  [-1, -0.35, 1],
  [1, -0.35, -1],
  [-1, -0.35, -1],
  [0, -1, 0],
].map(([x, y, z]) => new Vector3(x, y, z).normalize());

/** Lights an actor's own material from `uniforms`, after the hooks that the material already has. */
export function bindPresenceMaterialLighting(
  material: Material,
  uniforms: Record<string, IUniform>,
  injectLighting: (fragmentShader: string) => string,
) {
  bindMaterialLighting(material, uniforms, injectLighting, "opening-presence-light-v2");
}

/** The building without its furniture; none when it can't be told apart or is too large. */
function roomArchitecture(root: Object3D): Mesh[] {
  try {
    return architectureMeshes(root);
  } catch {
    return [];
  }
}

function anchorOf({ object, face, uv: uv0, uv1 }: Intersection): ProbeAnchor | undefined {
  const { material } = object as Mesh<BufferGeometry, MeshBasicMaterial | MeshBasicMaterial[]>;
  const hit = Array.isArray(material) ? material[face?.materialIndex ?? 0] : material;
  const atlas = hit && bakedAtlasId(hit);
  const uv = hit?.map?.channel === 1 ? uv1 : uv0;
  if (!uv || !atlas || hit.opacity < 0.8) return;
  return { atlas, uv: uv.clone(), color: new Color(hit.color ?? 0xffffff) };
}

/**
 * Matches a character to the baked light around it: a few rays find what the character sees of the
 * building, and the atlas texels there tell how bright and warm it is. One ray a task, one probe
 * at a time, and only after the character has moved.
 */
export function createPresenceLighting(
  root: Object3D,
  {
    onUpdate,
    now = () => performance.now(),
    yieldControl = yieldToTimers,
    reader = createBakedTexelReader(),
  }: {
    /** After each probe; the host draws then. */
    onUpdate?(): void;
    now?(): number;
    yieldControl?(): Promise<void>;
    reader?: BakedTexelReader;
  } = {},
): PresenceLighting {
  const raycaster = new Raycaster(new Vector3(), new Vector3(), 0.05, 12);
  const counters = { probes: 0, rays: 0, probeCpuMs: 0, maxRayMs: 0 };
  let meshes = roomArchitecture(root);
  let anchors: ProbeAnchor[] = [];
  let probing = false;
  let disposed = false;
  let lastProbe = { time: Number.NEGATIVE_INFINITY, place: new Vector3().setScalar(Infinity) };
  let estimate: RoomLightEstimate | undefined;
  let smoothed: { luminance: number; tint: Color } | undefined;
  /** What the last estimate was made from. */
  let inputs: readonly unknown[] = [];
  let lastUpdate = 0;
  let output: AdjustedLightingSample | undefined;

  function castRay(origin: Vector3, direction: Vector3) {
    const began = now();
    raycaster.ray.origin.copy(origin);
    raycaster.ray.direction.copy(direction);
    const [hit] = raycaster.intersectObjects(meshes, false);
    const spent = now() - began;
    counters.rays += 1;
    counters.probeCpuMs += spent;
    counters.maxRayMs = Math.max(counters.maxRayMs, spent);
    return hit && anchorOf(hit);
  }

  async function castProbe(origin: Vector3) {
    const found: ProbeAnchor[] = [];
    root.updateWorldMatrix(true, true);
    for (const direction of PROBE_DIRECTIONS) {
      await yieldControl();
      if (disposed) return;
      const anchor = castRay(origin, direction);
      if (anchor) found.push(anchor);
    }
    anchors = found;
    counters.probes += 1;
  }

  /** Probes around `position` when it is time to. A failed probe leaves the old anchors in use. */
  async function probe(position: Vector3) {
    const time = now();
    const isDue =
      meshes.length > 0 &&
      !probing &&
      time - lastProbe.time >= PROBE_INTERVAL_MS &&
      position.distanceToSquared(lastProbe.place) >= PROBE_DISTANCE ** 2;
    if (!isDue) return;
    probing = true;
    lastProbe = { time, place: position.clone() };
    await castProbe(position.clone().setY(position.y + PROBE_HEIGHT)).catch(() => {});
    probing = false;
    if (!disposed) onUpdate?.();
  }

  function sampleAnchor(
    { atlas, uv, color }: ProbeAnchor,
    from: AtlasMapSet,
    to: AtlasMapSet,
    mix: number,
  ) {
    const near = reader.read(from.get(atlas), uv);
    const far = reader.read(to.get(atlas), uv);
    return near && far && new Color().lerpColors(near, far, mix).multiply(color);
  }

  /** Keeps the last estimate while the texels of a new one are still being decoded. */
  function updateEstimate({ fromMaps, toMaps, mix }: LightingBlendState) {
    const next = [anchors, reader.revision, fromMaps, toMaps, mix];
    if (next.every((value, index) => value === inputs[index])) return;
    inputs = next;
    estimate =
      estimateRoomLight(anchors.map((anchor) => sampleAnchor(anchor, fromMaps, toMaps, mix))) ??
      estimate;
  }

  /** Softens what changes as the character walks through the room. */
  function smooth({ luminance, tint }: RoomLightEstimate, seconds: number) {
    smoothed ??= { luminance, tint: tint.clone() };
    const share = 1 - Math.exp(-8 * clamp(seconds, 0, 0.1));
    smoothed.luminance += (luminance - smoothed.luminance) * share;
    smoothed.tint.lerp(tint, share);
    return smoothed;
  }

  return {
    update(position, base, lighting) {
      if (disposed) return base;
      void probe(position);
      if (!lighting?.fromMaps || !lighting.toMaps) return base;
      updateEstimate({ ...lighting, mix: clamp(finiteOr(lighting.mix, 0), 0, 1) });
      const time = now();
      const seconds = (time - lastUpdate) / 1000;
      lastUpdate = time;
      if (!estimate) return base;
      output = applyRoomLight(base, smooth(estimate, seconds), output);
      return output;
    },
    dispose() {
      disposed = true;
      anchors = [];
      meshes = [];
      estimate = undefined;
      smoothed = undefined;
      inputs = [];
      reader.dispose();
    },
    get diagnostics(): PresenceLightingDiagnostics {
      const preset = meshes.length ? "preset-no-readable-indoor-samples" : "preset-no-architecture";
      return {
        source: estimate ? "room-bake" : probing ? "preset-probing" : preset,
        probeLuminance: estimate?.luminance ?? 0,
        gain: output?.gain ?? 1,
        ...counters,
        samples: estimate?.samples ?? 0,
        neutralSamples: estimate?.neutralSamples ?? 0,
        ...reader.diagnostics,
      };
    },
  };
}
