import { type Triangle, Vector3 } from "three";

/** The shortest way between a segment and a triangle; metres. */
export interface SegmentTriangleContact {
  distance: number;
  segmentPoint: Vector3;
  trianglePoint: Vector3;
  /** The triangle's unit normal. */
  normal: Vector3;
}

/** The front of the seat that a body is sitting down on. */
export interface SeatFrontContact {
  objectId: string;
  origin: Vector3;
  /** Where the seat faces: a horizontal unit vector. */
  forward: Vector3;
  surfaceY: number;
  floorY: number;
}

const isPoint = (point: unknown): point is Vector3 =>
  point instanceof Vector3 && [...point].every(Number.isFinite);

/** The parts of a segment from `start` along `along` and of an edge that are nearest to each other. */
function nearestOnEdge(start: Vector3, along: Vector3, corner: Vector3, edge: Vector3) {
  const between = new Vector3().subVectors(start, corner);
  const [length, edgeLength] = [along.lengthSq(), edge.lengthSq()];
  const [toEdge, toSegment] = [edge.dot(between), along.dot(between)];
  const skew = along.dot(edge);
  const spread = length * edgeLength - skew * skew;
  const held = (part: number) => Math.min(1, Math.max(0, part));
  const isParallel = spread <= 1e-12 * length * edgeLength;
  let part = isParallel ? 0 : held((skew * toEdge - toSegment * edgeLength) / spread);
  let edgePart = (skew * part + toEdge) / edgeLength;
  if (edgePart < 0) {
    edgePart = 0;
    part = held(-toSegment / length);
  } else if (edgePart > 1) {
    edgePart = 1;
    part = held((skew - toSegment) / length);
  }
  return [
    start.clone().addScaledVector(along, part),
    corner.clone().addScaledVector(edge, edgePart),
  ] as const;
}

/** The exact contact of a segment with a triangle; null where they lie in one plane or are no such. */
export function finiteSegmentTriangleContact(
  start: Vector3,
  end: Vector3,
  triangle: Triangle,
): SegmentTriangleContact | null {
  const { a, b, c } = triangle;
  if (![start, end, a, b, c].every(isPoint)) return null;
  const along = new Vector3().subVectors(end, start);
  const edges = [b.clone().sub(a), c.clone().sub(b), a.clone().sub(c)];
  const normal = edges[0].clone().cross(new Vector3().subVectors(c, a));
  const longest = Math.max(...edges.map((edge) => edge.lengthSq()));
  const isDegenerate = normal.lengthSq() <= 1e-24 * Math.max(1, longest * longest);
  if (along.lengthSq() <= 1e-20 || isDegenerate) return null;
  if (edges.some((edge) => edge.lengthSq() <= 1e-20)) return null;
  normal.normalize();

  const startHeight = start.clone().sub(a).dot(normal);
  const endHeight = end.clone().sub(a).dot(normal);
  const slope = along.dot(normal);
  const isParallel = Math.abs(slope) <= 1e-12 * along.length();
  if (isParallel && Math.max(Math.abs(startHeight), Math.abs(endHeight)) <= 1e-12) return null;

  const pairs: (readonly [Vector3, Vector3])[] = [];
  const crossing = -startHeight / slope;
  if (!isParallel && crossing >= 0 && crossing <= 1) {
    const point = start.clone().addScaledVector(along, crossing);
    if (triangle.containsPoint(point)) pairs.push([point, point.clone()]);
  }
  for (const tip of [start, end]) {
    pairs.push([tip.clone(), triangle.closestPointToPoint(tip, new Vector3())]);
  }
  for (const [at, corner] of [a, b, c].entries()) {
    pairs.push(nearestOnEdge(start, along, corner, edges[at]));
  }
  const distances = pairs.map(([segmentPoint, point]) => segmentPoint.distanceToSquared(point));
  const least = Math.min(...distances);
  const [segmentPoint, trianglePoint] = pairs[distances.indexOf(least)];
  return { distance: Math.sqrt(least), segmentPoint, trianglePoint, normal };
}

/** Whether a seat's front may be grazed at all: a low seat, well described, with full allowance. */
export function validSelectedSeatFrontContact(
  contact: SeatFrontContact,
  maxContactDepth: number,
): boolean {
  const { objectId, origin, forward, surfaceY, floorY } = contact;
  const height = surfaceY - floorY;
  return (
    maxContactDepth === 0.04 &&
    typeof objectId === "string" &&
    objectId !== "" &&
    isPoint(origin) &&
    isPoint(forward) &&
    Number.isFinite(surfaceY) &&
    Number.isFinite(floorY) &&
    height >= 0.16 &&
    height <= 0.65 &&
    Math.abs(forward.y) <= 1e-8 &&
    Math.abs(forward.lengthSq() - 1) <= 1e-8
  );
}

/**
 * Whether a lower leg may touch this triangle of the seat: anywhere up to the common allowance, and
 * 5 mm deeper on the open, upright front.
 */
export function selectedSeatFrontTriangleAllows(
  start: Vector3,
  end: Vector3,
  radius: number,
  triangle: Triangle,
  maxContactDepth: number,
  contact: SeatFrontContact,
): boolean {
  if (!validSelectedSeatFrontContact(contact, maxContactDepth)) return false;
  if (!(radius > 0) || !Number.isFinite(radius)) return false;
  const touch = finiteSegmentTriangleContact(start, end, triangle);
  if (!touch) return false;
  const depth = Math.max(0, radius - touch.distance);
  if (depth <= 0.04) return true;
  if (depth > 0.045) return false;
  const { origin, forward, surfaceY, floorY } = contact;
  const { trianglePoint, normal } = touch;
  const offset = trianglePoint.clone().sub(origin);
  const ahead = offset.dot(forward);
  const aside = offset.x * forward.z - offset.z * forward.x;
  return (
    ahead >= 0.2 &&
    ahead <= 0.8 &&
    Math.abs(aside) <= 0.32 &&
    trianglePoint.y >= floorY + 0.06 &&
    trianglePoint.y <= surfaceY + 0.025 &&
    normal.dot(forward) >= 0.2 &&
    Math.abs(normal.y) <= 0.6
  );
}
