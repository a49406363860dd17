import { isTriple, type Triple } from "../lib/numbers.ts";
import { isRecord } from "../lib/strict-records.ts";

const GLB_MAGIC = 0x46546c67;
const JSON_CHUNK = 0x4e4f534a;
/** Header and chunk header in front of the JSON. */
const JSON_START = 20;
const OBJECTS_TIMEOUT_MS = 8000;

interface Placement {
  position: Triple;
  /** Degrees. */
  rotation: Triple;
  scale: Triple;
  size: Triple;
}

interface FurnitureObject {
  instanceId: string;
  assetId: string;
  sourceInstance: number;
  originalTransform: Placement;
}

interface GltfNode {
  mesh?: number;
  skin?: number;
  extras?: Record<string, unknown>;
}

interface Gltf {
  nodes: GltfNode[];
  meshes: { primitives?: { material?: number }[] }[];
  materials?: { name?: string }[];
  scenes?: { extras?: Record<string, unknown> }[];
  scene?: number;
  animations?: unknown[];
}

/** Left in the default scene's extras, which the parsed room carries as its user data. */
export interface BakedRoomIntegrity {
  version: 1;
  duplicateInstances: number;
  suppressedMeshes: number;
  duplicates: { instanceId: string; renderedBy: string; assetId: string; meshes: number }[];
}

/**
 * The room's furniture document, or null when none is declared beside the naming document or it
 * can't be read in time. Only an abort fails.
 */
export async function readBakedRoomObjects(
  metadata: { interaction?: { objects?: unknown } } | null | undefined,
  bindings: { objects_url?: unknown } | null | undefined,
  result: { manifest_url: string; bindings_url?: string },
  read: (url: string, options: { signal?: AbortSignal; timeoutMs: number }) => Promise<unknown>,
  { signal }: { signal?: AbortSignal } = {},
): Promise<unknown> {
  const named = bindings?.objects_url ?? null;
  const declared = named ?? metadata?.interaction?.objects;
  if (typeof declared !== "string") return null;
  try {
    const url = siblingUrl(declared, (named === null ? result.manifest_url : result.bindings_url)!);
    return url && (await read(url, { signal, timeoutMs: OBJECTS_TIMEOUT_MS }));
  } catch {
    if (signal?.aborted) throw signal.reason;
    return null;
  }
}

function siblingUrl(path: string, base: string): string | null {
  const url = new URL(path, base);
  const inside = url.href.startsWith(new URL(".", base).href);
  const plain = !url.username && !url.password && !url.search && !url.hash;
  return inside && plain && !/%2f|%5c/i.test(url.pathname) ? url.href : null;
}

/**
 * Some exports hold one piece of furniture twice, and the coincident copies fight for depth. Takes
 * the meshes of proven copies out of the bytes for the parser; anything in doubt comes back as it
 * is. The given buffer never changes.
 */
export function deduplicateBakedGlb(bytes: ArrayBuffer, objectsDocument: unknown): ArrayBuffer {
  try {
    const objects = furnitureObjects(objectsDocument);
    if (!objects || !hasRepeatedPlacement(objects)) return bytes;
    const jsonLength = glbJsonLength(bytes);
    if (!jsonLength) return bytes;
    const text = new TextDecoder().decode(new Uint8Array(bytes, JSON_START, jsonLength));
    const gltf = JSON.parse(text) as Gltf;
    if (!isStaticRoom(gltf)) return bytes;
    const duplicates = suppressDuplicates(gltf, objects);
    if (duplicates.length === 0) return bytes;
    const report: BakedRoomIntegrity = {
      version: 1,
      duplicateInstances: duplicates.length,
      suppressedMeshes: duplicates.reduce((sum, { meshes }) => sum + meshes, 0),
      duplicates,
    };
    const scene = gltf.scenes![gltf.scene ?? 0]!;
    scene.extras = { ...scene.extras, bakedRoomIntegrity: report };
    return replaceGlbJson(bytes, jsonLength, gltf);
  } catch {
    return bytes;
  }
}

