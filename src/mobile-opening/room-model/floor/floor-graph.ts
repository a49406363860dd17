import type { Box3, Vector3 } from "three";
import { yieldToTimers } from "../../../lib/yielding.ts";
import type { SurfaceSupport } from "../../geometry/presence-geometry-runtime.ts";
import { type FloorGraph, type LatticeNode, MAX_STEP } from "../floor-graph-port.ts";
import { attachBlockedPoints, type LocalPreparation } from "./floor-attachment.ts";
import { growLattice, type LatticeLevel } from "./floor-lattice.ts";
import { createFloorRoutes } from "./floor-routes.ts";
import { COARSE_PROBE, createFloorSamples, type FloorSampling } from "./floor-samples.ts";
import { addNode, type GraphBuild, preparedSampler } from "./graph-build.ts";
import { SEAM_RADIUS } from "./step-support.ts";

export interface FloorGraphOptions
  extends Partial<FloorSampling>,
    Partial<Pick<GraphBuild, "signal" | "step" | "maxNodes" | "yieldFn" | "preparation">> {
  /** Finer spacings than `step`, tried in turn while there are nodes to spend. */
  refinements?: readonly number[];
}

/** A graph whose every node and edge was proved on the room's triangles. It never grows. */
export interface ProvedFloorGraph extends ReturnType<typeof createFloorRoutes> {
  nodes: readonly LatticeNode[];
  nearest(point: Vector3): LatticeNode;
  floorY: number;
  maxStep: number;
  levels: LatticeLevel[];
  localPreparation: LocalPreparation;
  nodeBudget: number;
  /** There may be more floor than the graph knows. */
  budgetReached: boolean;
}

/** What a spawn gives at which nobody can stand. */
export type EmptyFloorGraph = Pick<FloorGraph, "route"> & { nodes: readonly [] };

export const hasFloor = (graph: ProvedFloorGraph | EmptyFloorGraph): graph is ProvedFloorGraph =>
  graph.nodes.length > 0;

/** The floor that a body can reach from the spawn, as a lattice anchored there. */
export async function buildFloorGraph(
  support: SurfaceSupport,
  bounds: Box3,
  spawn: Vector3,
  {
    step = 0.3,
    refinements = [],
    maxNodes = 900,
    floorY = spawn.y,
    maxStep = MAX_STEP,
    probeStep = COARSE_PROBE,
    seamRadius = SEAM_RADIUS,
    yieldFn = yieldToTimers,
    signal,
    preparation,
  }: FloorGraphOptions = {},
): Promise<ProvedFloorGraph | EmptyFloorGraph> {
  const samples = createFloorSamples(support, bounds, { floorY, maxStep, probeStep, seamRadius });
  const nodes: LatticeNode[] = [];
  const build: GraphBuild = { samples, spawn, step, maxNodes, nodes, signal, preparation, yieldFn };
  const origin = await preparedSampler(build)(spawn.x, spawn.z);
  if (!origin) return { nodes: [], route: () => null };
  addNode(build, origin, 0, 0);
  const finer = refinements.filter((spacing) => spacing > 0 && spacing < step);
  const { levels, blocked } = await growLattice(build, [step, ...new Set(finer)]);
  const localPreparation = await attachBlockedPoints(build, blocked);
  return {
    ...createFloorRoutes(samples, nodes),
    nodes,
    nearest: (point) =>
      nodes.reduce((a, b) => (b.point.distanceTo(point) < a.point.distanceTo(point) ? b : a)),
    floorY,
    maxStep,
    levels,
    localPreparation,
    nodeBudget: maxNodes,
    budgetReached: nodes.length >= maxNodes,
  };
}

/** The same, fine enough to lead between furniture. */
export const buildReachableFloorGraph: typeof buildFloorGraph = (support, bounds, spawn, options) =>
  buildFloorGraph(support, bounds, spawn, { ...options, refinements: [0.15, 0.075] });
