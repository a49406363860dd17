import { createClearance } from "./clearance.ts";
import { createGeometryPreparation } from "./indexing/geometry-preparation.ts";
import {
  createIndexStore,
  type IndexStore,
  type IndexStoreOptions,
} from "./indexing/index-store.ts";
import { describeMeshes } from "./mesh-descriptors.ts";
import {
  createMeshRegistry,
  createVerticalRange,
  type GeometryObject,
  type MeshRegistry,
} from "./mesh-registry.ts";
import { createRayQueries } from "./ray-queries.ts";
import { createSurfaceScans } from "./surface-scans.ts";

/** The getters stand on a prototype: in the object itself they would slow down every query's call. */
class GeometryCounts {
  readonly #registry: MeshRegistry;
  readonly #indices: IndexStore;

  constructor(registry: MeshRegistry, indices: IndexStore) {
    this.#registry = registry;
    this.#indices = indices;
  }

  get triangles() {
    return this.#registry.triangles;
  }
  get indexedMeshes() {
    return this.#indices.size;
  }
  get cachedVertexBytes() {
    return this.#indices.cachedVertexBytes;
  }
  get cachedCapsulePlaneBytes() {
    return this.#indices.cachedCapsulePlaneBytes;
  }
}

export type GeometryQueries = ReturnType<typeof createGeometryQueries>;

/**
 * Everything that can be asked of the real triangles of some objects: heights, free room, rays. All
 * in world metres, y up. Answers are null, empty or false for malformed numbers.
 *
 * A query brings all meshes up to date first, which takes longer the more there are. Open a `batch`
 * around queries that belong together: they share that and see one state of the room. A mesh that
 * wasn't prepared is indexed by the first query that comes near it.
 */
export function createGeometryQueries(
  objects: readonly GeometryObject[],
  options?: IndexStoreOptions,
) {
  const indices = createIndexStore(options);
  const registry = createMeshRegistry(objects, ({ mesh }) => indices.drop(mesh));
  const descriptors = describeMeshes(registry);
  return Object.assign(new GeometryCounts(registry, indices), {
    ...createGeometryPreparation(registry, indices),
    ...createSurfaceScans(registry, indices),
    ...createClearance(registry, indices),
    ...createRayQueries(registry, indices),
    meshDescriptors: () => descriptors,
    batch: registry.batch,
    /** Grows with every mesh that moved or changed. Pin it before long work. */
    getRevision: registry.getRevision,
    verticalRange: createVerticalRange(registry),
  });
}
