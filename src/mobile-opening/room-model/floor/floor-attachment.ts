import type { LatticeNode, StandingPoint } from "../floor-graph-port.ts";
import { FINE_PROBE, linkNodes, NODE_REACH, planDistance } from "./floor-samples.ts";
import {
  addNode,
  type GraphBuild,
  giveWay,
  preparedSampler,
  type Sampler,
  sampleSegment,
} from "./graph-build.ts";

export interface LocalPreparation {
  added: number;
  targets: number;
  samples: number;
}

/** A cell of the fine search, counted from the point that is to be attached. */
interface Entry {
  i: number;
  j: number;
  point: StandingPoint;
  cost: number;
  /** The cost and the least that is still to go. */
  estimate: number;
  parent?: Entry;
  /** The samples from the parent to here. */
  edge?: StandingPoint[];
}

const CELL = 0.025;
const MAX_TARGETS = 24;
const MAX_SAMPLES = 4096;
const PER_TARGET = { samples: 768, expansions: 256, closed: 128 };
const SAMPLES_A_SLICE = 8;
// biome-ignore format: one line a direction hides the order.
const AROUND_CELL = [[-1, 0], [1, 0], [0, 1], [0, -1], [-1, 1], [-1, -1], [1, 1], [1, -1]] as const;

/** Only new samples count; beyond the budget there is no floor. */
function budgetedSampler(build: GraphBuild, tally: LocalPreparation): Sampler {
  const sample = preparedSampler(build);
  const limit = Math.min(MAX_SAMPLES, tally.samples + PER_TARGET.samples);
  return async (x, z) => {
    const isNew = !build.samples.isKnown(x, z);
    if (isNew && tally.samples >= limit) return null;
    if (isNew) tally.samples += 1;
    await giveWay(build, isNew && tally.samples % SAMPLES_A_SLICE === 0);
    return sample(x, z);
  };
}

function takeCheapest(open: Entry[]): Entry {
  const at = open.reduce(
    (best, { estimate }, at) => (estimate < open[best].estimate ? at : best),
    0,
  );
  return open.splice(at, 1)[0];
}

async function joinToGraph(entry: Entry, nodes: readonly LatticeNode[], sample: Sampler) {
  for (const node of nodes) {
    if (planDistance(node.point, entry.point) > 1.5 * CELL) continue;
    const edge = await sampleSegment(sample, node.point, entry.point, FINE_PROBE);
    if (edge) return { entry, node, edge };
  }
  return undefined;
}

/** A* on a fine grid from the target until one of the nodes is a step away. */
async function searchGap(target: StandingPoint, nodes: readonly LatticeNode[], sample: Sampler) {
  const open: Entry[] = [{ i: 0, j: 0, point: target, cost: 0, estimate: 0 }];
  const closed = new Set<string>();

  async function expand(parent: Entry): Promise<void> {
    for (const [di, dj] of AROUND_CELL) {
      const [i, j] = [parent.i + di, parent.j + dj];
      if (closed.has(`${i},${j}`) || Math.hypot(i, j) * CELL > NODE_REACH) continue;
      const point = await sample(target.x + i * CELL, target.z + j * CELL);
      if (!point) continue;
      const cost = parent.cost + Math.hypot(di, dj) * CELL;
      const left = Math.min(...nodes.map((node) => planDistance(node.point, point)));
      open.push({ i, j, point, cost, estimate: cost + left, parent });
    }
  }

  for (let taken = 0; taken < PER_TARGET.expansions; taken += 1) {
    if (!open.length || closed.size >= PER_TARGET.closed) break;
    const entry = takeCheapest(open);
    const key = `${entry.i},${entry.j}`;
    if (closed.has(key)) continue;
    if (entry.parent) {
      const edge = await sampleSegment(sample, entry.parent.point, entry.point, FINE_PROBE);
      if (!edge) continue;
      entry.edge = edge;
    }
    closed.add(key);
    const joint = await joinToGraph(entry, nodes, sample);
    if (joint) return joint;
    await expand(entry);
  }
  return undefined;
}

function addChain(
  build: GraphBuild,
  chain: Entry[],
  from: LatticeNode,
  firstEdge: StandingPoint[],
) {
  const { spawn, step } = build;
  let [last, edge] = [from, firstEdge];
  for (const entry of chain) {
    const { point } = entry;
    const node = addNode(build, point, (point.x - spawn.x) / step, (point.z - spawn.z) / step);
    node.micro = true;
    linkNodes(last, node, edge);
    [last, edge] = [node, [...(entry.edge ?? [])].reverse()];
  }
}

/** Leads strings of close nodes round corners, to standing points that the lattice could not reach. */
export async function attachBlockedPoints(
  build: GraphBuild,
  blocked: readonly StandingPoint[],
): Promise<LocalPreparation> {
  const { nodes, maxNodes } = build;
  const tally = { added: 0, targets: 0, samples: 0 };
  const fromOrigin = (point: StandingPoint) => point.distanceTo(nodes[0].point);
  const targets = [...blocked].sort((a, b) => fromOrigin(a) - fromOrigin(b));
  for (const target of targets.slice(0, MAX_TARGETS)) {
    if (tally.samples >= MAX_SAMPLES || nodes.length >= maxNodes) break;
    tally.targets += 1;
    const near = nodes.filter(({ point }) => point.distanceTo(target) <= NODE_REACH);
    if (!near.length || near.some(({ point }) => point.distanceTo(target) <= 1e-5)) continue;
    const joint = await searchGap(target, near, budgetedSampler(build, tally));
    if (!joint) continue;
    const chain: Entry[] = [];
    for (let entry: Entry | undefined = joint.entry; entry; entry = entry.parent) chain.push(entry);
    if (nodes.length + chain.length > maxNodes) break;
    addChain(build, chain, joint.node, joint.edge);
    tally.added += chain.length;
  }
  return tally;
}
