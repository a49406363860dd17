/**
 * A second opinion on poses, the slow way. It must share no code with the engine: vertices are skinned
 * by the renderer's own method, and are inside where a solid's triangles wind around them.
 */
import { Box3, Mesh, type Object3D, Raycaster, SkinnedMesh, Triangle, Vector3 } from "three";

interface Actor {
  root: Object3D;
  bones: Readonly<Record<string, Object3D | undefined>>;
}

export interface PosedVertex {
  at: Vector3;
  /** The humanoid name of the bone that it follows most, or of the nearest named one above it. */
  bone: string;
}

export interface Overlap extends PosedVertex {
  /** Metres to the nearest face of the solid that it lies in. */
  depth: number;
  mesh: Mesh;
}

function meshesOf(root: Object3D): Mesh[] {
  root.updateWorldMatrix(true, false);
  root.updateMatrixWorld(true);
  const meshes: Mesh[] = [];
  root.traverse((node) => node instanceof Mesh && meshes.push(node));
  return meshes;
}

export function posedVertices({ root, bones }: Actor): PosedVertex[] {
  const names = new Map(Object.entries(bones).map(([name, bone]) => [bone, name]));
  const nameOf = (node: Object3D | null): string =>
    node ? (names.get(node) ?? nameOf(node.parent)) : "";
  return meshesOf(root).flatMap((mesh) => {
    const { position, skinIndex, skinWeight } = mesh.geometry.attributes;
    const mainBone = (vertex: number) => {
      if (!(mesh instanceof SkinnedMesh)) return mesh;
      const weights = [0, 1, 2, 3].map((slot) => skinWeight.getComponent(vertex, slot));
      return mesh.skeleton.bones[
        skinIndex.getComponent(vertex, weights.indexOf(Math.max(...weights)))
      ];
    };
    return Array.from({ length: position.count }, (_, vertex) => ({
      at: mesh.getVertexPosition(vertex, new Vector3()).applyMatrix4(mesh.matrixWorld),
      bone: nameOf(mainBone(vertex)),
    }));
  });
}

/** The world triangles of every mesh under a node, as they are posed. */
export function worldTriangles(root: Object3D): { mesh: Mesh; triangles: Triangle[] }[] {
  return meshesOf(root).map((mesh) => {
    const { index, attributes } = mesh.geometry;
    const corners = Array.from({ length: attributes.position.count }, (_, vertex) =>
      mesh.getVertexPosition(vertex, new Vector3()).applyMatrix4(mesh.matrixWorld),
    );
    const corner = (entry: number) => corners[index ? index.getX(entry) : entry];
    const triangles = Array.from(
      { length: (index ?? attributes.position).count / 3 },
      (_, face) => new Triangle(corner(3 * face), corner(3 * face + 1), corner(3 * face + 2)),
    );
    return { mesh, triangles };
  });
}

/** Triangles that hang together by their corners. */
function solidsOf(triangles: readonly Triangle[]): Triangle[][] {
  const joined = new Map<string, string>();
  const keyOf = (corner: Vector3) => [...corner].map((value) => Math.round(value * 1e5)).join();
  function groupOf(corner: Vector3): string {
    const own = keyOf(corner);
    let key = own;
    while (joined.has(key)) key = joined.get(key)!;
    if (key !== own) joined.set(own, key);
    return key;
  }
  for (const { a, b, c } of triangles) {
    for (const corner of [b, c]) {
      const [from, to] = [groupOf(corner), groupOf(a)];
      if (from !== to) joined.set(from, to);
    }
  }
  const solids = new Map<string, Triangle[]>();
  for (const triangle of triangles) {
    const group = groupOf(triangle.a);
    if (!solids.has(group)) solids.set(group, []);
    solids.get(group)!.push(triangle);
  }
  return [...solids.values()];
}

const [p, q, r, scratch] = Array.from({ length: 4 }, () => new Vector3());

