/** Lines of sight over exactly the triangles that the renderer draws. */
import { type Material, Mesh, type Object3D, Raycaster, type Vector3 } from "three";
import type { GeometryQueries } from "../../geometry/presence-geometry-runtime.ts";
import { roomMeshes } from "../../geometry/room-meshes.ts";
import type { RoomCutaway } from "../../room-files/room-manifest.ts";
import { isShownFrom } from "../../scene/static-room.ts";

interface DrawRange {
  /** Positions in the index, or among the vertices. */
  start: number;
  end: number;
  materialIndex: number;
  rendered: boolean;
}

export interface ContactDrawState {
  mesh: Mesh;
  ranges: DrawRange[];
  shown: boolean;
  partial: boolean;
  vertices: Map<number, boolean>;
}

export const materialRendered = (material: Material | undefined) =>
  material?.visible === true && !(material.transparent && material.opacity <= 0);

export function renderDrawState(mesh: Mesh): ContactDrawState {
  const { index, attributes, groups, drawRange } = mesh.geometry;
  const { count } = index ?? attributes.position;
  const materials = [mesh.material].flat();
  const parts = Array.isArray(mesh.material) ? groups : [{ start: 0, count, materialIndex: 0 }];
  const ranges = parts.flatMap(({ materialIndex = 0, ...group }) => {
    const start = Math.max(0, drawRange.start, group.start);
    const end = Math.min(count, drawRange.start + drawRange.count, group.start + group.count);
    if (![start, end].every(Number.isSafeInteger))
      throw new Error("Contact draw range unavailable");
    const rendered = materialRendered(materials[materialIndex]);
    return end - start < 3 ? [] : [{ start, end, materialIndex, rendered }];
  });
  const shown = ranges.some(({ rendered }) => rendered);
  const partial = ranges.some(({ rendered }) => !rendered);
  return { mesh, ranges, shown, partial, vertices: new Map() };
}

/** Whether a drawn triangle has this vertex. */
export function drawnVertex({ mesh, ranges, vertices }: ContactDrawState, vertex: number): boolean {
  const { index } = mesh.geometry;
  const holds = ({ start, end, rendered }: DrawRange) => {
    const last = rendered ? end - ((end - start) % 3) : start;
    for (let at = start; at < last; at += 1) if ((index?.getX(at) ?? at) === vertex) return true;
    return false;
  };
  if (!vertices.has(vertex)) vertices.set(vertex, ranges.some(holds));
  return vertices.get(vertex) === true;
}

function partialHit({ mesh, ranges }: ContactDrawState, ray: Raycaster): number | undefined {
  if (mesh.raycast !== Mesh.prototype.raycast)
    throw new Error("Contact custom draw ray unavailable");
  return ray.intersectObject(mesh, false).find(({ object, face, distance }) => {
    if (object !== mesh || !face || !Number.isFinite(distance)) {
      throw new Error("Contact draw witness unavailable");
    }
    return ranges.some((range) => range.rendered && range.materialIndex === face.materialIndex);
  })?.distance;
}

/** Throws when what is drawn can't be told exactly. */
export function createRenderedSight(
  root: Object3D,
  geometry: GeometryQueries,
  cutaway?: RoomCutaway,
) {
  const meshes = new Map(roomMeshes(root).map((mesh) => [mesh.uuid, mesh]));
  const states = geometry.meshDescriptors().map(({ meshKey }) => {
    const mesh = meshes.get(meshKey);
    if (!mesh) throw new Error("Contact rendered source changed");
    return renderDrawState(mesh);
  });

  /** What tells how far the way from this eye towards a point is free, up to a limit. */
  return (eye: Vector3, without: readonly Object3D[] = []) => {
    const drawn = states.filter(
      ({ mesh, shown }) => shown && !without.includes(mesh) && isShownFrom(mesh, eye, cutaway),
    );
    const whole = drawn.filter(({ partial }) => !partial).map(({ mesh }) => mesh.uuid);
    const partly = drawn.filter(({ partial }) => partial);
    return (point: Vector3, limit: number): number | undefined => {
      let nearest = geometry.targetRayDistance(eye, point, whole, limit) ?? undefined;
      for (const state of partly) {
        const ray = new Raycaster(eye, point.clone().sub(eye).normalize(), 0, nearest ?? limit);
        nearest = partialHit(state, ray) ?? nearest;
      }
      return nearest;
    };
  };
}
