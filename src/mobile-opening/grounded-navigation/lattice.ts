/** Grows a grounded graph over a whole room. Only a sidecar's producer has the time for that. */
import type { Vector3 } from "three";
import {
  cellKey,
  type FloorProbes,
  latticeNode,
  link,
  NEIGHBOUR_CELLS,
} from "../navigation/graph/floor-probes.ts";
import type { LatticeNode } from "../room-model/floor-graph-port.ts";
import { MAX_EDGE_POINTS } from "./endpoints.ts";

export const latticeDiagnostics = (maxNodes: number) => ({
  refinementContacts: 0,
  refinementContactBudget: 25 * maxNodes,
  refinementSweepSamples: 0,
  refinementSweepBudget: 256 * maxNodes,
  refinedNodes: 0,
  coverageLimited: false,
});

export interface LatticeOptions extends FloorProbes {
  origin: Vector3;
  step: number;
  maxNodes: number;
  diagnostics: ReturnType<typeof latticeDiagnostics>;
  check(): void;
  yieldFn(): unknown;
}

interface Growth extends LatticeOptions {
  cells: Map<string, LatticeNode>;
  proposals: Map<string, Vector3 | null>;
}

const FIFTHS = [-2, -1, 0, 1, 2];
/** Where else in a cell a node may lie, in steps from its centre; the nearest first. */
const REFINEMENTS = FIFTHS.flatMap((i) => FIFTHS.map((j) => [i, j]))
  .sort(([a, b], [c, d]) => a * a + b * b - (c * c + d * d))
  .slice(1)
  .map(([i, j]) => [i / 5, j / 5]);

const standingAt = ({ clear, origin, step }: Growth, x: number, z: number) =>
  clear(origin.x + x * step, origin.z + z * step);

function proposal(growth: Growth, x: number, z: number): Vector3 | null {
  const { proposals, diagnostics } = growth;
  const known = proposals.get(cellKey(x, z));
  if (known !== undefined) return known;
  if (diagnostics.refinementContacts >= diagnostics.refinementContactBudget) {
    diagnostics.coverageLimited = true;
    return null;
  }
  diagnostics.refinementContacts += 1;
  const point = standingAt(growth, x, z);
  proposals.set(cellKey(x, z), point);
  return point;
}

/** An edge into a cell whose centre can't be reached. */
function refinedEdge(growth: Growth, from: Vector3, x: number, z: number): Vector3[] | null {
  const { diagnostics } = growth;
  const charge = () => ++diagnostics.refinementSweepSamples <= diagnostics.refinementSweepBudget;
  for (const [dx, dz] of REFINEMENTS) {
    if (diagnostics.refinementSweepSamples >= diagnostics.refinementSweepBudget) {
      diagnostics.coverageLimited = true;
      break;
    }
    const point = proposal(growth, x + dx, z + dz);
    const edge = point && point.distanceTo(from) > 1e-6 && growth.segment(from, point, charge);
    if (edge && edge.length <= MAX_EDGE_POINTS) return edge;
  }
  return null;
}

function joinNeighbours(growth: Growth, node: LatticeNode, mayRefine: boolean): void {
  const { cells, diagnostics } = growth;
  for (const [dx, dz] of NEIGHBOUR_CELLS) {
    const [x, z] = [node.x + dx, node.z + dz];
    const known = cells.get(cellKey(x, z));
    if (known && node.segments.has(known)) continue;
    const point = known?.point ?? standingAt(growth, x, z);
    const plain = point && growth.segment(node.point, point);
    const edge = plain ?? (mayRefine && !known ? refinedEdge(growth, node.point, x, z) : null);
    if (!edge || edge.length > MAX_EDGE_POINTS) continue;
    if (!known && cells.size >= growth.maxNodes) return;
    const next = known ?? latticeNode(edge[edge.length - 1], x, z);
    if (!plain) diagnostics.refinedNodes += 1;
    cells.set(cellKey(x, z), next);
    link(node, next, edge);
  }
}

/** First the centres of the cells, then whatever a small shift makes reachable besides. */
export async function growLattice(options: LatticeOptions): Promise<LatticeNode[]> {
  const { origin, maxNodes, check, yieldFn } = options;
  const cells = new Map([[cellKey(0, 0), latticeNode(origin, 0, 0)]]);
  const growth: Growth = { ...options, cells, proposals: new Map() };
  for (const mayRefine of [false, true]) {
    let walked = 0;
    // The walk reaches the nodes that it adds.
    for (const node of cells.values()) {
      if (cells.size >= maxNodes) break;
      check();
      if (walked++ % 5 === 0) await yieldFn();
      check();
      joinNeighbours(growth, node, mayRefine);
    }
  }
  if (cells.size >= maxNodes) options.diagnostics.coverageLimited = true;
  return [...cells.values()];
}
