import type { Mesh, Object3D, SkinnedMesh } from "three";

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
