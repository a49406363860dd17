/** Measuring a body from a thinned-out set of its posed vertices. */
import { type Object3D, type SkinnedMesh, Vector3 } from "three";
import { type HumanoidBones, nodesOf, skinnedMeshes } from "./character-rig.ts";

/** What measuring needs of a `Character`. */
export interface MeasuredActor {
  root: Object3D;
  model: Object3D;
  bones: HumanoidBones;
  height?: number;
}

/** With fewer samples than this a measure takes its fallback. */
export const MIN_SAMPLES = 12;

export function percentile(values: readonly number[], share: number, fallback: number): number {
  if (values.length < MIN_SAMPLES) return fallback;
  return Float64Array.from(values).sort()[Math.floor((values.length - 1) * share)];
}

/** A bone and all below it; nothing for a missing one. */
export const subtreeOf = (bone?: Object3D): Set<Object3D> => new Set(bone && nodesOf(bone));

export const bonesNamed = (bones: HumanoidBones, names: readonly string[]): Set<Object3D> =>
  new Set(names.flatMap((name) => bones[name] ?? []));

export interface SkinSample {
  mesh: SkinnedMesh;
  /** Its number in the mesh. */
  vertex: number;
  /** The share of the vertex's skin weights that lies on these bones. */
  weightOn(bones: ReadonlySet<Object3D>): number;
  /** Where it is in the present pose, in root coordinates. */
  position(): Vector3;
}

/** At most about `perMesh` vertices of every skinned mesh. World matrices must be up to date. */
export function* skinSamples(
  { root, model }: MeasuredActor,
  perMesh: number,
): Iterable<SkinSample> {
  const toRoot = root.matrixWorld.clone().invert();
  for (const mesh of skinnedMeshes(model)) {
    const { position, skinIndex, skinWeight } = mesh.geometry.attributes;
    if (!position || !skinIndex || !skinWeight) continue;
    mesh.skeleton.update();
    const meshToRoot = mesh.matrixWorld.clone().premultiply(toRoot);
    const stride = Math.max(1, Math.ceil(position.count / perMesh));
    for (let vertex = 0; vertex < position.count; vertex += stride) {
      yield {
        mesh,
        vertex,
        weightOn(bones) {
          let weight = 0;
          for (let slot = 0; slot < 4; slot += 1) {
            const bone = mesh.skeleton.bones[skinIndex.getComponent(vertex, slot)];
            if (bones.has(bone)) weight += skinWeight.getComponent(vertex, slot);
          }
          return weight;
        },
        position: () => mesh.getVertexPosition(vertex, new Vector3()).applyMatrix4(meshToRoot),
      };
    }
  }
}
