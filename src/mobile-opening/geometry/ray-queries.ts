import {
  BackSide,
  Box3,
  DoubleSide,
  type Material,
  Matrix3,
  Mesh,
  Ray,
  Raycaster,
  Sphere,
  Triangle,
  Vector3,
} from "three";
import { visitRay } from "./indexing/box-tree.ts";
import type { IndexStore } from "./indexing/index-store.ts";
import type { MeshTriangleIndex } from "./indexing/triangle-index.ts";
import type { MeshEntry, MeshRegistry } from "./mesh-registry.ts";

/** A run of index entries that is drawn with one material. */
interface DrawnRange {
  start: number;
  end: number;
  material: Material;
}

/** What the renderer's picking goes through: groups, cut to the geometry's draw range. */
function drawnRanges({ geometry, material }: Mesh): DrawnRange[] {
  const { drawRange, groups, index, attributes } = geometry;
  const whole = { start: 0, count: Number.POSITIVE_INFINITY, materialIndex: 0 };
  const entries = (index ?? attributes.position).count;
  const ranges = (Array.isArray(material) ? groups : [whole]).map((group) => ({
    start: Math.max(group.start, drawRange.start),
    end: Math.min(entries, group.start + group.count, drawRange.start + drawRange.count),
    material: Array.isArray(material) ? material[group.materialIndex ?? 0] : material,
  }));
  const drawn = ranges.filter(({ start, end }) => start < end);
  if (drawn.some(({ material }) => !material)) {
    throw new TypeError("The target ray group has no material");
  }
  return drawn;
}

/**
 * The nearest hit that the renderer's own ray cast would report on a plain mesh, found through its
 * index. With `minNormalY`, only faces that look up more than that count.
 */
function pickedDistance(
  { mesh, matrix, data }: MeshTriangleIndex,
  ray: Ray,
  limit: number,
  minNormalY?: number,
): number | null {
  const { geometry } = mesh;
  const local = ray.clone().applyMatrix4(matrix.clone().invert());
  if (geometry.boundingBox && !local.intersectsBox(geometry.boundingBox)) return null;
  const ranges = drawnRanges(mesh);
  const toWorldNormal = new Matrix3().getNormalMatrix(matrix);
  const { a, b, c } = new Triangle();
  const point = new Vector3();
  const normal = new Vector3();
  let nearest = limit;
  let isFound = false;

  const vertexOf = (entry: number) => geometry.index?.getX(entry) ?? entry;

  function test(face: number, { material }: DrawnRange) {
    mesh.getVertexPosition(vertexOf(face * 3), a);
    mesh.getVertexPosition(vertexOf(face * 3 + 1), b);
    mesh.getVertexPosition(vertexOf(face * 3 + 2), c);
    const isMet =
      material.side === BackSide
        ? local.intersectTriangle(c, b, a, true, point)
        : local.intersectTriangle(a, b, c, material.side !== DoubleSide, point);
    if (!isMet) return;
    if (minNormalY !== undefined) {
      Triangle.getNormal(a, b, c, normal).applyNormalMatrix(toWorldNormal);
      if (!(normal.y > minNormalY)) return;
    }
    const distance = point.applyMatrix4(matrix).distanceTo(ray.origin);
    if (distance > nearest) return;
    nearest = distance;
    isFound = true;
  }

  visitRay(data, ray, limit, (first, end) => {
    for (const face of data.order.subarray(first, end)) {
      for (const range of ranges) {
        if (face * 3 >= range.start && face * 3 < range.end) test(face, range);
      }
    }
    return nearest;
  });
  return isFound ? nearest : null;
}

/** Whether only the renderer itself can tell what it would pick. */
function needsRenderer(mesh: Mesh): boolean {
  const { geometry, material } = mesh;
  const { index, attributes, groups, drawRange, morphAttributes } = geometry;
  const plain = Mesh.prototype as Mesh & { _computeIntersections: unknown };
  const own = mesh as typeof plain;
  const starts = Array.isArray(material)
    ? groups.map(({ start }) => Math.max(start, drawRange.start))
    : [drawRange.start];
  const determinant = mesh.matrixWorld.determinant();
  return (
    own.raycast !== plain.raycast ||
    own._computeIntersections !== plain._computeIntersections ||
    own.getVertexPosition !== plain.getVertexPosition ||
    own.getVertexAttribute !== plain.getVertexAttribute ||
    Boolean(morphAttributes.position) ||
    ((index ?? attributes.position)?.count ?? 0) % 3 !== 0 ||
    starts.some((start) => start % 3 !== 0) ||
    determinant === 0 ||
    !Number.isFinite(determinant)
  );
}

