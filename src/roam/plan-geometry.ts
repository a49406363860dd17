/** The rooms and the outline of a house that is given as walls. Millimetres. */
import { cross, edgesOf, moved, type Point, signedArea } from "../lib/plane.ts";
import { edgeKey, type PlanPoint, type PlanWall, pair, splitWallSegments } from "./wall-pieces.ts";

export { type PlanWall, splitWallSegments } from "./wall-pieces.ts";

export interface RoomFace {
  /** Counter-clockwise. */
  points: PlanPoint[];
  /** Square metres. */
  area: number;
  center: PlanPoint;
  /** Equal for faces with the same corners. */
  key: string;
}

/** Square millimetres; what is smaller is a sliver between walls. */
const SMALLEST_ROOM = 100_000;

const nodeKey = ({ x, y }: PlanPoint) => `${Math.round(x)},${Math.round(y)}`;

interface WallNode {
  point: PlanPoint;
  /** Counter-clockwise. */
  around: WallNode[];
  /** The neighbours to which a walk has already left from here. */
  walked: Set<WallNode>;
}

function wallGraph(walls: readonly PlanWall[]): WallNode[] {
  const nodes = new Map<string, WallNode>();
  const nodeAt = (point: PlanPoint): WallNode => {
    const key = nodeKey(point);
    if (!nodes.has(key)) nodes.set(key, { point, around: [], walked: new Set() });
    return Object.assign(nodes.get(key)!, { point });
  };
  for (const piece of splitWallSegments(walls)) {
    const [a, b] = [nodeAt(piece.a), nodeAt(piece.b)];
    // A piece of less than a millimetre joins nothing.
    if (a === b) continue;
    a.around.push(b);
    b.around.push(a);
  }
  for (const { point, around } of nodes.values()) {
    const angle = ({ point: { x, y } }: WallNode) => Math.atan2(y - point.y, x - point.x);
    around.sort((a, b) => angle(a) - angle(b));
  }
  return [...nodes.values()];
}

/** Keeps the face on its left by always taking the sharpest left turn. Empty for a walked edge. */
function walkFace(from: WallNode, to: WallNode): PlanPoint[] {
  const points: PlanPoint[] = [];
  while (!from.walked.has(to)) {
    from.walked.add(to);
    points.push(from.point);
    [from, to] = [to, to.around.at(to.around.indexOf(from) - 1)!];
  }
  return points;
}

/** None for the way round the outside, which runs clockwise. */
function roomFace(points: PlanPoint[]): RoomFace[] {
  const polygon = points.map(pair);
  const area = signedArea(polygon);
  if (area <= SMALLEST_ROOM) return [];
  const moment = edgesOf(polygon).reduce<Point>(
    (sum, [a, b]) => moved(sum, moved(a, b), cross(a, b)),
    [0, 0],
  );
  const [x, y] = moment.map((sum) => sum / (6 * area));
  return [
    { points, area: area / 1e6, center: { x, y }, key: points.map(nodeKey).sort().join("|") },
  ];
}

/** What the walls enclose, ordered by the rooms' centres. */
export function findRoomFaces(walls: readonly PlanWall[]): RoomFace[] {
  return wallGraph(walls)
    .flatMap((node) => node.around.flatMap((next) => roomFace(walkFace(node, next))))
    .sort((a, b) => a.center.y - b.center.y || a.center.x - b.center.x);
}

/** The closed loops of the exterior walls; none at all unless every such wall lies on one. */
export function findExteriorLoops(walls: readonly PlanWall[]): PlanPoint[][] {
  const exterior = walls.filter((wall) => wall.exterior);
  const meeting = new Map<string, PlanWall[]>();
  for (const wall of exterior) {
    for (const key of [wall.a, wall.b].map(nodeKey)) {
      meeting.set(key, [...(meeting.get(key) ?? []), wall]);
    }
  }
  const counts = Array.from(meeting.values(), ({ length }) => length);
  if (counts.some((count) => count % 2 === 1)) return [];
  return counts.every((count) => count === 2)
    ? separateLoops(exterior, meeting)
    : touchingLoops(exterior);
}

/** Exactly two walls meet at every corner, so each walk must come back to its start. */
function separateLoops(walls: PlanWall[], meeting: Map<string, PlanWall[]>): PlanPoint[][] {
  const open = new Set(walls);
  const loops: PlanPoint[][] = [];
  for (const first of open) {
    const loop: PlanPoint[] = [];
    let point = first.a;
    for (let wall: PlanWall | undefined = first; wall; ) {
      open.delete(wall);
      loop.push(point);
      point = nodeKey(wall.a) === nodeKey(point) ? wall.b : wall.a;
      wall = meeting.get(nodeKey(point))!.find((other) => open.has(other));
    }
    loops.push(loop);
  }
  return loops.every(({ length }) => length >= 3) ? loops : [];
}

/** Where loops share a corner only their faces tell which walls belong together. */
function touchingLoops(walls: PlanWall[]): PlanPoint[][] {
  const loops = findRoomFaces(walls).map(({ points }) => points);
  const keyOf = (a: PlanPoint, b: PlanPoint) => edgeKey(nodeKey(a), nodeKey(b));
  const edges = loops.flatMap((loop) => loop.map((point, at) => keyOf(loop.at(at - 1)!, point)));
  const once = (key: string) =>
    edges.includes(key) && edges.indexOf(key) === edges.lastIndexOf(key);
  return walls.every(({ a, b }) => once(keyOf(a, b))) ? loops : [];
}
