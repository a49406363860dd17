import { type BufferGeometry, Matrix3, Matrix4, Mesh, type Ray, Vector3 } from "three";
import { abortError } from "../../lib/abort.ts";
import {
  finish,
  geometryIndexSignature,
  type IndexSignature,
  MeshTriangleIndex,
  sameIndexSignature,
  shapeOf,
} from "../geometry/presence-geometry-runtime.ts";

export {
  ENVIRONMENT_REFERENCE_ROLES,
  validateEnvironmentReferences,
} from "../body/catalogue/contact-hints.ts";

/** Triangle indices that all queries with this handle share, within one budget. */
export interface SurfaceFrameCache {
  readonly maxCachedTriangles: number;
  readonly cachedTriangles: number;
}

export interface SurfaceFrameOptions {
  meshes: readonly Mesh[];
  cache: SurfaceFrameCache;
  isRevoked?: () => boolean;
  now?: () => number;
}

/** Where a ray meets a surface; world space. */
export interface SurfaceFrame {
  mesh: Mesh;
  face: number;
  distance: number;
  point: Vector3;
  normal: Vector3;
}

interface Entry {
  shape: IndexSignature;
  /** In the geometry's own frame, so that it serves every mesh that shows it, wherever. */
  index: MeshTriangleIndex;
  triangles: number;
}

type Entries = Map<BufferGeometry, Entry>;

const MAX_BUDGET = 2_000_000;
const SLICE_MS = 2;

const stores = new WeakMap<SurfaceFrameCache, Entries>();

export function createSurfaceFrameCache({ maxCachedTriangles = 600_000 } = {}): SurfaceFrameCache {
  const isValid =
    Number.isSafeInteger(maxCachedTriangles) &&
    maxCachedTriangles >= 1 &&
    maxCachedTriangles <= MAX_BUDGET;
  if (!isValid) throw new RangeError("surface triangle cache budget invalid");
  const entries: Entries = new Map();
  const cache = Object.freeze({
    maxCachedTriangles,
    get cachedTriangles() {
      return [...entries.values()].reduce((sum, { triangles }) => sum + triangles, 0);
    },
  });
  stores.set(cache, entries);
  return cache;
}

/** The index of a mesh's geometry as it is now; an outdated one is dropped. */
function cachedIndex(cache: SurfaceFrameCache, mesh: Mesh): MeshTriangleIndex | undefined {
  const entries = stores.get(cache) as Entries;
  const entry = entries.get(mesh.geometry);
  if (entry && sameIndexSignature(entry.shape, geometryIndexSignature(mesh))) return entry.index;
  entries.delete(mesh.geometry);
  return undefined;
}

/** The oldest entries make room. Another query may have been quicker; then nothing changes. */
function keep(cache: SurfaceFrameCache, mesh: Mesh, index: MeshTriangleIndex): void {
  const entries = stores.get(cache) as Entries;
  const { triangles } = shapeOf(mesh);
  if (triangles > cache.maxCachedTriangles || cachedIndex(cache, mesh)) return;
  for (const geometry of entries.keys()) {
    if (cache.cachedTriangles + triangles <= cache.maxCachedTriangles) break;
    entries.delete(geometry);
  }
  entries.set(mesh.geometry, { shape: geometryIndexSignature(mesh), index, triangles });
}

/** Over a mesh of its own, so that the cache holds no scene node. */
const indexSteps = ({ geometry }: Mesh) =>
  MeshTriangleIndex.buildSteps(new Mesh(geometry), new Matrix4(), false);

const sourceChanged = () => abortError("Surface preparation source changed");

function* prepareMesh(mesh: Mesh, options: SurfaceFrameOptions): Generator<void, void> {
  const { cache, isRevoked, now = () => performance.now() } = options;
  if (isRevoked?.() || !mesh.geometry.attributes.position) throw sourceChanged();
  if (cachedIndex(cache, mesh) || shapeOf(mesh).triangles > cache.maxCachedTriangles) return;
  mesh.updateWorldMatrix(true, false);
  const shape = geometryIndexSignature(mesh);
  const matrix = mesh.matrixWorld.clone();
  const confirm = () => {
    mesh.updateWorldMatrix(true, false);
    const isSame = sameIndexSignature(shape, geometryIndexSignature(mesh));
    if (isRevoked?.() || !isSame || !matrix.equals(mesh.matrixWorld)) throw sourceChanged();
  };
  const build = indexSteps(mesh);
  for (;;) {
    const sliceEnd = now() + SLICE_MS;
    let step = build.next();
    while (!step.done && now() < sliceEnd) step = build.next();
    confirm();
    if (step.done) return keep(cache, mesh, step.value);
    yield;
    confirm();
  }
}

function frameOn(mesh: Mesh, ray: Ray, cache: SurfaceFrameCache): SurfaceFrame | undefined {
  if (!mesh.geometry.attributes.position) return undefined;
  mesh.updateWorldMatrix(true, false);
  const index = cachedIndex(cache, mesh) ?? finish(indexSteps(mesh));
  keep(cache, mesh, index);
  const local = ray.clone().applyMatrix4(mesh.matrixWorld.clone().invert());
  const hit = index.nearest(local, Infinity);
  if (!hit) return undefined;
  const point = local.at(hit.distance, new Vector3()).applyMatrix4(mesh.matrixWorld);
  const toWorld = new Matrix3().getNormalMatrix(mesh.matrixWorld);
  const normal = index.surfaceNormal(hit.face, new Vector3()).applyNormalMatrix(toWorld);
  return { mesh, face: hit.face, distance: point.distanceTo(ray.origin), point, normal };
}

/** Measures on the triangles of some meshes, where they stand at the time of asking. */
export function createSurfaceFrameQuery(options: SurfaceFrameOptions) {
  const { meshes, cache, isRevoked } = options;
  return {
    /** Fills the cache in slices of 2 ms. Throws an `AbortError` when a mesh changes meanwhile. */
    *prepareSteps(): Generator<void, void> {
      for (const mesh of meshes) yield* prepareMesh(mesh, options);
    },
    /** The first surface along a ray, from either side. What isn't cached is indexed on the spot. */
    nearest(ray: Ray, far = Infinity): SurfaceFrame | null {
      let first: SurfaceFrame | null = null;
      for (const mesh of isRevoked?.() ? [] : meshes) {
        const frame = frameOn(mesh, ray, cache);
        if (frame && frame.distance <= (first?.distance ?? far)) first = frame;
      }
      return first;
    },
  };
}
