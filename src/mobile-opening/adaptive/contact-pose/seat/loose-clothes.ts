/**
 * Tells the body from clothes that hang off it, such as a skirt or a coat's tail. Furniture may go
 * through those, and they bear nothing. Skin weights can't tell: a skirt follows the thighs, too.
 */
import {
  Box3,
  BufferGeometry,
  Float32BufferAttribute,
  Line3,
  Matrix4,
  Mesh,
  Ray,
  type SkinnedMesh,
  Vector3,
} from "three";
import { SIDES, skinnedMeshes } from "../../../../lib/game/character/character-rig.ts";
import { updateWorld } from "../../../../lib/game/character/rig-space.ts";
import type { MeasuredActor } from "../../../../lib/game/character/skin-samples.ts";
import { posedSkin } from "../../../../lib/game/posed-skin.ts";
import { worldPoint } from "../../../body/two-bone.ts";
import { finish, MeshTriangleIndex } from "../../../geometry/presence-geometry-runtime.ts";

/** Cloth that lies closer than this on the body counts as body; metres. */
const LAYER = 0.01;

/** The mesh's triangles where its pose has them. */
function indexSkin(mesh: SkinnedMesh): MeshTriangleIndex {
  const { attributes, index } = mesh.geometry;
  const positions = new Float32Array(3 * attributes.position.count);
  const [skin, point] = [posedSkin(mesh), new Vector3()];
  for (let vertex = 0; vertex < attributes.position.count; vertex += 1) {
    skin.locate(vertex, point).toArray(positions, 3 * vertex);
  }
  const posed = new BufferGeometry().setIndex(index);
  posed.setAttribute("position", new Float32BufferAttribute(positions, 3));
  return finish(MeshTriangleIndex.buildSteps(new Mesh(posed), new Matrix4(), true));
}

/**
 * Whether the outside of something worn beneath, or of the body itself, lies between a vertex and the
 * nearest bone of trunk and legs. Never above the neck, and of arms and feet the answer means nothing.
 * The actor must stand in its neutral pose.
 */
export function findLooseClothes(actor: MeasuredActor): (at: Vector3) => boolean {
  const { root, model, bones } = actor;
  updateWorld(root);
  const skeleton = [
    ["Hips", "Neck"],
    ["LeftUpLeg", "RightUpLeg"],
    ...SIDES.flatMap((side) => [
      [`${side}UpLeg`, `${side}Leg`],
      [`${side}Leg`, `${side}Foot`],
    ]),
  ].flatMap(([from, to]) => {
    const [start, end] = [bones[from], bones[to]];
    return start && end ? [new Line3(worldPoint(start), worldPoint(end))] : [];
  });
  const indices = skinnedMeshes(model).map((mesh) => {
    mesh.skeleton.update();
    return indexSkin(mesh);
  });
  const [ray, region, normal] = [new Ray(), new Box3(), new Vector3()];
  const [inside, nearest] = [new Vector3(), new Vector3()];

  const top = bones.Neck ? worldPoint(bones.Neck).y : Infinity;

  return (point) => {
    if (point.y > top) return false;
    let depth = Infinity;
    for (const bone of skeleton) {
      const distance = bone.closestPointToPoint(point, true, inside).distanceTo(point);
      if (distance < depth) {
        depth = distance;
        nearest.copy(inside);
      }
    }
    if (!(depth > LAYER && depth < Infinity)) return false;
    ray.set(point, nearest.clone().sub(point).divideScalar(depth));
    region.makeEmpty().expandByPoint(point).expandByPoint(nearest);
    const isOutside: Parameters<MeshTriangleIndex["crossings"]>[2] = (distance, triangle) =>
      distance > LAYER && distance < depth && triangle.getNormal(normal).dot(ray.direction) < 0;
    return indices.some((index) => index.crossings(region, ray, isOutside));
  };
}
