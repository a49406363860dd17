/**
 * Judges how somebody gets about furniture by the skin and the room that one sees. It must share no
 * code with the engine. Metres and degrees.
 */
import {
  Box3,
  BufferAttribute,
  BufferGeometry,
  DoubleSide,
  Line3,
  MathUtils,
  type Object3D,
  Ray,
  SkinnedMesh,
  type Triangle,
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
/** What may lie in furniture to a different depth; by the names of its bones. */
const PARTS = {
  trunk: TRUNK,
  head: /^(Neck|Head)/,
  hands: /(Arm|Hand)/,
  shins: /^(Left|Right)(Leg|Foot|Toe)/,
};
/** Of so many vertices of a part one is held against the furniture. */
const PART_STRIDE = 12;
const headingOf = ({ x, z }: Vector3) => Math.atan2(x, z) * MathUtils.RAD2DEG;
const turnBetween = (a: number, b: number) =>
  Math.abs(MathUtils.euclideanModulo(a - b + 180, 360) - 180);

/** The returned function makes readers of where some of the skin is, as the renderer has it. */
function createSkinReaders(actor: Actor) {
  const meshes: SkinnedMesh[] = [];
  actor.root.traverse((node) => node instanceof SkinnedMesh && meshes.push(node));
  const vertices = meshes.flatMap((mesh) =>
    Array.from({ length: mesh.geometry.attributes.position.count }, (_, vertex) => ({
      mesh,
      vertex,
    })),
  );
  // Both go through the meshes in the same order.
  const all = posedVertices(actor);
  return (bones: RegExp, stride = 1): (() => Vector3[]) => {
    const chosen = vertices
      .filter((_, at) => bones.test(all[at].bone))
      .filter((_, at) => at % stride === 0);
    return () =>
      chosen.map(({ mesh, vertex }) =>
        mesh.getVertexPosition(vertex, new Vector3()).applyMatrix4(mesh.matrixWorld),
      );
  };
}

function lowestByCell(skin: readonly Vector3[]): Vector3[] {
  const cells = new Map<string, Vector3>();
  for (const at of skin) {
    const cell = `${Math.round(at.x / CELL)} ${Math.round(at.z / CELL)}`;
    if (at.y < (cells.get(cell)?.y ?? Infinity)) cells.set(cell, at);
  }
  return [...cells.values()];
}

/** Up, and level to all sides; askew, so that no ray runs along an edge. */
const WAYS_OUT = [
  new Vector3(0.013, 1, 0.017).normalize(),
  ...Array.from({ length: 8 }, (_, eighth) =>
    new Vector3(0, 0.003, 1).normalize().applyAxisAngle(DOWN, (eighth * Math.PI) / 4 + 0.01),
  ),
];

function indexOf(triangles: readonly Triangle[]): MeshBVH {
  const corners = triangles.flatMap(({ a, b, c }) => [...a, ...b, ...c]);
  const geometry = new BufferGeometry();
  geometry.setAttribute("position", new BufferAttribute(new Float32Array(corners), 3));
  return new MeshBVH(geometry);
}

/** How far a point is from leaving a mesh's solids along a ray; 0 outside. They may overlap. */
function wayOut(mesh: MeshBVH, point: Vector3, direction: Vector3): number {
  const hits = mesh
    .raycast(new Ray(point, direction), DoubleSide)
    .map(({ distance, face }) => ({ distance, leaves: Math.sign(face!.normal.dot(direction)) }))
    .sort((a, b) => a.distance - b.distance);
  let solids = hits.reduce((sum, { leaves }) => sum + leaves, 0);
  if (solids <= 0) return 0;
  return hits.find(({ leaves }) => {
    solids -= leaves;
    return solids <= 0;
  })!.distance;
}

/** Measures from any point to what stands in a room. */
export function createRoomMeter(room: Object3D) {
  const meshes = worldTriangles(room).map(({ triangles }) => triangles);
  const surfaces = indexOf(meshes.flat());
  const things = meshes.map((triangles) => {
    const index = indexOf(triangles);
    return { index, box: index.getBoundingBox(new Box3()) };
  });

  return {
    /** How far above the room's surfaces a point is; negative inside. */
    gapOf(point: Vector3): number {
      const from = point.clone().setY(point.y + SUNK);
      const hit = surfaces.raycastFirst(new Ray(from, DOWN), DoubleSide);
      return hit ? hit.distance - SUNK : Infinity;
    },

    /** How deep a point is inside anything; 0 outside. */
    depthOf(point: Vector3): number {
      const around = things.filter(({ box }) => box.containsPoint(point));
      return Math.max(
        0,
        ...around.map(({ index }) =>
          WAYS_OUT.reduce(
            (least, way) => least && Math.min(least, wayOut(index, point, way)),
            Infinity,
          ),
        ),
      );
    },
  };
}

export type RoomMeter = ReturnType<typeof createRoomMeter>;

export interface Moment {
  /** How far above what bears them the lowest of each are. */
  soles: number[];
  trunk: number;
  /** How far a shoe has slid since it came down. */
  slide: number;
  /** Between the hips' heading and that of a shoe that stands and bears the body. */
  twist: number;
  /** Between the bones of the shins; those of two legs that touch are some 10 cm apart. */
  legGap: number;
  /** How deep the skin of each of `PARTS` is in the room. */
  depths: Record<string, number>;
}

/** Call it after every frame. */
export function watchBearing(actor: Actor, { gapOf, depthOf }: RoomMeter) {
  const readerOf = createSkinReaders(actor);
  const trunkSkin = readerOf(TRUNK, TRUNK_STRIDE);
  const parts = Object.entries(PARTS).map(
    ([part, bones]) => [part, readerOf(bones, PART_STRIDE)] as const,
  );
  const shoes = SIDES.map((side) => ({
    side,
    skinOf: readerOf(new RegExp(`^${side}(Foot|Toe)`)),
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
    const depths = Object.fromEntries(
      parts.map(([part, read]) => [part, Math.max(...read().map(depthOf))]),
    );
    const [leftShin, rightShin] = SIDES.map(
      (side) => new Line3(joint(`${side}Leg`), joint(`${side}Foot`)),
    );
    const legGap = Math.sqrt(leftShin.distanceSqToLine3(rightShin));
    const slide = Math.max(...shoes.map(({ slid }) => slid));
    return { soles, trunk, slide, twist, legGap, depths };
  };
}
