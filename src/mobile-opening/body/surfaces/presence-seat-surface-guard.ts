/** Rays through the triangles of one piece, and the layers of a seat that could bear a pelvis. */
import { type Box3, type Mesh, type Quaternion, Ray, Vector3 } from "three";
import type { Triple } from "../../../lib/numbers.ts";
import {
  findCompletedIndex,
  finish,
  geometryIndexSignature,
  type IndexSignature,
  MeshTriangleIndex,
  sameIndexSignature,
} from "../../geometry/presence-geometry-runtime.ts";
import {
  COVER_NORMAL_Y,
  type FurnitureContactSurface,
  LOAD_NORMAL_Y,
} from "./furniture-contact-surface.ts";
import { measureContactFootprint } from "./presence-contact-pose.ts";

/** A contact surface, or a neighbour that a body must keep out of. */
export interface Solid {
  readonly nodes: readonly Mesh[];
  bounds(): Box3;
  isCurrent?(): boolean;
}

export interface SeatIndexQuery {
  /** Builds the triangle indices in short steps, so that the first ray needn't. */
  prepareSteps(options?: {
    current?: () => boolean;
  }): Generator<
    { stage: "seat-surface-index"; meshKey: string },
    { status: "prepared" } | { status: "blocked"; reason: string }
  >;
  /** The first face along a ray of unit direction, whichever way it looks. */
  raycast(
    origin: Vector3,
    direction: Vector3,
    maxDistance: number,
  ): { position: Triple; normal: Triple } | null;
  /** The indices of the meshes as they stand now. */
  indices(): MeshTriangleIndex[];
}

const known = new WeakMap<Mesh, { signature: IndexSignature; index: MeshTriangleIndex }>();

function* indexSteps(mesh: Mesh): Generator<void, MeshTriangleIndex> {
  const signature = geometryIndexSignature(mesh);
  const kept = known.get(mesh);
  const isUnmoved = kept?.index.matrix.equals(mesh.matrixWorld);
  if (kept && isUnmoved && sameIndexSignature(kept.signature, signature)) return kept.index;
  const matrix = mesh.matrixWorld.clone();
  const completed = findCompletedIndex(mesh, matrix);
  const index = completed
    ? new MeshTriangleIndex(mesh, matrix, completed)
    : yield* MeshTriangleIndex.buildSteps(mesh, matrix, false);
  known.set(mesh, { signature, index });
  return index;
}

export function getSeatSurfaceQuery(solid: Solid | null | undefined): SeatIndexQuery | null {
  const meshes = solid?.nodes.filter(({ geometry }) => geometry.attributes.position);
  if (!solid || !meshes?.length) return null;
  const placed = (mesh: Mesh) => {
    mesh.updateWorldMatrix(true, false);
    return mesh;
  };
  const indices = () => meshes.map((mesh) => finish(indexSteps(placed(mesh))));
  return {
    indices,
    *prepareSteps({ current = () => true } = {}) {
      for (const mesh of meshes) {
        for (const _ of indexSteps(placed(mesh))) {
          yield { stage: "seat-surface-index", meshKey: mesh.uuid };
          if (!current() || solid.isCurrent?.() === false) {
            return { status: "blocked", reason: "seat-surface-index-source-changed" };
          }
        }
      }
      return { status: "prepared" };
    },
    raycast(origin, direction, maxDistance) {
      const ray = new Ray(origin, direction);
      const [first] = indices()
        .flatMap((index) => {
          const hit = index.nearest(ray, maxDistance);
          return hit ? [{ ...hit, index }] : [];
        })
        .sort((a, b) => a.distance - b.distance);
      if (!first) return null;
      return {
        position: ray.at(first.distance, new Vector3()).toArray(),
        normal: first.index.surfaceNormal(first.face, new Vector3()).toArray(),
      };
    },
  };
}

export interface SeatLayer {
  /** "covered": more of the seat lies on it. "broken": it has an edge or a step under the pelvis. */
  status: "candidate" | "covered" | "broken";
  /** Its height under the middle of the pelvis. */
  reference: number;
}

export interface PelvisFootprint {
  centre: Vector3;
  quaternion: Quaternion;
  halfWidth: number;
  halfDepth: number;
  /** The height near which the seat is expected. */
  reference: number;
}

/** How uneven a flat seat may be under a pelvis; metres. */
const LAYER_DEVIATION = 0.03;
const COVER_GAP = 0.006;

/** The upward faces under a pelvis, highest first. */
export function enumerateSeatSurfaceLayers(
  surface: FurnitureContactSurface | null | undefined,
  { centre, quaternion, halfWidth, halfDepth, reference }: PelvisFootprint,
): { candidates: SeatLayer[] } {
  if (!surface) return { candidates: [] };
  const footprint = { minX: -halfWidth, maxX: halfWidth, minZ: -halfDepth, maxZ: halfDepth };
  const statusAt = (y: number): SeatLayer["status"] => {
    const layer = { reference: y, maxRise: 0.001, minDrop: 0.001, minNormalY: LOAD_NORMAL_Y };
    const options = { ...layer, maxDeviation: LAYER_DEVIATION };
    const patch = measureContactFootprint(surface, centre, quaternion, footprint, options);
    if (!patch) return "broken";
    const isCovered = patch.samples.some(({ point: [x, height, z] }) => {
      const top = surface.sample(x, z, { reference: height, minNormalY: COVER_NORMAL_Y });
      return top !== null && top.y > height + COVER_GAP;
    });
    return isCovered ? "covered" : "candidate";
  };
  return surface.batch(() => ({
    candidates: surface
      .hits(centre.x, centre.z, { reference, minNormalY: LOAD_NORMAL_Y })
      .map(({ y }) => ({ status: statusAt(y), reference: y })),
  }));
}
