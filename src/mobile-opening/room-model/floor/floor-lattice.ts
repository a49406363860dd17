import { NEIGHBOURS } from "../../../lib/neighbours.ts";
import type { LatticeNode, StandingPoint } from "../floor-graph-port.ts";
import { linkNodes } from "./floor-samples.ts";
import {
  addNode,
  type GraphBuild,
  giveWay,
  preparedSampler,
  sampleSegment,
} from "./graph-build.ts";

export interface LatticeLevel {
  step: number;
  added: number;
  /** How many there are after this level. */
  nodes: number;
}

const NODES_A_SLICE = 5;

const rounded = (value: number) => Number(value.toFixed(6)) + 0;

/**
 * Grows a four-neighbour lattice from the build's first node, at each spacing in turn. `blocked` are
 * standing points beside it that no straight edge reached.
 */
export async function growLattice(build: GraphBuild, spacings: readonly number[]) {
  const { samples, spawn, step, nodes, maxNodes, preparation } = build;
  const sample = preparedSampler(build);
  const byPlace = new Map<string, LatticeNode>([["0,0", nodes[0]]]);
  const blocked = new Map<string, StandingPoint>();
  const levels: LatticeLevel[] = [];

  async function reach(node: LatticeNode, x: number, z: number): Promise<void> {
    const key = `${x},${z}`;
    const known = byPlace.get(key);
    if (known ? node.segments.has(known) : nodes.length >= maxNodes) return;
    const point = known?.point ?? (await sample(spawn.x + x * step, spawn.z + z * step));
    if (!point) return;
    const edge = preparation
      ? await sampleSegment(sample, node.point, point, samples.probeStep)
      : samples.segment(node.point, point);
    if (!edge) {
      if (!known) blocked.set(key, point);
      return;
    }
    const neighbour = known ?? addNode(build, point, x, z);
    byPlace.set(key, neighbour);
    blocked.delete(key);
    linkNodes(node, neighbour, edge);
  }

  for (const spacing of spacings) {
    const stride = spacing / step;
    const before = nodes.length;
    // The list grows while it is walked.
    for (const [position, node] of nodes.entries()) {
      await giveWay(build, position % NODES_A_SLICE === 0);
      for (const [dx, dz] of NEIGHBOURS) {
        await preparation?.checkpoint();
        await reach(node, rounded(node.x + dx * stride), rounded(node.z + dz * stride));
      }
    }
    levels.push({ step: spacing, added: nodes.length - before, nodes: nodes.length });
    if (nodes.length >= maxNodes) break;
  }
  return { levels, blocked: [...blocked.values()] };
}
