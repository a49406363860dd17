/**
 * Judges how somebody gets about furniture by the skin and the room that one sees. It must share no
 * code with the engine. Metres and degrees.
 */
import {
  BufferAttribute,
  BufferGeometry,
  DoubleSide,
  MathUtils,
  type Object3D,
  Ray,
  SkinnedMesh,
  Vector3,
} from "three";
import { MeshBVH } from "three-mesh-bvh";
import { posedVertices, worldTriangles } from "../../adaptive/contact-pose/testing/slow-check.ts";

type Actor = Parameters<typeof posedVertices>[0];

/** A shoe this near to the ground stands on it. */
const PLANTED = 0.01;
/** Shoes that are less far below the hips lie there; metres. */
const STANDING = 0.3;
/** Skin may lie this deep in what bears it. */
const SUNK = 0.1;
/** The trunk is judged by its lowest skin in every square of this side. */
const CELL = 0.04;

const SIDES = ["Left", "Right"] as const;
const DOWN = new Vector3(0, -1, 0);
/** Of so many vertices of the trunk one is looked at. */
const TRUNK_STRIDE = 4;
const TRUNK = /^(Hips|Spine\d?|(Left|Right)UpLeg)$/;
const headingOf = ({ x, z }: Vector3) => Math.atan2(x, z) * MathUtils.RAD2DEG;
const turnBetween = (a: number, b: number) =>
  Math.abs(MathUtils.euclideanModulo(a - b + 180, 360) - 180);

/** Reads where some of the skin is, as the renderer has it. */
function createSkinReader(actor: Actor, bones: RegExp, stride = 1): () => Vector3[] {
  const meshes: SkinnedMesh[] = [];
  actor.root.traverse((node) => node instanceof SkinnedMesh && meshes.push(node));
  // Both go through the meshes in the same order.
  const all = posedVertices(actor);
  let first = 0;
  const vertices = meshes.flatMap((mesh) => {
    const { count } = mesh.geometry.attributes.position;
    first += count;
    return Array.from({ length: count }, (_, vertex) => ({ mesh, vertex })).filter(({ vertex }) =>
      bones.test(all[first - count + vertex].bone),
    );
  });
  const chosen = vertices.filter((_, at) => at % stride === 0);
  return () =>
    chosen.map(({ mesh, vertex }) =>
      mesh.getVertexPosition(vertex, new Vector3()).applyMatrix4(mesh.matrixWorld),
    );
}

function lowestByCell(skin: readonly Vector3[]): Vector3[] {
  const cells = new Map<string, Vector3>();
  for (const at of skin) {
    const cell = `${Math.round(at.x / CELL)} ${Math.round(at.z / CELL)}`;
    if (at.y < (cells.get(cell)?.y ?? Infinity)) cells.set(cell, at);
  }
  return [...cells.values()];
}

/** How far above the room's surfaces a point is; negative inside. */
export function createGapMeter(room: Object3D) {
  const corners = worldTriangles(room).flatMap(({ triangles }) =>
    triangles.flatMap(({ a, b, c }) => [...a, ...b, ...c]),
  );
  const geometry = new BufferGeometry();
  geometry.setAttribute("position", new BufferAttribute(new Float32Array(corners), 3));
  const surfaces = new MeshBVH(geometry);
  return (point: Vector3): number => {
    const from = point.clone().setY(point.y + SUNK);
    const hit = surfaces.raycastFirst(new Ray(from, DOWN), DoubleSide);
    return hit ? hit.distance - SUNK : Infinity;
  };
}

export interface Moment {
  /** How far above what bears them the lowest of each are. */
  soles: number[];
  trunk: number;
  /** How far a shoe has slid since it came down. */
  slide: number;
  /** Between the hips' heading and that of a shoe that stands and bears the body. */
  twist: number;
}

/** Call it after every frame. */
export function watchBearing(actor: Actor, gapOf: ReturnType<typeof createGapMeter>) {
  const trunkSkin = createSkinReader(actor, TRUNK, TRUNK_STRIDE);
  const shoes = SIDES.map((side) => ({
    side,
    skinOf: createSkinReader(actor, new RegExp(`^${side}(Foot|Toe)`)),
    last: [] as (Vector3 | null)[],
    slid: 0,
  }));
  const joint = (name: string) => actor.bones[name]!.getWorldPosition(new Vector3());

  return (): Moment => {
    actor.root.updateMatrixWorld(true);
    const trunk = Math.min(...lowestByCell(trunkSkin()).map(gapOf));
    const left = joint("LeftUpLeg").sub(joint("RightUpLeg"));
    const heading = headingOf(new Vector3(-left.z, 0, left.x));
    let twist = 0;
    const soles = shoes.map((shoe) => {
      const { side, last } = shoe;
      const skin = shoe.skinOf();
      const lowest = skin.reduce((low, at) => (at.y < low.y ? at : low));
      const gap = gapOf(lowest);
      const ground = lowest.y - gap;
      const stands = joint("Hips").y - ground > STANDING;
      const planted = skin.map((at) => (stands && at.y - ground < PLANTED ? at : null));
      const moves = planted.flatMap((at, n) => {
        const before = last[n];
        return at && before ? [Math.hypot(at.x - before.x, at.z - before.z)] : [];
      });
      shoe.slid = moves.length ? shoe.slid + Math.min(...moves) : 0;
      shoe.last = planted;
      if (gap < PLANTED && trunk > 0.02) {
        const foot = joint(`${side}ToeBase`).sub(joint(`${side}Foot`));
        twist = Math.max(twist, turnBetween(headingOf(foot), heading));
      }
      return gap;
    });
    return { soles, trunk, slide: Math.max(...shoes.map(({ slid }) => slid)), twist };
  };
}