/** Length of the leading JSON chunk, or 0 when the buffer is no whole binary glTF 2. */
function glbJsonLength(bytes: ArrayBuffer): number {
  if (!(bytes instanceof ArrayBuffer) || bytes.byteLength < JSON_START) return 0;
  const view = new DataView(bytes);
  const [magic, version, total, length, type] = [0, 4, 8, 12, 16].map((at) =>
    view.getUint32(at, true),
  ) as [number, number, number, number, number];
  const header = magic === GLB_MAGIC && version === 2 && total === bytes.byteLength;
  const chunk = type === JSON_CHUNK && length % 4 === 0 && JSON_START + length <= total;
  return header && chunk ? length : 0;
}

function replaceGlbJson(bytes: ArrayBuffer, oldLength: number, gltf: Gltf): ArrayBuffer {
  const json = new TextEncoder().encode(JSON.stringify(gltf));
  const length = Math.ceil(json.length / 4) * 4;
  const rest = new Uint8Array(bytes, JSON_START + oldLength);
  const result = new Uint8Array(JSON_START + length + rest.length);
  result.set(new Uint8Array(bytes, 0, JSON_START));
  result.fill(0x20, JSON_START, JSON_START + length);
  result.set(json, JSON_START);
  result.set(rest, JSON_START + length);
  const view = new DataView(result.buffer);
  view.setUint32(8, result.length, true);
  view.setUint32(12, length, true);
  return result.buffer;
}

function isStaticRoom({ nodes, meshes, scenes, animations }: Gltf): boolean {
  return (
    Array.isArray(nodes) &&
    Array.isArray(meshes) &&
    scenes?.length === 1 &&
    !animations?.length &&
    nodes.every((node) => node.skin === undefined)
  );
}

/** Objects in document order, one for each instance; an instance named twice takes no part. */
function furnitureObjects(document: unknown): FurnitureObject[] | null {
  if (!isRecord(document) || document.version !== 1 || !Array.isArray(document.objects))
    return null;
  const seen = new Map<unknown, FurnitureObject | null>();
  for (const object of document.objects) {
    const id = isRecord(object) ? object.instanceId : undefined;
    if (typeof id !== "string" || !id) continue;
    seen.set(id, !seen.has(id) && isFurnitureObject(object) ? object : null);
  }
  return [...seen.values()].filter((object) => object !== null);
}

function isFurnitureObject(
  object: Record<string, unknown>,
): object is Record<string, unknown> & FurnitureObject {
  const { assetId, sourceInstance, originalCoordinates, originalTransform } = object;
  if (typeof assetId !== "string" || !assetId || !Number.isInteger(sourceInstance)) return false;
  if (originalCoordinates !== "source-layout" || !isRecord(originalTransform)) return false;
  const { position, rotation, scale, size } = originalTransform;
  return [position, rotation, scale, size].every(isTriple);
}

/** Spares most rooms the decoding of their model's JSON. */
function hasRepeatedPlacement(objects: FurnitureObject[]): boolean {
  const placed = new Map<string, FurnitureObject[]>();
  for (const object of objects) {
    const others = placed.get(object.assetId);
    if (others?.some((other) => samePlacement(other, object))) return true;
    if (others) others.push(object);
    else placed.set(object.assetId, [object]);
  }
  return false;
}

function samePlacement(
  { originalTransform: a }: FurnitureObject,
  { originalTransform: b }: FurnitureObject,
): boolean {
  const near = (one: Triple, other: Triple, tolerance: number, relative: boolean) =>
    one.every((value, axis) => {
      const reach = relative ? Math.max(1, Math.abs(value), Math.abs(other[axis]!)) : 1;
      return Math.abs(value - other[axis]!) <= tolerance * reach;
    });
  const turned = a.rotation.some((degrees, axis) => {
    const turn = (((degrees - b.rotation[axis]! + 180) % 360) + 360) % 360;
    return Math.abs(turn - 180) >= 0.001;
  });
  return (
    !turned &&
    near(a.position, b.position, 0.0001, false) &&
    near(a.scale, b.scale, 0.00001, true) &&
    near(a.size, b.size, 0.0001, true)
  );
}

