/** An actor's whole skin in its present pose, in typed buffers that are reused. */
import {
  Box3,
  type BufferGeometry,
  type Mesh,
  type Object3D,
  type SkinnedMesh,
  Vector3,
} from "three";
import { isCharacterMesh, nodesOf } from "../../../lib/game/character/character-rig.ts";
import { updateWorld } from "../../../lib/game/character/rig-space.ts";
import { bonesNamed, type MeasuredActor } from "../../../lib/game/character/skin-samples.ts";
import { posedSkin } from "../../../lib/game/posed-skin.ts";
import type { Triple } from "../../../lib/numbers.ts";
import { CORE_BONES, CORE_WEIGHT } from "./presence-collision-policy.ts";

export interface SkinVertex {
  /** In the world. */
  position: Triple;
  /** The mesh's name. */
  mesh: string;
  meshId: string;
  index: number;
}

/** Vertices that stay close together in every pose, so that one box rules them all out. */
export interface SkinPatch {
  mesh: Mesh;
  vertices: Uint32Array;
  /** World x, y and z of all vertices of the mesh. */
  positions: Float64Array;
  /** For all vertices of the mesh, 1 on trunk and head. */
  isCore: Uint8Array;
  bounds: Box3;
}

/** Patches along the longest side of a mesh; about a palm's width on a whole body. */
const CELLS = 20;

const point = new Vector3();
const patchesOf = new WeakMap<BufferGeometry, Uint32Array[]>();

/** For each vertex, the share of its skin weights that lies on these bones. */
export function weightOnBones(mesh: Mesh, bones: ReadonlySet<Object3D>): Float32Array {
  const { position, skinIndex, skinWeight } = mesh.geometry.attributes;
  const weights = new Float32Array(position?.count ?? 0);
  const counts = (mesh as SkinnedMesh).skeleton?.bones.map((bone) => bones.has(bone));
  if (!counts || !skinIndex || !skinWeight) return weights;
  for (let vertex = 0; vertex < weights.length; vertex += 1) {
    for (let slot = 0; slot < 4; slot += 1) {
      if (counts[skinIndex.getComponent(vertex, slot)]) {
        weights[vertex] += skinWeight.getComponent(vertex, slot);
      }
    }
  }
  return weights;
}

/** Sorts the vertices by their first bone and by where they were bound. */
function groupVertices({ geometry }: Mesh): Uint32Array[] {
  const known = patchesOf.get(geometry);
  if (known) return known;
  const { position, skinIndex } = geometry.attributes;
  if (!geometry.boundingBox) geometry.computeBoundingBox();
  const { min } = geometry.boundingBox!;
  const cell = Math.max(...geometry.boundingBox!.getSize(point), 1e-9) / CELLS;
  const groups = new Map<number, number[]>();
  for (let vertex = 0; vertex < position.count; vertex += 1) {
    const { x, y, z } = point.fromBufferAttribute(position, vertex).sub(min).divideScalar(cell);
    const key = ((skinIndex?.getX(vertex) ?? 0) << 15) | (x << 10) | (y << 5) | z;
    const group = groups.get(key);
    if (group) group.push(vertex);
    else groups.set(key, [vertex]);
  }
  const patches = Array.from(groups.values(), (group) => Uint32Array.from(group));
  patchesOf.set(geometry, patches);
  return patches;
}

export const skinVertex = ({ mesh, positions }: SkinPatch, index: number): SkinVertex => ({
  position: [positions[3 * index], positions[3 * index + 1], positions[3 * index + 2]],
  mesh: mesh.name,
  meshId: mesh.uuid,
  index,
});

export function createSkinSampler({ root, model, bones }: MeasuredActor) {
  const core = bonesNamed(bones, CORE_BONES);
  const meshes = nodesOf(model)
    .filter(isCharacterMesh)
    .filter(({ geometry }) => geometry.attributes.position?.count > 0)
    .map((mesh) => {
      const isCore = Uint8Array.from(weightOnBones(mesh, core), (w) => Number(w >= CORE_WEIGHT));
      const whole = { mesh, isCore, positions: new Float64Array(3 * isCore.length) };
      const patches = groupVertices(mesh).map((vertices) => ({
        ...whole,
        vertices,
        bounds: new Box3(),
      }));
      return { ...whole, patches };
    });
  const patches: readonly SkinPatch[] = meshes.flatMap((mesh) => mesh.patches);
  const bounds = new Box3();

  /** Skins every vertex. Answers their world box, which isn't finite if one of them isn't. */
  function pose(): Box3 {
    updateWorld(root);
    bounds.makeEmpty();
    for (const { mesh, positions, patches } of meshes) {
      (mesh as SkinnedMesh).skeleton?.update();
      const { locate } = posedSkin(mesh as SkinnedMesh);
      for (const patch of patches) {
        const { min, max } = patch.bounds.makeEmpty();
        for (const vertex of patch.vertices) {
          const { x, y, z } = locate(vertex, point);
          // The vectors' own methods serve every kind of array and vector, which makes them slow here.
          positions[3 * vertex] = x;
          positions[3 * vertex + 1] = y;
          positions[3 * vertex + 2] = z;
          min.x = Math.min(min.x, x);
          min.y = Math.min(min.y, y);
          min.z = Math.min(min.z, z);
          max.x = Math.max(max.x, x);
          max.y = Math.max(max.y, y);
          max.z = Math.max(max.z, z);
        }
        bounds.union(patch.bounds);
      }
    }
    return bounds;
  }

  return {
    totalVertices: meshes.reduce((sum, { isCore }) => sum + isCore.length, 0),
    coreVertices: meshes.reduce((sum, { isCore }) => isCore.reduce((n, one) => n + one, sum), 0),
    /** As of the last `pose`. */
    patches,
    pose,
    /** A record for every vertex; too slow for each frame. */
    snapshot(): SkinVertex[] {
      pose();
      return meshes.flatMap(({ isCore, patches: [any] }) =>
        Array.from(isCore, (_, index) => skinVertex(any, index)),
      );
    },
  };
}
