/** How a posed body lies among things: by its joints, and by its skin as it is drawn. */
import { type Object3D, type SkinnedMesh, Vector3 } from "three";
import { type Crossing, firstCrossing, type Solid } from "./solids.ts";

export interface Body {
  root: Pick<Object3D, "getObjectsByProperty" | "updateMatrixWorld">;
  bones: Record<string, { getWorldPosition(target: Vector3): Vector3 } | undefined>;
}

export const jointOf = ({ bones }: Body, name: string) =>
  bones[name]!.getWorldPosition(new Vector3());

/** The limbs whose skin is tested, each with the joint at its other end. Arms may sink into cushions. */
const LIMBS: Readonly<Record<string, string>> = {
  Hips: "Spine",
  Spine: "Spine1",
  Spine1: "Spine2",
  Spine2: "Neck",
  Head: "Head",
  LeftUpLeg: "LeftLeg",
  RightUpLeg: "RightLeg",
  LeftLeg: "LeftFoot",
  RightLeg: "RightFoot",
};
/** Every so many vertices are tested. */
const STRIDE = 23;

export interface Sinking {
  /** How far the skin lies behind a surface; metres. */
  depth: number;
  owner: string;
  limb: string;
}

/** The nearest point of the limb's axis. */
function onAxis(from: Vector3, to: Vector3, skin: Vector3): Vector3 {
  const axis = to.clone().sub(from);
  const along = skin.clone().sub(from).dot(axis) / (axis.lengthSq() || 1);
  return from.clone().addScaledVector(axis, Math.max(0, Math.min(1, along)));
}

/** How far a surface is from the middle of what a line has inside it. */
function depthBelow(solids: readonly Solid[], { owner, point }: Crossing, to: Vector3): number {
  const own = solids.filter((solid) => solid.owner === owner);
  const inside = point.clone().lerp(to, 0.002 / point.distanceTo(to));
  const middle = (firstCrossing(own, inside, to)?.point ?? to).clone().lerp(point, 0.5);
  const near = new Vector3();
  const distances = own.flatMap(({ triangles }) =>
    triangles.map((triangle) => triangle.closestPointToPoint(middle, near).distanceTo(middle)),
  );
  return Math.min(...distances);
}

/**
 * Where each thing cuts deepest into the body: a limb's axis runs through it, or a line from there to
 * the skin. Depth is taken along that line; with `isMoving` from the nearest surface, for a leg that
 * swings past an edge crosses it lengthwise.
 */
export function sinkings(body: Body, solids: readonly Solid[], isMoving = false): Sinking[] {
  const deepest = new Map<string, Sinking>();
  function test(limb: string, from: Vector3, to: Vector3): void {
    const hit = firstCrossing(solids, from, to);
    let depth = hit ? from.distanceTo(to) - hit.distance : 0;
    if (hit && isMoving && depth > 0.03) depth = depthBelow(solids, hit, to);
    if (hit && depth > (deepest.get(hit.owner)?.depth ?? 0))
      deepest.set(hit.owner, { depth, owner: hit.owner, limb });
  }
  const skin = new Vector3();
  body.root.updateMatrixWorld(true);
  for (const [limb, end] of Object.entries(LIMBS)) {
    if (limb !== end) test(limb, jointOf(body, limb), jointOf(body, end));
  }
  for (const mesh of body.root.getObjectsByProperty("isSkinnedMesh", true) as SkinnedMesh[]) {
    const { skinIndex, skinWeight, position } = mesh.geometry.attributes;
    mesh.skeleton.update();
    for (let vertex = 0; vertex < position.count; vertex += STRIDE) {
      const weights = [0, 1, 2, 3].map((at) => skinWeight.getComponent(vertex, at));
      const bone = skinIndex.getComponent(vertex, weights.indexOf(Math.max(...weights)));
      const limb = Object.keys(LIMBS).find(
        (name) => body.bones[name] === mesh.skeleton.bones[bone],
      );
      if (!limb) continue;
      mesh.getVertexPosition(vertex, skin).applyMatrix4(mesh.matrixWorld);
      const inner = onAxis(jointOf(body, limb), jointOf(body, LIMBS[limb]), skin);
      test(limb, inner, skin);
    }
  }
  return [...deepest.values()];
}
