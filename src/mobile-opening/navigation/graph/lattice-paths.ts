/** What a graph that was flooded here and one that was published do alike. */
import type { Box3, Vector3 } from "three";
import { type LatticeNode, STANDING_LIFT } from "../../room-model/floor-graph-port.ts";
import type { FloorProbes } from "./floor-probes.ts";
import {
  type LocalConnectorResult,
  runConnectorSearch,
  solveLegacyLocalConnectorSteps,
} from "./legacy-navigation-connectors.ts";
import {
  commonLegacyEndpointRoute,
  type EndpointRow,
  type LegacyEndpointIndex,
} from "./legacy-navigation-endpoints.ts";
import { flatDistance, pairsOf, reversed } from "./polylines.ts";

export interface Lattice extends FloorProbes {
  nodes: readonly LatticeNode[];
  bounds: Box3;
  endpoints: LegacyEndpointIndex;
}

/** Metres of height for each metre walked. */
const MAX_SLOPE = 0.9;

export function nearestNode({ nodes, endpoints }: Lattice, point: Vector3): LatticeNode | null {
  const distance = (node: LatticeNode) => node.point.distanceToSquared(point);
  const nearer = (best: LatticeNode | null, node: LatticeNode) =>
    !best || distance(node) < distance(best) ? node : best;
  return endpoints.exact(point)?.node ?? nodes.reduce(nearer, null);
}

/** The graph's own samples from one row to another; `interior` are those along the chain. */
export function joinRows(first: EndpointRow, last: EndpointRow, chain: readonly LatticeNode[]) {
  const shared = commonLegacyEndpointRoute(first, last);
  if (shared) return { samples: shared, interior: [] };
  const interior = pairsOf(chain).flatMap(
    ([a, b]) => (a.shortcuts?.get(b) ?? a.segments.get(b))?.slice(1) ?? [],
  );
  return { samples: [...reversed(first.points), ...interior, ...last.points.slice(1)], interior };
}

/** Copies that rise ahead of a step and settle behind it. None lies lower than its sample. */
export function liftOverSteps(samples: readonly Vector3[]): Vector3[] {
  const path = samples.map((sample) => sample.clone());
  for (const [before, point] of [...pairsOf(path), ...pairsOf(reversed(path))]) {
    point.y = Math.max(point.y, before.y - MAX_SLOPE * flatDistance(before, point));
  }
  return path;
}

/** The height from which the body is tested at a point of a path. */
export function bodyBaseAt({ clear }: FloorProbes, { x, y, z }: Vector3): number {
  return Math.max(y - STANDING_LIFT, clear(x, z)?.navigationBodyY ?? -Infinity);
}

/** The standing point there, for which a connector is searched and kept when the graph has none. */
export async function connectDestination(
  lattice: Lattice,
  point: Vector3,
  search: { check(): void; yieldFn(): unknown; onResult(result: LocalConnectorResult): void },
): Promise<Vector3 | null> {
  const { nodes, bounds, clear, segment, endpoints } = lattice;
  const known = endpoints.resolve(point);
  if (known) return known.point.clone();
  const target = clear(point.x, point.z);
  if (!target) return null;
  const steps = solveLegacyLocalConnectorSteps(target, { nodes, clear, segment, bounds });
  const result = await runConnectorSearch(steps, search.check, search.yieldFn);
  search.onResult(result);
  if (result.status !== "ready") return null;
  return endpoints.register(target, result.node, result.points)?.point.clone() ?? null;
}
