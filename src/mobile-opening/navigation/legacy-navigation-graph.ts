/** The walking graph of a sidecar of version 2. Its proofs spare body queries, and nothing else. */
import type { Box3, Vector3 } from "three";
import type { SurfaceSupport } from "../geometry/presence-geometry-runtime.ts";
import {
  type FloorGraph,
  MAX_STEP,
  type RouteOptions,
  STANDING_LIFT,
} from "../room-model/floor-graph-port.ts";
import { addShortcut, sampledProbes } from "./graph/floor-probes.ts";
import {
  bodyBaseAt,
  connectDestination,
  joinRows,
  type Lattice,
  liftOverSteps,
  nearestNode,
} from "./graph/lattice-paths.ts";
import { createLegacyEndpointIndex } from "./graph/legacy-navigation-endpoints.ts";
import { findLegacyNavigationChain } from "./graph/legacy-navigation-planner.ts";
import {
  HEIGHT_TOLERANCE,
  qualifyLegacyNavigationPoint,
} from "./graph/legacy-navigation-support.ts";
import { pairsOf, pointKey, toPoint } from "./graph/polylines.ts";
import {
  legacyArtifactError,
  type PublishedGraph,
  type StaticEdgeProof,
} from "./legacy-navigation-artifact.ts";
import type { MovementTest, Prospective } from "./movement-checks.ts";
import { BODY_WITNESS_KERNEL } from "./sidecar/legacy-navigation-identity.ts";
import { nodesOf } from "./sidecar/stored-graph.ts";

export interface RouteWaypointReceipt extends Partial<Omit<StaticEdgeProof, "point">> {
  point: Vector3;
  floorY: number;
  supportY: number;
  /** The sample has a published proof. */
  staticInterior: boolean;
  bodyProofSource: string;
}

export const graphDiagnostics = () => ({
  routeTurns: 0,
  routeShortcutEdges: 0,
  routeExpandedNodes: 0,
  routeDiagonalWaypoints: 0,
  routeStaticSamples: 0,
  routePlanningMs: 0,
  maxRoutePlanningMs: 0,
  availableShortcutEdges: 0,
  reusedStaticSamples: 0,
  localStaticBodyQueries: 0,
  localConnectorBodyQueries: 0,
  localConnectorRefinements: 0,
  readinessQueries: 0,
  materializedRoutePoints: 0,
});

export interface GraphRuntimeOptions {
  graph: PublishedGraph;
  support: SurfaceSupport;
  bounds: Box3;
  spawn: Vector3;
  floorY: number;
  kernelSha256: string;
  diagnostics: ReturnType<typeof graphDiagnostics>;
  check(): void;
  yieldFn(): unknown;
  movementBatch(prospective: Prospective): MovementTest;
  inspectAdmission(token: object, origin: Vector3): Prospective;
}

interface Runtime extends GraphRuntimeOptions, Lattice {
  proofs: Map<string, StaticEdgeProof>;
  needsWitness: boolean;
}

export type PublishedFloorGraph = ReturnType<typeof graphRuntime>;

export const LIVE_BODY_QUERY = "live-body-query";

export const legacyBodyWitness = ({ bodyWitnesses }: StaticEdgeProof, feetY: number) =>
  bodyWitnesses?.includes(feetY) ? "exact-body-witness" : undefined;

function openGraph(options: GraphRuntimeOptions): Runtime {
  const { graph, support, bounds, floorY } = options;
  const nodes = nodesOf(graph);
  for (const { from, to, points } of graph.shortcuts ?? []) {
    addShortcut(nodes[from], nodes[to], points.map(toPoint));
  }
  const probes = sampledProbes(
    (x, z) => qualifyLegacyNavigationPoint(support, bounds, floorY, x, z)?.point ?? null,
  );
  const endpoints = createLegacyEndpointIndex(nodes, probes);
  for (const { point, node, points } of graph.connectors) {
    endpoints.register(toPoint(point), nodes[node], points.map(toPoint));
  }
  options.diagnostics.availableShortcutEdges = graph.shortcuts?.length ?? 0;
  const proofs = new Map(graph.proofs.map((proof) => [pointKey(toPoint(proof.point)), proof]));
  const needsWitness = options.kernelSha256 === BODY_WITNESS_KERNEL;
  return { ...options, ...probes, nodes, endpoints, proofs, needsWitness };
}

/** Null when the admission has expired, or the start itself is refused. */
function admit(runtime: Runtime, from: Vector3, token?: object | null): MovementTest | null {
  const ask = () => (token ? runtime.inspectAdmission(token, from) : undefined);
  const prospective = ask();
  const refuses = runtime.movementBatch(prospective);
  // Reading the occupants ran foreign code.
  const isExpired = token && !(prospective && ask());
  runtime.check();
  return isExpired || refuses(from) ? null : refuses;
}

