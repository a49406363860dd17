import type { Matrix4, Mesh } from "three";
import { attributeVersion } from "../../../lib/attribute-version.ts";
import { clamp, finiteOr } from "../../../lib/numbers.ts";
import type { Attribute, MeshEntry } from "../mesh-registry.ts";
import type { GeometryIndexData } from "./geometry-index-build.ts";
import { MeshTriangleIndex, vertexCacheBytes } from "./triangle-index.ts";

const MAX_VERTEX_BYTES = 8 * 1024 * 1024;
const MAX_PLANE_BYTES = 2 * 1024 * 1024;
const MAX_TRIANGLE_BYTES = 8 * 1024 * 1024;

/** All that an index is made of, to be compared part by part. */
export type IndexSignature = readonly unknown[];

function attributeSignature(attribute?: Attribute | null): IndexSignature {
  if (!attribute) return [undefined];
  const { array, count, itemSize, normalized } = attribute;
  const interleaved = "data" in attribute ? attribute : undefined;
  const layout = [interleaved?.data, interleaved?.offset, interleaved?.data.stride];
  const version = attributeVersion(attribute);
  return [attribute, array, array.length, count, itemSize, normalized, version, ...layout];
}

export function geometryIndexSignature({ geometry }: Mesh): IndexSignature {
  const { position } = geometry.attributes;
  return [geometry, ...attributeSignature(position), ...attributeSignature(geometry.index)];
}

export const sameIndexSignature = (a: IndexSignature, b: IndexSignature) =>
  a.length === b.length && a.every((part, at) => part === b[at]);

export interface CompletedIndex {
  signature: IndexSignature;
  matrix: Matrix4;
  data: Readonly<GeometryIndexData>;
}

/** Prepared indices of the whole page: another room model over the same meshes finds them ready. */
const completedGeometryIndices = new WeakMap<Mesh, CompletedIndex>();

export function findCompletedIndex(mesh: Mesh, matrix: Matrix4): GeometryIndexData | undefined {
  const completed = completedGeometryIndices.get(mesh);
  if (!completed?.matrix.equals(matrix)) return undefined;
  const isSame = sameIndexSignature(completed.signature, geometryIndexSignature(mesh));
  return isSame ? { ...completed.data } : undefined;
}

export function rememberCompletedIndex(mesh: Mesh, completed: CompletedIndex): void {
  completedGeometryIndices.set(mesh, completed);
}

export interface IndexStoreOptions {
  /** Memory for vertices in world coordinates; at most 8 MiB, the default. */
  maxCachedVertexBytes?: number;
  /** Memory for the planes of triangles; at most 2 MiB, the default. */
  maxCachedCapsulePlaneBytes?: number;
  /** Memory for triangles laid out for looking down; at most 8 MiB, and none by default. */
  maxCachedTriangleBytes?: number;
}

export type IndexStore = ReturnType<typeof createIndexStore>;

/** The triangle indices of some meshes, within their memory. Less memory makes them slower only. */
export function createIndexStore(options: IndexStoreOptions = {}) {
  const vertexLimit = clamp(options.maxCachedVertexBytes ?? MAX_VERTEX_BYTES, 0, MAX_VERTEX_BYTES);
  const planeLimit = clamp(
    finiteOr(options.maxCachedCapsulePlaneBytes, MAX_PLANE_BYTES),
    0,
    MAX_PLANE_BYTES,
  );
  const triangleLimit = clamp(options.maxCachedTriangleBytes ?? 0, 0, MAX_TRIANGLE_BYTES);
  const indices = new Map<Mesh, MeshTriangleIndex>();
  let vertexBytes = 0;
  let planeBytes = 0;
  let triangleBytes = 0;

  const hasRoomFor = (mesh: Mesh) => vertexCacheBytes(mesh) <= vertexLimit - vertexBytes;

  function keep(index: MeshTriangleIndex): MeshTriangleIndex {
    index.reserveCapsulePlanes = (bytes) => {
      if (bytes > planeLimit - planeBytes) return false;
      planeBytes += bytes;
      return true;
    };
    index.reserveTriangles = (bytes) => {
      if (bytes > triangleLimit - triangleBytes) return false;
      triangleBytes += bytes;
      return true;
    };
    vertexBytes += index.cachedVertexBytes;
    indices.set(index.mesh, index);
    return index;
  }

  /** Takes a finished index over; its vertices only if there is room. */
  function adopt({ mesh, place }: MeshEntry, data: GeometryIndexData): MeshTriangleIndex {
    const { worldVertices, ...tree } = data;
    return keep(new MeshTriangleIndex(mesh, place.world.clone(), hasRoomFor(mesh) ? data : tree));
  }

  return {
    hasRoomFor,
    adopt,
    has: (mesh: Mesh) => indices.has(mesh),
    /** A mesh's index. One that nobody has prepared is built at once. */
    indexOf(entry: MeshEntry): MeshTriangleIndex {
      const { mesh, place } = entry;
      const index = indices.get(mesh);
      if (index) return index;
      const completed = findCompletedIndex(mesh, place.world);
      if (completed) return adopt(entry, completed);
      return keep(MeshTriangleIndex.build(mesh, place.world.clone(), hasRoomFor(mesh)));
    },
    drop(mesh: Mesh) {
      const index = indices.get(mesh);
      if (!index) return;
      vertexBytes -= index.cachedVertexBytes;
      planeBytes -= index.cachedCapsulePlaneBytes;
      triangleBytes -= index.cachedTriangleBytes;
      indices.delete(mesh);
    },
    get size() {
      return indices.size;
    },
    get cachedVertexBytes() {
      return vertexBytes;
    },
    get cachedCapsulePlaneBytes() {
      return planeBytes;
    },
    get cachedTriangleBytes() {
      return triangleBytes;
    },
  };
}
