import type { Vector3 } from "three";
import { isFinitePoint, type LatticeNode } from "../../room-model/floor-graph-port.ts";
import type { FloorProbes } from "./floor-probes.ts";
import { compact, isSamePoint, pointKey, reversed, withinReach } from "./polylines.ts";

/** A standing point, and the proved way to it from the node that owns it. */
export interface EndpointRow {
  point: Vector3;
  node: LatticeNode;
  /** At least two; a node's own row has its point twice. */
  points: Vector3[];
}

export interface EndpointIndexOptions extends FloorProbes {
  /** How far above or below the floor a point may be given; metres. */
  maxHeightGap?: number;
}

export type LegacyEndpointIndex = ReturnType<typeof createLegacyEndpointIndex>;

export const MAX_ATTACHMENTS = 16;

export const ownRow = (node: LatticeNode): EndpointRow => ({
  point: node.point,
  node,
  points: [node.point, node.point],
});

/** A row for each point of a connector after its first; null when it doesn't lead from `node` to `point`. */
export function prefixRows(point: Vector3, node: LatticeNode, points: readonly Vector3[]) {
  const path = compact(points);
  const last = path.length - 1;
  if (last < 0 || !isSamePoint(path[0], node.point) || !isSamePoint(path[last], point)) return null;
  path[0] = node.point;
  path[last] = point;
  return path
    .map((end, at): EndpointRow => ({ point: end, node, points: path.slice(0, at + 1) }))
    .slice(1);
}

/** The row continued by a straight edge, if that holds. */
export function extendRow(row: EndpointRow, point: Vector3, { segment }: FloorProbes) {
  const edge = segment(row.point, point);
  return edge && { point, node: row.node, points: compact([...row.points, ...edge.slice(1)]) };
}

export function standingPointNear(
  point: Vector3,
  { clear, maxHeightGap = 0.3 }: EndpointIndexOptions,
) {
  const target = clear(point.x, point.z);
  return target && Math.abs(target.y - point.y) <= maxHeightGap ? target : null;
}

/** The way between two rows of a node that set out together, which needn't go back to the node. */
export function commonLegacyEndpointRoute(first: EndpointRow, last: EndpointRow): Vector3[] | null {
  if (first.node !== last.node) return null;
  const [back, out] = [first, last].map(({ points }) => {
    const path = compact(points);
    return path[0] === path[1] ? [path[0]] : path;
  });
  const parting = back.findIndex((point, at) => !out[at] || !isSamePoint(point, out[at]));
  const shared = parting < 0 ? back.length : parting;
  if (shared < 2) return null;
  return compact([...reversed(back.slice(shared - 1)), ...out.slice(shared)]);
}

/** Tells from which node a standing point hangs. Each has one owner: that with the fewest points between. */
export function createLegacyEndpointIndex(
  nodes: readonly LatticeNode[],
  options: EndpointIndexOptions,
) {
  const rows = new Map(nodes.map((node) => [pointKey(node.point), ownRow(node)]));
  const nodeKeys = new Set(rows.keys());

  const exact = (point: Vector3): EndpointRow | null =>
    (isFinitePoint(point) && rows.get(pointKey(point))) || null;

  function attach(target: Vector3): EndpointRow | null {
    for (const row of withinReach([...rows.values()], target, MAX_ATTACHMENTS)) {
      const attached = extendRow(row, target, options);
      if (attached) return attached;
    }
    return null;
  }

  return {
    exact,

    /** Makes an endpoint of every sample of a connector. Answers the row that owns `point` now. */
    register(point: Vector3, node: LatticeNode, points: readonly Vector3[]): EndpointRow | null {
      const prefixes = prefixRows(point, node, points);
      if (!prefixes) return null;
      for (const row of prefixes) {
        const key = pointKey(row.point);
        const known = rows.get(key)?.points.length ?? Infinity;
        if (!nodeKeys.has(key) && row.points.length < known) rows.set(key, row);
      }
      return exact(point);
    },

    /** An unknown point is attached by one straight edge, which isn't kept. */
    resolve(point: Vector3): EndpointRow | null {
      if (!isFinitePoint(point)) return null;
      const known = exact(point);
      if (known) return known;
      const target = standingPointNear(point, options);
      return target && (exact(target) ?? attach(target));
    },
  };
}
