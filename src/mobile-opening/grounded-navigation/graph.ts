/** The walking graph over a grounded floor. It keeps sparse points; the floor proves what lies between. */
import type { Box3, Vector3 } from "three";
import { abortError } from "../../lib/abort.ts";
import {
  EDGE_SPACING,
  type FloorProbes,
  LATTICE_STEP,
  latticeNode,
  link,
  MAX_NODES,
} from "../navigation/graph/floor-probes.ts";
import { joinRows } from "../navigation/graph/lattice-paths.ts";
import {
  runConnectorSearch,
  solveLegacyLocalConnectorSteps,
} from "../navigation/graph/legacy-navigation-connectors.ts";
import { MAX_ATTACHMENTS } from "../navigation/graph/legacy-navigation-endpoints.ts";
import {
  flatDistance,
  isSamePoint,
  pairsOf,
  sampleAt,
  toPoint,
  withinReach,
} from "../navigation/graph/polylines.ts";
import { nodesOf, type StoredGraph } from "../navigation/sidecar/stored-graph.ts";
import type { FloorGraph, LatticeNode } from "../room-model/floor-graph-port.ts";
import {
  createGroundedEndpointIndex,
  findGroundedEndpointChain,
  groundedStoredEdge,
  isDense,
  MAX_EDGE_POINTS,
} from "./endpoints.ts";
import type { GroundedFloor } from "./floor.ts";
import { growLattice, latticeDiagnostics } from "./lattice.ts";

export interface GroundedNavigationOptions {
  floor: GroundedFloor;
  bounds: Box3;
  seed: Vector3;
  step?: number;
  maxNodes?: number;
  current?(): boolean;
  yieldFn?(): unknown;
  /** Without it, the graph is grown from the seed. */
  storedGraph?: StoredGraph | null;
  /** Knows no occupants, and measures the seed of a stored graph. */
  staticFloor?: GroundedFloor;
  localConnectorBudget?: number;
  /** Prepared destinations become nodes, and a stored seed without links gets some. */
  growLocalTopology?: boolean;
}

export type GroundedGraph = ReturnType<typeof graphOperations>;
type EmptyGraph = Pick<FloorGraph, "route" | "prepareDestination" | "isCurrent" | "diagnostics"> & {
  nodes: LatticeNode[];
  floor?: undefined;
};

type Build = ReturnType<typeof startBuild>;
type Graph = Build & { nodes: LatticeNode[]; endpoints: ReturnType<typeof indexEndpoints> };

const GROUNDED_NAVIGATION_POLICY = "grounded-navigation/experiment-20261028-r2";
const MAX_GROWN_NODES = 128;

const rootAt = (floor: GroundedFloor, x: number, z: number) => {
  const contact = floor.contactAt(x, z);
  return contact.status === "supported" ? contact.point : null;
};

/** The fewest measured root points along a proved way; where the floor rises it takes more. */
function playback(floor: GroundedFloor, a: Vector3, b: Vector3): Vector3[] | null {
  const least = Math.max(1, Math.ceil(flatDistance(a, b) / EDGE_SPACING - 1e-9));
  for (let count = least; count <= 2 * least; count += 1) {
    const between = Array.from({ length: count - 1 }, (_, at) =>
      rootAt(floor, ...sampleAt(a, b, at + 1, count)),
    );
    if (!between.every((point) => point !== null)) return null;
    const points = [a.clone(), ...between, b.clone()];
    if (isDense(points)) return points;
  }
  return null;
}

function startBuild(options: GroundedNavigationOptions) {
  const { floor, current = () => true, yieldFn = () => {} } = options;
  const { step = LATTICE_STEP, maxNodes = MAX_NODES } = options;
  const geometryRevision = floor.geometryRevision();
  const diagnostics = {
    ...latticeDiagnostics(maxNodes),
    fullGraphBuilds: options.storedGraph ? 0 : 1,
    segmentProofs: 0,
    maxPlaybackPointsPerEdge: 0,
    connectorRefinements: 0,
  };
  function isCurrent(): boolean {
    try {
      return (
        current() === true && floor.isCurrent() && floor.geometryRevision() === geometryRevision
      );
    } catch {
      return false;
    }
  }
  function check(): void {
    if (!isCurrent()) throw abortError("Grounded graph owner changed");
  }
  const probes: FloorProbes = {
    clear(x, z) {
      check();
      return rootAt(floor, x, z);
    },
    segment(a, b, takeSample) {
      check();
      diagnostics.segmentProofs += 1;
      if (floor.proveSegment(a, b, { takeSample }).status !== "supported") return null;
      const points = playback(floor, a, b);
      const most = Math.max(diagnostics.maxPlaybackPointsPerEdge, points?.length ?? 0);
      diagnostics.maxPlaybackPointsPerEdge = most;
      return points;
    },
  };
  const owner = { geometryRevision, isCurrent, check };
  return { ...options, ...probes, ...owner, step, maxNodes, yieldFn, diagnostics };
}

function attachLoneSeed(build: Build, nodes: LatticeNode[], seed: Vector3): void {
  const lone = nodes.find(({ point }) => isSamePoint(point, seed));
  if (!lone || lone.links.length) return;
  const others = nodes.filter((node) => node !== lone);
  for (const node of withinReach(others, seed, MAX_ATTACHMENTS)) {
    const edge = build.segment(lone.point, node.point);
    if (edge && edge.length <= MAX_EDGE_POINTS) link(lone, node, edge);
  }
  Object.assign(build.diagnostics, { liveSeedConnections: lone.links.length });
}