function pickWithRenderer(meshes: Mesh[], ray: Ray, far: number, minNormalY?: number) {
  const raycaster = new Raycaster(ray.origin, ray.direction, 0, far);
  const toWorldNormal = new Matrix3();
  const hit = raycaster.intersectObjects(meshes, false).find(({ object, face }) => {
    if (minNormalY === undefined) return true;
    toWorldNormal.getNormalMatrix(object.matrixWorld);
    return face && face.normal.clone().applyNormalMatrix(toWorldNormal).y > minNormalY;
  });
  return hit && meshes.includes(hit.object as Mesh) ? hit.distance : null;
}

/** Straight rays through a room. Distances are metres from the ray's origin. */
export function createRayQueries(registry: MeshRegistry, indices: IndexStore) {
  const sphere = new Sphere();
  const entryPoint = new Vector3();
  const { layers } = new Raycaster();

  /** Whether the renderer would look at the mesh's triangles at all. */
  function isInSight(
    { geometry, material, matrixWorld, layers: own }: Mesh,
    ray: Ray,
    far: number,
  ) {
    if (!own.test(layers) || !material || !geometry.attributes.position) return false;
    if (!geometry.boundingSphere) geometry.computeBoundingSphere();
    sphere.copy(geometry.boundingSphere!).applyMatrix4(matrixWorld);
    if (sphere.containsPoint(ray.origin)) return true;
    return (
      ray.intersectSphere(sphere, entryPoint) !== null && entryPoint.distanceTo(ray.origin) <= far
    );
  }

  function targetOf(meshKey: string): MeshEntry {
    const entry = registry.find(meshKey);
    if (!entry) throw new RangeError("Unknown target ray mesh key");
    return entry;
  }

  return {
    /** How far the way from `origin` to `desired` is free, or null if all of it is; both faces count. */
    rayDistance(origin: Vector3, desired: Vector3, objectId?: string): number | null {
      const length = origin.distanceTo(desired);
      if (!Number.isFinite(length) || length < 1e-8) return null;
      const ray = new Ray(origin, new Vector3().subVectors(desired, origin).normalize());
      const path = new Box3().setFromPoints([origin, desired]).expandByScalar(0.000001);
      return registry.batch(() => {
        let nearest: number | null = null;
        for (const entry of registry.nearby(path)) {
          if (objectId !== undefined && entry.object.id !== objectId) continue;
          const limit: number = nearest ?? length + 0.000001;
          nearest = indices.indexOf(entry).rayDistance(ray, limit) ?? nearest;
        }
        return nearest;
      });
    },

    /**
     * What the renderer's picking would hit first among some meshes: their materials' sides, layers
     * and drawn parts count.
     */
    targetRayDistance(
      origin: Vector3,
      desired: Vector3,
      meshKeys: readonly string[],
      far = origin.distanceTo(desired),
      minNormalY?: number,
    ): number | null {
      if (!Array.isArray(meshKeys)) throw new TypeError("Target ray mesh keys must be an array");
      if (minNormalY !== undefined && !(minNormalY >= -1 && minNormalY <= 1)) {
        throw new RangeError("Invalid target ray normal threshold");
      }
      const targets = meshKeys.map(targetOf);
      const isValid = [...origin, ...desired].every(Number.isFinite) && far >= 0;
      if (!isValid || origin.distanceToSquared(desired) < 1e-16) return null;
      const ray = new Ray(origin, new Vector3().subVectors(desired, origin).normalize());
      return registry.batch(() => {
        for (const entry of targets) registry.refresh(entry);
        const meshes = targets.map(({ mesh }) => mesh);
        if (meshes.some(needsRenderer)) return pickWithRenderer(meshes, ray, far, minNormalY);
        let nearest: number | null = null;
        for (const entry of targets) {
          if (!isInSight(entry.mesh, ray, far)) continue;
          const index = indices.indexOf(entry);
          nearest = pickedDistance(index, ray, nearest ?? far, minNormalY) ?? nearest;
        }
        return nearest;
      });
    },
  };
}
