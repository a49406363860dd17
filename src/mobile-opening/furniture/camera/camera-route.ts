import { type Box3, Line3, Vector3 } from "three";
import { clamp } from "../../../lib/numbers.ts";

export type EdgeTest = (from: Vector3, to: Vector3) => boolean;

export interface RouteRequest {
  from: Vector3;
  to: Vector3;
  bounds: Box3;
  isClear: EdgeTest;
  waypoints?: readonly Vector3[];
  directOnly: boolean;
}

/** How far over the room, and how far beside it, a detour passes; metres. */
const ROOF = 0.22;
const SIDE = 0.35;

const flat = ({ x, z }: Vector3) => new Vector3(x, 0, z);

function distanceToEdge(point: Vector3, from: Vector3, to: Vector3): number {
  if (from.distanceToSquared(to) < 1e-12) return from.distanceTo(point);
  return new Line3(from, to).closestPointToPoint(point, true, new Vector3()).distanceTo(point);
}

/** Keeps a flight from skimming across the face of its subject. */
export function approachShell(points: readonly Vector3[], from: Vector3, to: Vector3): EdgeTest {
  if (!points.length) return () => true;
  const centre = points.reduce((sum, point) => sum.add(point), new Vector3());
  centre.divideScalar(points.length);
  const clearance = 0.92 * Math.min(from.distanceTo(centre), to.distanceTo(centre));
  return (a, b) => distanceToEdge(centre, a, b) >= clearance - 1e-7;
}

/** Keeps a flight from passing straight over its focus, where an upright view would spin. */
export function uprightShell(target: Vector3, from: Vector3, to: Vector3): EdgeTest {
  const focus = flat(target);
  const radius = Math.min(1.25, ...[from, to].map((eye) => 0.65 * flat(eye).distanceTo(focus)));
  return (a, b) => radius <= 0.05 || distanceToEdge(focus, flat(a), flat(b)) >= radius;
}

/** Places above and around the room. */
function portals({ from, to, bounds }: RouteRequest): Vector3[] {
  const { min, max } = bounds;
  const [centre, size] = [bounds.getCenter(new Vector3()), bounds.getSize(new Vector3())];
  const roof = max.y + ROOF;
  const side = Math.max(min.y + 0.2, Math.min(from.y, to.y));
  const raised = ({ x, z }: Vector3) =>
    new Vector3(clamp(x, min.x - ROOF, max.x + ROOF), roof, clamp(z, min.z - ROOF, max.z + ROOF));
  const around = [-1, 0, 1].flatMap((dx) =>
    [-1, 0, 1].flatMap((dz) => {
      const x = centre.x + dx * (size.x / 2 + SIDE);
      const z = centre.z + dz * (size.z / 2 + SIDE);
      return (dx || dz ? [roof, side] : [roof]).map((y) => new Vector3(x, y, z));
    }),
  );
  return [raised(from), raised(to), ...around];
}

/** From the first node to the second. An edge is swept only if it would shorten a way, and so once. */
function shortestPath(nodes: readonly Vector3[], isClear: EdgeTest): Vector3[] | undefined {
  const ways = nodes.map((node, at) => ({
    node,
    length: at ? Number.POSITIVE_INFINITY : 0,
    path: [node],
  }));
  const open = new Set(ways);
  while (true) {
    const here = [...open].reduce((best, way) => (way.length < best.length ? way : best));
    if (!Number.isFinite(here.length)) return undefined;
    if (here === ways[1]) return here.path;
    open.delete(here);
    for (const next of open) {
      const length = here.length + here.node.distanceTo(next.node);
      if (length >= next.length || !isClear(here.node, next.node)) continue;
      Object.assign(next, { length, path: [...here.path, next.node] });
    }
  }
}

/** The points of a way whose every edge is clear, or why there is none. */
export function route(request: RouteRequest): Vector3[] | string {
  const { from, to, isClear, waypoints } = request;
  if (!isClear(from, from)) return "当前镜头被物件遮挡，无法安全移动";
  if (!isClear(to, to)) return "目标镜头被物件遮挡，无法安全到达";
  if (waypoints) {
    const path = [from, ...waypoints, to];
    const isOpen = path.slice(1).every((point, before) => isClear(path[before], point));
    return isOpen ? path : "指定镜头路径存在遮挡";
  }
  if (isClear(from, to)) return [from, to];
  if (request.directOnly) return "直达路径受阻";
  const nodes = [from, to, ...portals(request).filter((node) => isClear(node, node))];
  return shortestPath(nodes, isClear) ?? "没有找到可安全通过的镜头路径";
}
