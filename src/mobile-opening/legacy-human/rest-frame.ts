/** An actor's neutral pose in the frame of its root, whatever pose it shows. */
import { Matrix4, Mesh, type Object3D, type SkinnedMesh, Vector3 } from "three";
import { attributeVersion } from "../../lib/attribute-version.ts";
import type { Character } from "../../lib/game/character/character.ts";
import { skinnedMeshes } from "../../lib/game/character/character-rig.ts";
import { pinActor } from "./actor-pin.ts";
import { liesUnder } from "./transfers/pose-structure.ts";

/** A node's rest transform against the root. The matrices are kept: don't change them. */
export type RestFrame = (node: Object3D) => Matrix4;

export function createRestFrame({ root, rest }: Character): RestFrame {
  const known = new Map<Object3D, Matrix4>();
  function localMatrix(node: Object3D): Matrix4 {
    if (!rest.has(node) && !node.matrixAutoUpdate) return node.matrix.clone();
    const { position, quaternion, scale } = rest.get(node) ?? node;
    return new Matrix4().compose(position, quaternion, scale);
  }
  return function matrixOf(node): Matrix4 {
    let matrix = known.get(node);
    if (matrix) return matrix;
    const parent = node === root ? null : node.parent;
    matrix = parent ? localMatrix(node).premultiply(matrixOf(parent)) : new Matrix4();
    known.set(node, matrix);
    return matrix;
  };
}

export interface RestVertex {
  mesh: SkinnedMesh;
  index: number;
  point: Vector3;
  /** Where each of its bones would carry it alone; `point` is their weighted sum. */
  influences: { bone: Object3D; weight: number; point: Vector3 }[];
}

/** At most `perMesh` evenly spread vertices of every mesh that the actor's own bones move. */
export function* restVertices(
  character: Character,
  perMesh: number,
  matrixOf = createRestFrame(character),
): Iterable<RestVertex> {
  for (const mesh of skinnedMeshes(character.root)) {
    const { position, skinIndex, skinWeight } = mesh.geometry.attributes;
    if (!position || !skinIndex || !skinWeight) continue;
    const { bones, boneInverses } = mesh.skeleton;
    if (!bones.every((bone) => liesUnder(bone, character.root))) continue;
    const toRoot = new Matrix4();
    if (mesh.bindMode === "detached") toRoot.copy(matrixOf(mesh)).multiply(mesh.bindMatrixInverse);
    const skinning = bones.map((bone, at) =>
      toRoot.clone().multiply(matrixOf(bone)).multiply(boneInverses[at]).multiply(mesh.bindMatrix),
    );
    // The skinned mesh itself would answer with its present pose.
    const morphed = new Mesh(mesh.geometry, mesh.material);
    morphed.morphTargetInfluences = mesh.morphTargetInfluences;
    const stride = Math.max(1, Math.ceil(position.count / perMesh));
    for (let index = 0; index < position.count; index += stride) {
      const unskinned = morphed.getVertexPosition(index, new Vector3());
      const vertex: RestVertex = { mesh, index, point: new Vector3(), influences: [] };
      for (let slot = 0; slot < 4; slot += 1) {
        const joint = skinIndex.getComponent(index, slot);
        const weight = skinWeight.getComponent(index, slot);
        if (!(weight > 0) || !bones[joint]) continue;
        const point = unskinned.clone().applyMatrix4(skinning[joint]);
        vertex.influences.push({ bone: bones[joint], weight, point });
        vertex.point.addScaledVector(point, weight);
      }
      yield vertex;
    }
  }
}

function skinInputs({ root, rest }: Character): unknown[] {
  const meshes = skinnedMeshes(root).flatMap(({ geometry, skeleton, bindMode, bindMatrix }) => {
    const { position, skinIndex, skinWeight } = geometry.attributes;
    const attributes = [position, skinIndex, skinWeight].filter(Boolean);
    const matrices = [bindMatrix, ...skeleton.boneInverses].flatMap(({ elements }) => elements);
    const versions = attributes.map(attributeVersion);
    return [skeleton, bindMode, ...skeleton.bones, ...attributes, ...versions, ...matrices];
  });
  const pose = [...rest].flatMap(([bone, { position, quaternion, scale }]) => [
    bone,
    ...position,
    ...quaternion,
    ...scale,
  ]);
  return [...meshes, ...pose];
}

/** A test that holds while the actor keeps its skin, skeleton and rest pose. Not for every frame. */
export function pinRestSkin(character: Character): () => boolean {
  const isActor = pinActor(character);
  const pinned = skinInputs(character);
  return () => {
    if (!isActor()) return false;
    const inputs = skinInputs(character);
    return inputs.length === pinned.length && inputs.every((input, at) => input === pinned[at]);
  };
}