function planSamples(runtime: Runtime, from: Vector3, to: Vector3): Vector3[] | null {
  const { endpoints, proofs, diagnostics } = runtime;
  const [first, last] = [endpoints.resolve(from), endpoints.resolve(to)];
  if (!first || !last) return null;
  const started = performance.now();
  const { chain, ...plan } = findLegacyNavigationChain(first.node, last.node);
  const planningMs = performance.now() - started;
  diagnostics.routePlanningMs = planningMs;
  diagnostics.maxRoutePlanningMs = Math.max(diagnostics.maxRoutePlanningMs, planningMs);
  diagnostics.routeTurns = plan.turns;
  diagnostics.routeShortcutEdges = plan.diagonalEdges;
  diagnostics.routeExpandedNodes = plan.expanded;
  if (!chain) return null;
  const { samples, interior } = joinRows(first, last, chain);
  const isProved = (sample: Vector3) => proofs.has(pointKey(sample));
  if (!interior.every(isProved)) return null;
  const diagonals = pairsOf(chain).flatMap(([a, b]) => a.shortcuts?.get(b)?.slice(1) ?? []);
  diagnostics.routeDiagonalWaypoints = diagonals.length;
  diagnostics.routeStaticSamples = samples.filter(isProved).length;
  return samples;
}

function publishedClearance({ needsWitness }: Runtime, proof: StaticEdgeProof, feetY: number) {
  if (needsWitness) return legacyBodyWitness(proof, feetY);
  const { bodyClearance, maxFeetY } = proof;
  const covers = bodyClearance !== "runtime-body-query" && feetY <= maxFeetY + HEIGHT_TOLERANCE;
  return covers ? bodyClearance : undefined;
}

/** What shows that the body is clear at a point as it is walked; null when it isn't. */
function proveBody(runtime: Runtime, point: Vector3, proof?: StaticEdgeProof): string | null {
  const { support, floorY, diagnostics } = runtime;
  const query = (base: number) =>
    support.isBodyClear(point.x, point.z, base) ? LIVE_BODY_QUERY : null;
  if (!proof) {
    diagnostics.localConnectorBodyQueries += 1;
    return query(bodyBaseAt(runtime, point));
  }
  const feetY = point.y - STANDING_LIFT;
  const highest = Math.max(proof.floorY, floorY + MAX_STEP);
  if (feetY < proof.floorY - HEIGHT_TOLERANCE || feetY > highest + HEIGHT_TOLERANCE) return null;
  const published = publishedClearance(runtime, proof, feetY);
  diagnostics[published ? "reusedStaticSamples" : "localStaticBodyQueries"] += 1;
  return published ?? query(Math.max(feetY, proof.bodyBaseY));
}

function proveRoute(runtime: Runtime, from: Vector3, to: Vector3, options: RouteOptions = {}) {
  const refuses = admit(runtime, from, options.traversalAdmission);
  if (!refuses) return null;
  return runtime.support.batchQueries(() => {
    const samples = planSamples(runtime, from, to);
    if (!samples) return null;
    const receipts: RouteWaypointReceipt[] = [];
    for (const [at, point] of liftOverSteps(samples).entries()) {
      const proof = runtime.proofs.get(pointKey(samples[at]));
      const bodyProofSource = proveBody(runtime, point, proof);
      if (!bodyProofSource || refuses(point)) return null;
      const floorY = samples[at].y - STANDING_LIFT;
      const heights = proof ?? { floorY, supportY: floorY };
      receipts.push({ ...heights, point, staticInterior: !!proof, bodyProofSource });
    }
    return receipts;
  });
}

export function graphRuntime(options: GraphRuntimeOptions) {
  const runtime = openGraph(options);
  const { nodes, floorY, endpoints, proofs, diagnostics, needsWitness, yieldFn } = runtime;
  const receipts = new WeakMap<Vector3, RouteWaypointReceipt>();

  function destination(point: Vector3): Vector3 | null {
    runtime.check();
    return endpoints.resolve(point)?.point.clone() ?? null;
  }

  function handOut(receipt: RouteWaypointReceipt): Vector3 {
    const waypoint = receipt.point.clone();
    if (needsWitness) Object.freeze(Object.freeze(receipt).point);
    receipts.set(waypoint, receipt);
    return waypoint;
  }

  if (!destination(options.spawn)) throw legacyArtifactError("spawn-outside-prepared-component");
  const graph = {
    nodes,
    floorY,
    maxStep: MAX_STEP,
    destination,
    nearest: (point) => nearestNode(runtime, point),
    async prepareDestination(point, { signal } = {}) {
      const check = () => {
        runtime.check();
        signal?.throwIfAborted();
      };
      check();
      const onResult = () => (diagnostics.localConnectorRefinements += 1);
      return connectDestination(runtime, point, { check, yieldFn, onResult });
    },
    endpointEvidence: (point) => (endpoints.exact(point) && proofs.get(pointKey(point))) ?? null,
    isRouteWaypoint: (point) => receipts.has(point),
    route(from, to, routeOptions?) {
      const route = proveRoute(runtime, from, to, routeOptions);
      diagnostics.materializedRoutePoints += route?.length ?? 0;
      return route?.map(handOut) ?? null;
    },
    canRoute(from, to, routeOptions?) {
      if (!proveRoute(runtime, from, to, routeOptions)) return false;
      diagnostics.readinessQueries += 1;
      return true;
    },
  } satisfies FloorGraph;
  return {
    ...graph,
    /** The receipt of a point that `route` answered, unless it was moved since. */
    routeEvidence(point: Vector3): RouteWaypointReceipt | null {
      const receipt = receipts.get(point);
      const tolerance = needsWitness ? 0 : 1e-16;
      return receipt && receipt.point.distanceToSquared(point) <= tolerance ? receipt : null;
    },
  };
}