async function makeNodes(build: Build): Promise<LatticeNode[] | null> {
  const { seed, storedGraph, floor, staticFloor = floor } = build;
  const origin = storedGraph ? rootAt(staticFloor, seed.x, seed.z) : build.clear(seed.x, seed.z);
  if (!origin) return null;
  if (!storedGraph) return growLattice({ ...build, origin });
  const nodes = nodesOf(storedGraph);
  if (build.growLocalTopology) attachLoneSeed(build, nodes, origin);
  return nodes;
}

function indexEndpoints({ clear, segment, floor, storedGraph }: Build, nodes: LatticeNode[]) {
  const maxHeightGap = floor.policy.maxRootGap;
  const endpoints = createGroundedEndpointIndex(nodes, { clear, segment, maxHeightGap });
  for (const node of nodes) {
    for (const next of node.links) {
      const edge = groundedStoredEdge(node, next);
      if (edge) endpoints.register(next.point, node, edge);
    }
  }
  for (const { point, node, points } of storedGraph?.connectors ?? []) {
    const row = endpoints.register(toPoint(point), nodes[node], points.map(toPoint));
    if (!row) throw new Error("grounded-hydration-connector-invalid");
  }
  return endpoints;
}

/** Proved anew on the live floor, so that whoever has stepped into the way since is respected. */
function findRoute(graph: Graph, from: Vector3, to: Vector3): Vector3[] | null {
  const { endpoints, segment, diagnostics } = graph;
  if (!graph.isCurrent()) return null;
  const [starts, ends] = [endpoints.resolveAll(from), endpoints.resolveAll(to)];
  if (!starts.length || !ends.length) return null;
  const { first, last, chain, shared, expanded } = findGroundedEndpointChain(starts, ends);
  Object.assign(diagnostics, { endpointRouteExpanded: expanded });
  if (!first || !last) return null;
  const path = (shared ?? joinRows(first, last, chain).samples).map((point) => point.clone());
  return pairsOf(path).every(([a, b]) => segment(a, b)) ? path : null;
}

function growNode(graph: Graph, from: LatticeNode, target: Vector3, edge: Vector3[]): void {
  if (!graph.growLocalTopology || graph.nodes.length >= MAX_GROWN_NODES) return;
  const node = latticeNode(target.clone(), target.x, target.z);
  link(from, node, edge);
  graph.nodes.push(node);
  graph.endpoints.register(node.point, node, [node.point]);
}

async function prepareDestination(
  graph: Graph,
  point: Vector3,
  { signal, coarseFirst = false }: { signal?: AbortSignal | null; coarseFirst?: boolean } = {},
): Promise<Vector3 | null> {
  const { nodes, bounds, clear, segment, endpoints, diagnostics } = graph;
  const check = () => {
    signal?.throwIfAborted();
    graph.check();
  };
  check();
  const known = endpoints.resolve(point);
  const target = known ? null : clear(point.x, point.z);
  check();
  if (!target) return known?.point.clone() ?? null;
  const steps = solveLegacyLocalConnectorSteps(target, {
    nodes,
    clear,
    segment,
    bounds,
    maxNodes: graph.localConnectorBudget,
    coarseFirst: graph.growLocalTopology && coarseFirst,
    diagonalAdmission: "continuous-swept-proof",
  });
  const result = await runConnectorSearch(steps, check, graph.yieldFn);
  diagnostics.connectorRefinements += 1;
  Object.assign(diagnostics, {
    localConnectorExpanded: result.expanded,
    localConnectorSamples: result.samples,
    localConnectorReason: result.reason ?? null,
    localConnectorResolution: result.searchResolution ?? null,
    localConnectorPasses: result.searchPasses ?? 1,
  });
  if (result.status !== "ready") return null;
  const row = endpoints.register(target, result.node, result.points);
  if (row) growNode(graph, result.node, target, result.points);
  return row?.point.clone() ?? null;
}

function graphOperations(graph: Graph) {
  const { nodes, endpoints, floor, isCurrent, geometryRevision, diagnostics } = graph;
  const waypoints = new WeakSet<Vector3>();
  const edgeSizes = nodes.flatMap(({ segments }) =>
    [...segments.values()].map(({ length }) => length),
  );
  const port = {
    nodes,
    route(from, to) {
      const path = findRoute(graph, from, to);
      for (const point of path ?? []) waypoints.add(point);
      return path;
    },
    canRoute: (from, to) => findRoute(graph, from, to) !== null,
    destination: (point) => (isCurrent() && endpoints.resolve(point)?.point.clone()) || null,
    prepareDestination: (point, request?) => prepareDestination(graph, point, request),
    nearest: (point) => endpoints.resolve(point)?.node ?? null,
    isRouteWaypoint: (point) => isCurrent() && waypoints.has(point),
    maxStep: floor.policy.maxStep,
    policy: GROUNDED_NAVIGATION_POLICY,
    isCurrent,
    diagnostics,
  } satisfies FloorGraph;
  return {
    ...port,
    connectorFor: endpoints.exact,
    /** The way to a point that needn't be an endpoint yet. */
    resolveEndpoint: endpoints.resolve,
    geometryRevision,
    playbackEvidence: {
      spacing: EDGE_SPACING,
      maxPointsPerGraphEdge: Math.max(0, ...edgeSizes),
      continuousSweepSpacing: floor.policy.sweepSpacing,
    },
    floor,
  };
}

/** A seed that doesn't stand gives a graph without nodes and without `floor`. */
export async function buildGroundedNavigation(
  options: GroundedNavigationOptions,
): Promise<GroundedGraph | EmptyGraph> {
  const build = startBuild(options);
  const nodes = await makeNodes(build);
  if (!nodes) return { nodes: [], route: () => null, diagnostics: build.diagnostics };
  return graphOperations({ ...build, nodes, endpoints: indexEndpoints(build, nodes) });
}