/** The sum of the triangles' solid angles, in whole spheres: 1 inside, 0 outside. */
function windings(triangles: readonly Triangle[], point: Vector3): number {
  let angle = 0;
  for (const { a, b, c } of triangles) {
    p.subVectors(a, point).normalize();
    q.subVectors(b, point).normalize();
    r.subVectors(c, point).normalize();
    angle += 2 * Math.atan2(p.dot(scratch.crossVectors(q, r)), 1 + p.dot(q) + q.dot(r) + r.dot(p));
  }
  return Math.abs(angle) / (4 * Math.PI);
}

export const isTrunk = ({ bone }: PosedVertex) => /^(Hips|Spine\d?|Neck|Head)$/.test(bone);

/** Reads the room as it stands. The returned check lists the skin inside it, deepest first. */
export function createSlowSkinCheck(room: Object3D): (actor: Actor) => Overlap[] {
  const solids = worldTriangles(room).flatMap(({ mesh, triangles }) =>
    solidsOf(triangles).map((faces) => {
      const box = new Box3().setFromPoints(faces.flatMap(({ a, b, c }) => [a, b, c]));
      return { mesh, faces: faces.filter((face) => face.getArea() > 1e-14), box };
    }),
  );
  return (actor) => {
    const vertices = posedVertices(actor);
    const body = new Box3().setFromPoints(vertices.map(({ at }) => at));
    const near = solids.filter(({ box }) => box.intersectsBox(body));
    const overlaps = vertices.flatMap((vertex) => {
      const { at } = vertex;
      const distance = (least: number, face: Triangle) =>
        Math.min(least, face.closestPointToPoint(at, scratch).distanceTo(at));
      return near
        .filter(({ box, faces }) => box.containsPoint(at) && windings(faces, at) > 0.5)
        .map(({ mesh, faces }) => ({ ...vertex, mesh, depth: faces.reduce(distance, Infinity) }))
        .sort((a, b) => b.depth - a.depth)
        .slice(0, 1);
    });
    return overlaps.sort((a, b) => b.depth - a.depth);
  };
}

/** Skin this near the floor is planted; metres. */
const PLANTED = 0.0075;

/**
 * Call `look` after every frame. A planted shoe may roll or pivot, but some point of it must stay:
 * `slip` is the most that a shoe has slid during one contact with the floor, in metres.
 */
export function watchPlantedFeet(actor: Actor, room: Object3D) {
  const feet = ["Left", "Right"].map((side) => ({ side, last: [] as (Vector3 | null)[], slid: 0 }));
  const seen = { slip: 0, airborneFrames: 0, footfalls: 0 };

  function plantedPoints(shoe: Vector3[]): (Vector3 | null)[] {
    const lowest = shoe.reduce((low, at) => (at.y < low.y ? at : low));
    const ray = new Raycaster(lowest.clone().setY(lowest.y + 0.05), new Vector3(0, -1, 0));
    const floor = ray.intersectObject(room)[0]?.point.y ?? -Infinity;
    return shoe.map((at) => (at.y - floor < PLANTED ? at : null));
  }

  function look(): void {
    const vertices = posedVertices(actor);
    for (const foot of feet) {
      const shoe = vertices.filter(
        ({ bone }) => bone.startsWith(foot.side) && /Foot|Toe/.test(bone),
      );
      const planted = plantedPoints(shoe.map(({ at }) => at));
      const moves = planted.flatMap((at, n) => {
        const before = foot.last[n];
        return at && before ? [Math.hypot(at.x - before.x, at.z - before.z)] : [];
      });
      if (foot.last.length && !foot.last.some(Boolean) && planted.some(Boolean))
        seen.footfalls += 1;
      foot.slid = moves.length ? foot.slid + Math.min(...moves) : 0;
      foot.last = planted;
      seen.slip = Math.max(seen.slip, foot.slid);
    }
    if (!feet.some(({ last }) => last.some(Boolean))) seen.airborneFrames += 1;
  }

  return Object.assign(seen, { look });
}
