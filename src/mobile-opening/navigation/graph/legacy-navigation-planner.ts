import { MinHeap } from "../../../lib/min-heap.ts";
import type { LatticeNode } from "../../room-model/floor-graph-port.ts";
import { pairsOf } from "./polylines.ts";

export interface NavigationChain {
  /** From the start to the end, both included. */
  chain: LatticeNode[] | null;
  turns: number;
  diagonalEdges: number;
  expanded: number;
}

/** The ways on from a node that was reached from `before`, each with its cost. */
type Onward = (node: LatticeNode, before?: LatticeNode) => (readonly [LatticeNode, number])[];

/** The detour that is worth saving one turn; metres. */
const TURN_COST = 0.1;

/** The cheapest chain from any start to any end. Both maps give what it costs to use that node. */
export function cheapestChain(
  starts: ReadonlyMap<LatticeNode, number>,
  ends: ReadonlyMap<LatticeNode, number>,
  onward: Onward,
) {
  type Visit = { node: LatticeNode; cost: number; before?: Visit };
  const open = new MinHeap<Visit>();
  const closed = new Set<LatticeNode>();
  for (const [node, cost] of starts) open.push({ node, cost }, cost);
  let best: Visit | undefined;
  let cost = Infinity;
  for (let visit = open.pop(); visit && visit.cost < cost; visit = open.pop()) {
    if (closed.has(visit.node)) continue;
    closed.add(visit.node);
    const total = visit.cost + (ends.get(visit.node) ?? Infinity);
    if (total < cost) [best, cost] = [visit, total];
    for (const [node, price] of onward(visit.node, visit.before?.node)) {
      const next = { node, cost: visit.cost + price, before: visit };
      if (!closed.has(node)) open.push(next, next.cost);
    }
  }
  const chain: LatticeNode[] = [];
  for (let visit = best; visit; visit = visit.before) chain.unshift(visit.node);
  return { chain: best ? chain : null, cost, expanded: closed.size };
}

const isTurn = (a: LatticeNode, b: LatticeNode, c: LatticeNode) =>
  b.x - a.x !== c.x - b.x || b.z - a.z !== c.z - b.z;

const overLattice: Onward = (node, before) =>
  [...node.links, ...(node.shortcuts?.keys() ?? [])].map((next) => {
    const turning = before && isTurn(before, node, next) ? TURN_COST : 0;
    return [next, node.point.distanceTo(next.point) + turning];
  });

/** A short chain of links and shortcuts, which prefers going straight on. */
export function findLegacyNavigationChain(start: LatticeNode, end: LatticeNode): NavigationChain {
  const only = (node: LatticeNode) => new Map([[node, 0]]);
  const { chain, expanded } = cheapestChain(only(start), only(end), overLattice);
  const steps = pairsOf(chain ?? []);
  return {
    chain,
    turns: pairsOf(steps).filter(([[a, b], [, c]]) => isTurn(a, b, c)).length,
    diagonalEdges: steps.filter(([a, b]) => a.shortcuts?.has(b)).length,
    expanded,
  };
}
