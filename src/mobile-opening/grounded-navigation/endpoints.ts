import type { Vector3 } from "three";
import {
  commonLegacyEndpointRoute,
  type EndpointIndexOptions,
  type EndpointRow,
  extendRow,
  MAX_ATTACHMENTS,
  ownRow,
  prefixRows,
  standingPointNear,
} from "../navigation/graph/legacy-navigation-endpoints.ts";
import { cheapestChain } from "../navigation/graph/legacy-navigation-planner.ts";
import { pairsOf, pointKey, polylineLength, withinReach } from "../navigation/graph/polylines.ts";
import { isFinitePoint, type LatticeNode } from "../room-model/floor-graph-port.ts";

export interface GroundedEndpointChain {
  first?: EndpointRow;
  last?: EndpointRow;
  chain: LatticeNode[];
  /** The direct way, when the two rows set out together. */
  shared: Vector3[] | null;
  expanded: number;
}

type Owners = Map<LatticeNode, EndpointRow>;

export const MAX_EDGE_POINTS = 16;
/** Between two points that the resident plays back; metres. */
export const MAX_POINT_GAP = 0.07500001;

const lengthOf = ({ points }: EndpointRow) => polylineLength(points);

const shortest = (rows: readonly EndpointRow[]) =>
  [...rows].sort((a, b) => lengthOf(a) - lengthOf(b)).at(0) ?? null;

function keepShorter(owners: Owners, row: EndpointRow): void {
  const known = owners.get(row.node);
  if (!known || lengthOf(row) < lengthOf(known)) owners.set(row.node, row);
}

export const isDense = (points: readonly Vector3[]) =>
  pairsOf(points).every(([a, b]) => a.distanceTo(b) <= MAX_POINT_GAP);

/** The polyline between two linked nodes, if it can be played back. */
export function groundedStoredEdge(from: LatticeNode, to: LatticeNode): Vector3[] | null {
  const points = from.segments.get(to);
  if (!points || points.length < 2 || points.length > MAX_EDGE_POINTS) return null;
  const joins = points[0].equals(from.point) && points[points.length - 1].equals(to.point);
  return joins && isDense(points) ? points : null;
}

/** Tells from which nodes a standing point hangs. Each of them keeps its shortest way there. */
export function createGroundedEndpointIndex(
  nodes: readonly LatticeNode[],
  options: EndpointIndexOptions,
) {
  const places = new Map<string, Owners>();
  function keep(row: EndpointRow): void {
    const owners = places.get(pointKey(row.point)) ?? new Map();
    places.set(pointKey(row.point), owners);
    keepShorter(owners, row);
  }
  for (const node of nodes) keep(ownRow(node));
  const nodeKeys = new Set(places.keys());
  const rowsAt = (point: Vector3) => [...(places.get(pointKey(point))?.values() ?? [])];

  function attach(target: Vector3, firstOnly: boolean): EndpointRow[] {
    const all = [...places.values()].flatMap((owners) => [...owners.values()]);
    const attached: Owners = new Map();
    for (const near of withinReach(all, target, MAX_ATTACHMENTS)) {
      const row = extendRow(near, target, options);
      if (row) keepShorter(attached, row);
      if (row && firstOnly) break;
    }
    return [...attached.values()];
  }

  /** A row for each owner. An unknown point is attached by straight edges, which aren't kept. */
  function resolveAll(point: Vector3, { firstOnly = false } = {}): EndpointRow[] {
    if (!isFinitePoint(point)) return [];
    if (places.has(pointKey(point))) return rowsAt(point);
    const target = standingPointNear(point, options);
    if (!target) return [];
    return places.has(pointKey(target)) ? rowsAt(target) : attach(target, firstOnly);
  }

  return {
    resolveAll,
    resolve: (point: Vector3) => shortest(resolveAll(point, { firstOnly: true })),
    exact: (point: Vector3) => (isFinitePoint(point) ? shortest(rowsAt(point)) : null),
    register(point: Vector3, node: LatticeNode, points: readonly Vector3[]): EndpointRow | null {
      const prefixes = prefixRows(point, node, points);
      if (!prefixes) return null;
      for (const row of prefixes) if (!nodeKeys.has(pointKey(row.point))) keep(row);
      if (nodeKeys.has(pointKey(point))) return shortest(rowsAt(point));
      return places.get(pointKey(point))?.get(node) ?? null;
    },
  };
}

const overStoredEdges = (node: LatticeNode) =>
  node.links.flatMap((next) => {
    const edge = groundedStoredEdge(node, next);
    return edge ? [[next, polylineLength(edge)] as const] : [];
  });

/** The shortest way from any start row to any end row, by the length of what is played back. */
export function findGroundedEndpointChain(
  starts: readonly EndpointRow[],
  ends: readonly EndpointRow[],
): GroundedEndpointChain {
  const prices = (rows: readonly EndpointRow[]) =>
    new Map(rows.map((row) => [row.node, lengthOf(row)]));
  const found = cheapestChain(prices(starts), prices(ends), overStoredEdges);
  const chain = found.chain ?? [];
  let { cost } = found;
  let best: Omit<GroundedEndpointChain, "expanded"> = {
    first: starts.find(({ node }) => node === chain.at(0)),
    last: ends.find(({ node }) => node === chain.at(-1)),
    chain,
    shared: null,
  };
  for (const first of starts) {
    const last = ends.find(({ node }) => node === first.node);
    const shared = last && commonLegacyEndpointRoute(first, last);
    if (!shared || polylineLength(shared) > cost) continue;
    cost = polylineLength(shared);
    best = { first, last, chain: [first.node], shared };
  }
  return { ...best, expanded: found.expanded };
}
