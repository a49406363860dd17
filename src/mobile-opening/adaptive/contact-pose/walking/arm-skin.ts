/** The skin of a forearm and its hand, and a box around it that is found without skinning a vertex. */
import { Box3, Matrix4, type Object3D, type SkinnedMesh, Vector3 } from "three";
import { skinnedMeshes } from "../../../../lib/game/character/character-rig.ts";
import { subtreeOf } from "../../../../lib/game/character/skin-samples.ts";
import { weightOnBones } from "../../../body/pose/body-skin.ts";

type Morph = SkinnedMesh["geometry"]["attributes"][string];

/** Bind-space boxes by joint, and the range of the vertices' summed weights. */
interface JointBoxes {
  boxes: Map<number, Box3>;
  sums: [least: number, most: number];
}

export interface ArmMesh {
  mesh: SkinnedMesh;
  vertices: number[];
  morphs: readonly Morph[];
  /** The morphs that move any of the vertices. */
  relevant: number[];
  cached?: { influences: number[]; joints: JointBoxes | null };
}

const morphsOf = ({ geometry }: SkinnedMesh): Morph[] => geometry.morphAttributes.position ?? [];

function displacement({ geometry }: SkinnedMesh, morph: Morph, vertex: number): Vector3 {
  const moved = new Vector3().fromBufferAttribute(morph, vertex);
  if (geometry.morphTargetsRelative) return moved;
  return moved.sub(new Vector3().fromBufferAttribute(geometry.attributes.position, vertex));
}

export function collectArmSkin(model: Object3D, forearm: Object3D): ArmMesh[] {
  return skinnedMeshes(model).flatMap((mesh) => {
    const weights = weightOnBones(mesh, subtreeOf(forearm));
    const vertices = [...weights.keys()].filter((vertex) => weights[vertex] > 0);
    const morphs = [...morphsOf(mesh)];
    const moves = (at: number) =>
      vertices.some((vertex) => displacement(mesh, morphs[at], vertex).lengthSq() > 0);
    return vertices.length
      ? { mesh, vertices, morphs, relevant: [...morphs.keys()].filter(moves) }
      : [];
  });
}

export function hasItsMorphs({ mesh, morphs }: ArmMesh): boolean {
  const present = morphsOf(mesh);
  return present.length === morphs.length && present.every((morph, at) => morph === morphs[at]);
}

function measureJoints(
  { mesh, vertices, morphs, relevant }: ArmMesh,
  influences: number[],
): JointBoxes | null {
  const { position, skinIndex, skinWeight } = mesh.geometry.attributes;
  const { bones, boneInverses } = mesh.skeleton;
  const boxes = new Map<number, Box3>();
  const point = new Vector3();
  let [least, most] = [Infinity, 0];
  for (const vertex of vertices) {
    point.fromBufferAttribute(position, vertex);
    for (const [at, morph] of relevant.entries()) {
      point.addScaledVector(displacement(mesh, morphs[morph], vertex), influences[at]);
    }
    point.applyMatrix4(mesh.bindMatrix);
    let sum = 0;
    for (let slot = 0; slot < 4; slot += 1) {
      const [joint, weight] = [
        skinIndex.getComponent(vertex, slot),
        skinWeight.getComponent(vertex, slot),
      ];
      if (weight === 0) continue;
      if (!(weight > 0) || !bones[joint] || !boneInverses[joint]) return null;
      boxes.set(joint, (boxes.get(joint) ?? new Box3()).expandByPoint(point));
      sum += weight;
    }
    [least, most] = [Math.min(least, sum), Math.max(most, sum)];
  }
  return least > 0 && Number.isFinite(most) ? { boxes, sums: [least, most] } : null;
}

function jointBoxes(row: ArmMesh): JointBoxes | null {
  const influences = row.relevant.map((morph) => row.mesh.morphTargetInfluences?.[morph] ?? 0);
  if (!influences.every(Number.isFinite)) return null;
  if (!row.cached?.influences.every((influence, at) => influence === influences[at])) {
    row.cached = { influences, joints: measureJoints(row, influences) };
  }
  return row.cached.joints;
}

/** A world box that all the skin lies in; null if none can be told. World matrices must be up to date. */
export function broadBox(rows: readonly ArmMesh[]): Box3 | null {
  const all = new Box3();
  const matrix = new Matrix4();
  for (const row of rows) {
    const joints = jointBoxes(row);
    if (!joints) return null;
    const { skeleton, matrixWorld, bindMatrixInverse } = row.mesh;
    const posed = new Box3();
    for (const [joint, box] of joints.boxes) {
      matrix.multiplyMatrices(skeleton.bones[joint].matrixWorld, skeleton.boneInverses[joint]);
      posed.union(box.clone().applyMatrix4(matrix));
    }
    // Weights that don't add up to 1 scale a vertex.
    const corners = joints.sums.flatMap((sum) =>
      [posed.min, posed.max].map((corner) => corner.clone().multiplyScalar(sum)),
    );
    all.union(
      posed
        .setFromPoints(corners)
        .applyMatrix4(matrix.multiplyMatrices(matrixWorld, bindMatrixInverse)),
    );
  }
  const largest = Math.max(1, ...[...all.min, ...all.max].map(Math.abs));
  return all.expandByScalar(32 * Number.EPSILON * largest);
}