/** The nodes of every instance whose parts are all baked or deliberately transparent. */
function bakedInstances(gltf: Gltf): Map<unknown, GltfNode[]> {
  const instances = new Map<unknown, GltfNode[]>();
  const rejected = new Set<unknown>();
  const isBaked = (material: number | undefined) =>
    /^atlas_\d+_baked_unlit$/.test(gltf.materials?.[material ?? -1]?.name ?? "");
  for (const node of gltf.nodes) {
    const id = node.extras?.instanceId;
    if (!Number.isInteger(node.mesh) || id === undefined) continue;
    instances.set(id, [...(instances.get(id) ?? []), node]);
    const primitives = gltf.meshes[node.mesh!]?.primitives ?? [];
    const transparent = node.extras?.preserve_transparency === true;
    const whole = transparent || primitives.every(({ material }) => isBaked(material));
    if (primitives.length === 0 || !whole) rejected.add(id);
  }
  for (const id of rejected) instances.delete(id);
  return instances;
}

/** Of identical placements the highest source instance stays, which is the later export entry. */
function suppressDuplicates(
  gltf: Gltf,
  objects: FurnitureObject[],
): BakedRoomIntegrity["duplicates"] {
  const instances = bakedInstances(gltf);
  const transparentParts = (nodes: GltfNode[]) =>
    nodes.filter(({ extras }) => extras?.preserve_transparency === true).length;
  const eligible = objects
    .filter(({ instanceId, assetId, sourceInstance }) =>
      instances
        .get(instanceId)
        ?.every(
          ({ extras }) => extras?.assetId === assetId && extras.source_instance === sourceInstance,
        ),
    )
    .sort((a, b) => b.sourceInstance - a.sourceInstance);
  const kept = new Set<FurnitureObject>();
  const duplicates: BakedRoomIntegrity["duplicates"] = [];
  for (const object of eligible) {
    const twin = [...kept].find(
      (other) => other.assetId === object.assetId && samePlacement(other, object),
    );
    if (!twin) {
      kept.add(object);
      continue;
    }
    const nodes = instances.get(object.instanceId)!;
    const twinNodes = instances.get(twin.instanceId)!;
    if (
      nodes.length !== twinNodes.length ||
      transparentParts(nodes) !== transparentParts(twinNodes)
    ) {
      kept.delete(twin);
      continue;
    }
    for (const node of nodes) {
      delete node.mesh;
      node.extras = { ...node.extras, renderedByInstance: twin.instanceId };
    }
    const { instanceId, assetId } = object;
    duplicates.push({ instanceId, renderedBy: twin.instanceId, assetId, meshes: nodes.length });
  }
  return duplicates;
}

/**
 * Samples the atlas inside the covered part of an edge pixel, so that multisampling doesn't pick up
 * the black gap beside a triangle's chart.
 */
export function applyBakedAtlasCentroid(
  shader: { vertexShader?: unknown; fragmentShader?: unknown },
  chunks: object,
): void {
  const stages = [
    ["vertexShader", "uv_pars_vertex"],
    ["fragmentShader", "uv_pars_fragment"],
  ] as const;
  for (const [stage, name] of stages) {
    const source = shader[stage];
    const chunk = (chunks as Record<string, unknown>)[name];
    if (typeof source !== "string" || typeof chunk !== "string") continue;
    const patched = chunk.replace("varying vec2 vMapUv;", "centroid varying vec2 vMapUv;");
    shader[stage] = source.replace(`#include <${name}>`, () => patched);
  }
}
