/** Where the chair and its mover fit into a room. World metres. */
import { type Mesh, Vector3 } from "three";
import { sampleSoleFloor } from "../../body/sole-floor.ts";
import type { GeometryQueries } from "../../geometry/presence-geometry-runtime.ts";

/** A coarse wire model of the chair, as offsets from its position. */
export interface ChairHull {
  vertices: Vector3[];
  edges: [Vector3, Vector3][];
  /** The vertices that stand on the floor. */
  feet: Vector3[];
}

export interface Floor {
  geometry: GeometryQueries;
  floorY: number;
}

/** Of each cube of this size, the hull keeps the vertex farthest from the chair's axis. */
const HULL_CELL = 0.07;
/** Whatever is lower slides over rugs and thresholds. */
const SKIRT = 0.08;
const FOOT_HEIGHT = 0.01;
const SWEEP_STEP = 0.012;
/** A face this near to an end of a vertex's way is touched, not crossed. */
const TOUCH = 0.002;
const BODY_STEP = 0.05;
const KEPT_ANSWERS = 64;

export function worldVertices({ geometry, matrixWorld }: Mesh): Vector3[] {
  const { position } = geometry.attributes;
  return Array.from({ length: position?.count ?? 0 }, (_, at) =>
    new Vector3().fromBufferAttribute(position, at).applyMatrix4(matrixWorld),
  );
}

/** Evenly spaced, at most `step` apart, with both ends. */
export function pointsAlong(from: Vector3, to: Vector3, step: number): Vector3[] {
  const count = Math.max(1, Math.ceil(from.distanceTo(to) / step));
  return Array.from({ length: count + 1 }, (_, at) => from.clone().lerp(to, at / count));
}

const cellOf = (offset: Vector3) => offset.clone().divideScalar(HULL_CELL).floor().toArray().join();

export function measureChairHull(meshes: readonly Mesh[], position: Vector3): ChairHull {
  const cells = new Map<string, Vector3>();
  const links = new Map<string, string[]>();
  const radius = ({ x, z }: Vector3) => Math.hypot(x, z);
  const offsets = meshes.map((mesh) => worldVertices(mesh).map((point) => point.sub(position)));
  meshes.forEach(({ geometry: { index } }, mesh) => {
    const keys = offsets[mesh].map((offset) => {
      const key = cellOf(offset);
      if (radius(offset) >= radius(cells.get(key) ?? offset)) cells.set(key, offset);
      return key;
    });
    const corner = (entry: number) => keys[index?.getX(entry) ?? entry];
    for (let entry = 0; entry < (index?.count ?? keys.length); entry += 1) {
      const link = [corner(entry), corner(entry % 3 === 2 ? entry - 2 : entry + 1)].sort();
      if (link[0] !== link[1]) links.set(link.join(" "), link);
    }
  });
  const soles = offsets.flat().filter(({ y }) => y < FOOT_HEIGHT);
  return {
    vertices: [...cells.values()],
    edges: Array.from(links.values(), ([from, to]) => [cells.get(from)!, cells.get(to)!]),
    feet: [...new Map(soles.map((offset) => [cellOf(offset), offset])).values()],
  };
}

/** The height of the floor or of a rug; null over a hole. */
export function groundAt({ geometry, floorY }: Floor, { x, z }: Vector3): number | null {
  const top = floorY + SKIRT;
  return sampleSoleFloor(geometry, x, z, top, floorY - SKIRT, { maxFurnitureY: top })?.y ?? null;
}

/** Whether a standing body can go straight. Its sides may be grazed by up to `graze`. */
export const bodyPasses = (floor: Floor, from: Vector3, to: Vector3, graze = 0.01) =>
  floor.geometry.batch(() =>
    pointsAlong(from, to, BODY_STEP).every((point) => {
      const y = groundAt(floor, point);
      return y !== null && floor.geometry.bodyClear(point.x, point.z, y, graze);
    }),
  );

/** Leaves out the corners of a lattice route that a body can cut. */
export function straighten(floor: Floor, route: readonly Vector3[]): Vector3[] {
  const kept: Vector3[] = [];
  for (let at = 0; at < route.length - 1; ) {
    let next = at + 1;
    while (next + 1 < route.length && bodyPasses(floor, route[at], route[next + 1])) next += 1;
    kept.push(route[next].clone());
    at = next;
  }
  return kept;
}

/** The chair in a room that is without it. */
export function createChairSpace(hull: ChairHull, background: Floor) {
  const { geometry, floorY } = background;
  const [start, end] = [new Vector3(), new Vector3()];
  const isLow = ({ y }: Vector3) => y < floorY + SKIRT;
  const answers = new Map<string, boolean>();
  let reason: string | null = null;

  function crosses(position: Vector3, [from, to]: ChairHull["edges"][number]): boolean {
    start.addVectors(position, from).setY(Math.max(start.y, floorY + SKIRT));
    end.addVectors(position, to).setY(Math.max(end.y, floorY + SKIRT));
    return geometry.rayDistance(start, end) !== null;
  }

  const fits = (position: Vector3) =>
    geometry.batch(
      () =>
        hull.feet.every((foot) => groundAt(background, end.addVectors(position, foot)) !== null) &&
        !hull.edges.some((edge) => crosses(position, edge)),
    );

  /** Every frame of a pull asks about its two ends several times. */
  function canPlace(position: Vector3): boolean {
    const key = [geometry.getRevision(), ...position.toArray().map((at) => at.toFixed(6))].join();
    if (answers.size > KEPT_ANSWERS) answers.clear();
    if (!answers.has(key)) answers.set(key, fits(position));
    return answers.get(key)!;
  }

  function meets(vertex: Vector3, from: Vector3, to: Vector3): boolean {
    if (isLow(start.addVectors(from, vertex))) return false;
    const hit = geometry.rayDistance(start, end.addVectors(to, vertex));
    return hit !== null && hit > TOUCH && hit < from.distanceTo(to) - TOUCH;
  }

  return {
    canPlace,
    /** Whether the chair can slide straight. */
    sweep(from: Vector3, to: Vector3): boolean {
      reason = null;
      if (!pointsAlong(from, to, SWEEP_STEP).every(canPlace)) return false;
      if (from.distanceToSquared(to) < 1e-12) return true;
      if (geometry.batch(() => hull.vertices.some((vertex) => meets(vertex, from, to)))) {
        reason = "chair-triangle-sweep-blocked";
      }
      return reason === null;
    },
    /** Set when the last sweep met something between the places that it tried. */
    get reason() {
      return reason;
    },
  };
}
