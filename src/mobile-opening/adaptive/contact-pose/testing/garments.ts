/** Loose clothes, cut to the body that wears them; the sample people's lie close. */
import {
  BufferGeometry,
  Float32BufferAttribute,
  type Object3D,
  SkinnedMesh,
  Uint16BufferAttribute,
  Vector3,
} from "three";
import { humanoidBoneName, skinnedMeshes } from "../../../../lib/game/character/character-rig.ts";

interface Cut {
  /** Heights of the upper and lower seam above the hips, in metres. */
  from: number;
  to: number;
  /** Metres off the widest body within. */
  gap: number;
  /** Radians from the back to either side; π closes it in front. */
  sweep: number;
  /** Hangs from the hips like a board, and doesn't follow the legs. */
  isStiff?: boolean;
}

export const GARMENTS = {
  skirt: { from: 0.08, to: -0.32, gap: 0.02, sweep: Math.PI },
  "open coat": { from: 0.4, to: -0.4, gap: 0.035, sweep: 2.6 },
  "stiff coat-tail": { from: 0.1, to: -0.4, gap: 0.03, sweep: 1.1, isStiff: true },
} satisfies Record<string, Cut>;

const [ROWS, COLUMNS] = [16, 48];

/** Sews the garment into a person's model, which must be as it was loaded. */
export function dress(model: Object3D, { from, to, gap, sweep, isStiff }: Cut): void {
  const meshes = skinnedMeshes(model);
  const [{ skeleton, bindMatrix }] = meshes;
  const jointOf = (name: string) =>
    skeleton.bones.findIndex((bone) => humanoidBoneName(bone.name) === name);
  const placeOf = (joint: number) =>
    new Vector3().setFromMatrixPosition(skeleton.boneInverses[joint].clone().invert());
  const [hips, left, right] = ["Hips", "LeftUpLeg", "RightUpLeg"].map(jointOf);
  const middle = placeOf(left).lerp(placeOf(right), 0.5);

  const arms = new Set(
    skeleton.bones.flatMap((bone, joint) =>
      /Arm|Hand|Shoulder/.test(humanoidBoneName(bone.name)) ? [joint] : [],
    ),
  );
  const body = meshes.flatMap((mesh) => {
    const { position, skinIndex } = mesh.geometry.attributes;
    return Array.from({ length: position.count }, (_, at) => at)
      .filter((at) => !arms.has(skinIndex.getX(at)))
      .map((at) => new Vector3().fromBufferAttribute(position, at).applyMatrix4(mesh.bindMatrix));
  });
  /** A hull around the body at a height and below, so that the cloth hangs straight. */
  function radiusAt(height: number, angle: number): number {
    const near = body.filter(
      ({ y }) => y - middle.y < Math.max(height, -0.05) + 0.03 && y - middle.y > height - 0.03,
    );
    const reach = (towards: number) =>
      Math.max(
        ...near.map(
          ({ x, z }) => (x - middle.x) * Math.sin(towards) - (z - middle.z) * Math.cos(towards),
        ),
      );
    const turns = Array.from({ length: 9 }, (_, at) => (at - 4) * 0.3);
    return gap + Math.min(...turns.map((turn) => reach(angle + turn) / Math.cos(turn)));
  }

  const [positions, joints, weights, faces] = [[], [], [], []] as number[][];
  for (let row = 0; row <= ROWS; row += 1) {
    const height = from + ((to - from) * row) / ROWS;
    const follows = isStiff ? 0 : Math.min(1, Math.max(0, 0.05 - height) / 0.12);
    for (let column = 0; column <= COLUMNS; column += 1) {
      const angle = sweep * ((2 * column) / COLUMNS - 1);
      const radius = radiusAt(height, angle);
      const [x, z] = [radius * Math.sin(angle), -radius * Math.cos(angle)];
      positions.push(middle.x + x, middle.y + height, middle.z + z);
      const onLeft = Math.min(1, Math.max(0, 0.5 + (x / 0.1) * Math.sign(placeOf(left).x)));
      joints.push(hips, left, right, 0);
      weights.push(1 - follows, follows * onLeft, follows * (1 - onLeft), 0);
      if (!row || !column) continue;
      const corner = row * (COLUMNS + 1) + column;
      const above = corner - COLUMNS - 1;
      faces.push(above - 1, corner - 1, corner, above - 1, corner, above);
    }
  }
  const geometry = new BufferGeometry()
    .setAttribute("position", new Float32BufferAttribute(positions, 3))
    .setAttribute("skinIndex", new Uint16BufferAttribute(joints, 4))
    .setAttribute("skinWeight", new Float32BufferAttribute(weights, 4))
    .setIndex(faces);
  geometry.applyMatrix4(bindMatrix.clone().invert());
  geometry.computeVertexNormals();
  const cloth = new SkinnedMesh(geometry, meshes[0].material);
  cloth.name = "garment";
  meshes[0].parent!.add(cloth);
  cloth.position.copy(meshes[0].position);
  cloth.quaternion.copy(meshes[0].quaternion);
  cloth.scale.copy(meshes[0].scale);
  cloth.bind(skeleton, bindMatrix);
}
