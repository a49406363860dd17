/** Joins a standing point to a graph that doesn't reach it, by a small search around the point. */
import type { Box3, Vector3 } from "three";
import { isFinitePoint, type LatticeNode } from "../../room-model/floor-graph-port.ts";
import {
  cellKey,
  type FloorProbes,
  fitsWithin,
  MAX_NODES,
  NEIGHBOUR_CELLS,
} from "./floor-probes.ts";
import { flatDistance, MAX_POLYLINE_POINTS, reversed, withinReach } from "./polylines.ts";

/** Lengths in metres. */
export interface ConnectorOptions extends FloorProbes {
  nodes: readonly LatticeNode[];
  bounds?: Box3;
  /** How many cells may be expanded. */
  maxNodes?: number;
  maxSamples?: number;
  maxRadius?: number;
  maxLength?: number;
  step?: number;
  /** Whether a diagonal needs both cells beside it, or only a proof of its own. */
  diagonalAdmission?: "orthogonal-footprint" | "continuous-swept-proof";
}

interface Effort {
  expanded: number;
  samples: number;
  searchResolution?: number;
  searchPasses?: number;
}

export type ConnectorProgress = Effort & { stage: "legacy-local-connector" };

interface Connector {
  status: "ready";
  node: LatticeNode;
  /** From the node to the target. */
  points: Vector3[];
  shorteningChecks: number;
  shorteningLimited: boolean;
  source: "bounded-qualified-static-connector";
  reason?: undefined;
}

interface Refusal {
  status: "blocked" | "unavailable";
  reason: string;
}

export type LocalConnectorResult = (Connector | Refusal) & Effort;

type Steps<Result> = Generator<ConnectorProgress, Result>;

interface Cell {
  x: number;
  z: number;
  point: Vector3;
  /** The way so far, and the least that is left. */
  g: number;
  h: number;
  /** `edge` leads from the parent to this cell. */
  from?: { parent: Cell; edge: Vector3[] };
}

interface Search extends Required<Omit<ConnectorOptions, "bounds">>, Effort {
  bounds?: Box3;
  start: Vector3;
  open: Cell[];
  best: Map<string, Cell>;
  closed: Set<string>;
  lastPause: { samples: number; time: number };
}

const SAMPLES_PER_NODE = 32;
const FINE_STEP = 0.1;
const COARSE_STEP = 0.2;
const MAX_COARSE_NODES = 64;
const MAX_TAILS = 8;
const MAX_SHORTCUTS = 96;
const PAUSE_AFTER = { samples: 256, ms: 32 };

const refusal = (code: string, status: Refusal["status"] = "blocked"): Refusal => ({
  status,
  reason: `legacy-local-connector-${code}`,
});

const isContinuous = (search: Search) => search.diagonalAdmission === "continuous-swept-proof";
/** In the other mode a spent budget only makes further edges fail. */
const mustStop = (search: Search) => isContinuous(search) && search.samples > search.maxSamples;

const estimate = (nodes: readonly LatticeNode[], point: Vector3) =>
  Math.max(0, Math.min(...nodes.map((node) => flatDistance(node.point, point))) - 0.35);

function* checkpoint(search: Search): Steps<void> {
  const { expanded, samples, lastPause } = search;
  const isDue =
    samples - lastPause.samples >= PAUSE_AFTER.samples ||
    performance.now() - lastPause.time >= PAUSE_AFTER.ms;
  if (!isDue) return;
  yield { stage: "legacy-local-connector", expanded, samples };
  search.lastPause = { samples, time: performance.now() };
}

function* prove(search: Search, a: Vector3, b: Vector3): Steps<Vector3[] | null> {
  const edge = search.segment(a, b, () => ++search.samples <= search.maxSamples);
  yield* checkpoint(search);
  return edge;
}

/** Replaces runs of the path by the longest straight edges that hold. */
function* shorten(search: Search, node: LatticeNode, path: Vector3[]): Steps<Connector | Refusal> {
  const points = [path[0]];
  let shorteningChecks = 0;
  const found = (shorteningLimited: boolean): Connector => {
    const source = "bounded-qualified-static-connector";
    return { status: "ready", node, points, shorteningChecks, shorteningLimited, source };
  };
  for (let at = 0; at < path.length - 1; ) {
    let edge: Vector3[] | null = null;
    let next = path.length;
    while (!edge && next > at + 1) {
      next = shorteningChecks < MAX_SHORTCUTS ? next - 1 : at + 1;
      if (next > at + 1) shorteningChecks += 1;
      edge = yield* prove(search, path[at], path[next]);
      if (!mustStop(search)) continue;
      points.push(...path.slice(at + 1));
      return points.length <= MAX_POLYLINE_POINTS ? found(true) : refusal("sample-budget");
    }
    if (!edge) return refusal("shortening-unavailable");
    points.push(...edge.slice(1));
    at = next;
  }
  return found(false);
}

/** Nothing when no node can be reached from the cell. */
function* attach(search: Search, cell: Cell): Steps<Connector | Refusal | undefined> {
  for (const node of withinReach(search.nodes, cell.point, MAX_TAILS)) {
    const tail = yield* prove(search, cell.point, node.point);
    if (mustStop(search)) return refusal("sample-budget");
    if (!tail) continue;
    const path = reversed(tail);
    for (let { from } = cell; from; { from } = from.parent) {
      path.push(...reversed(from.edge).slice(1));
    }
    const result = yield* shorten(search, node, path);
    if (result.status !== "ready" || result.points.length <= MAX_POLYLINE_POINTS) return result;
  }
  return undefined;
}

function neighbourPoint(search: Search, cell: Cell, dx: number, dz: number): Vector3 | null {
  const { start, step, bounds } = search;
  const standingAt = (x: number, z: number) => search.clear(start.x + x * step, start.z + z * step);
  const [x, z] = [cell.x + dx, cell.z + dz];
  if (search.closed.has(cellKey(x, z))) return null;
  if (Math.hypot(x * step, z * step) > search.maxRadius) return null;
  if (bounds && !fitsWithin(bounds, start.x + x * step, start.z + z * step)) return null;
  const point = standingAt(x, z);
  if (!point || !dx || !dz || isContinuous(search)) return point;
  return standingAt(x, cell.z) && standingAt(cell.x, z) && point;
}

function* expand(search: Search, parent: Cell): Steps<Refusal | undefined> {
  for (const [dx, dz] of NEIGHBOUR_CELLS) {
    const point = neighbourPoint(search, parent, dx, dz);
    const [x, z] = [parent.x + dx, parent.z + dz];
    const g = parent.g + search.step * (dx && dz ? Math.SQRT2 : 1);
    const known = search.best.get(cellKey(x, z));
    if (!point || g > search.maxLength || (known && known.g <= g + 1e-8)) continue;
    const edge = yield* prove(search, parent.point, point);
    if (mustStop(search)) return refusal("sample-budget");
    if (!edge) continue;
    const cell = { x, z, point, g, h: estimate(search.nodes, point), from: { parent, edge } };
    search.best.set(cellKey(x, z), cell);
    search.open.push(cell);
  }
  return undefined;
}

function* runSearch(search: Search): Steps<Connector | Refusal> {
  const { open, closed } = search;
  while (search.expanded < search.maxNodes) {
    const cell = open.sort((a, b) => a.g + a.h - (b.g + b.h) || a.h - b.h).shift();
    if (!cell) break;
    if (closed.has(cellKey(cell.x, cell.z))) continue;
    closed.add(cellKey(cell.x, cell.z));
    search.expanded += 1;
    yield* checkpoint(search);
    const outcome = (yield* attach(search, cell)) ?? (yield* expand(search, cell));
    if (outcome) return outcome;
  }
  return refusal("no-qualified-path");
}

/** One best-first search. Dropping the generator cancels it. */
export function* solveSingleConnectorSteps(
  target: Vector3,
  options: ConnectorOptions,
): Steps<LocalConnectorResult> {
  const { nodes, maxNodes = MAX_NODES, step = FINE_STEP } = options;
  const effort = { expanded: 0, samples: 0 };
  if (!isFinitePoint(target) || !nodes.length) {
    return { ...refusal("source-unavailable", "unavailable"), ...effort };
  }
  const start = options.clear(target.x, target.z);
  if (!start) return { ...refusal("endpoint-unavailable"), ...effort };
  const origin = { x: 0, z: 0, point: start, g: 0, h: estimate(nodes, start) };
  const search: Search = {
    maxSamples: maxNodes * SAMPLES_PER_NODE,
    maxRadius: 2.5,
    maxLength: 6,
    diagonalAdmission: "orthogonal-footprint",
    ...options,
    ...effort,
    maxNodes,
    step,
    start,
    open: [origin],
    best: new Map([[cellKey(0, 0), origin]]),
    closed: new Set(),
    lastPause: { samples: 0, time: performance.now() },
  };
  const outcome = yield* runSearch(search);
  return { ...outcome, expanded: search.expanded, samples: search.samples };
}

/** A search whose figures go on from those of the pass before it. */
function* runPass(
  target: Vector3,
  options: ConnectorOptions & { step: number; maxSamples: number },
  before: Effort,
): Steps<LocalConnectorResult> {
  const totals = ({ expanded, samples }: Effort) => ({
    expanded: before.expanded + expanded,
    samples: before.samples + samples,
    searchResolution: options.step,
  });
  const steps = solveSingleConnectorSteps(target, options);
  let next = steps.next();
  for (; !next.done; next = steps.next()) yield { ...next.value, ...totals(next.value) };
  const { expanded, samples } = next.value;
  return {
    ...next.value,
    ...totals({ expanded, samples: Math.min(samples, options.maxSamples) }),
    searchPasses: (before.searchPasses ?? 0) + 1,
  };
}

/** With `coarseFirst`, a short search on a wide lattice goes first, out of the same budget. */
export function* solveLegacyLocalConnectorSteps(
  target: Vector3,
  { coarseFirst, ...options }: ConnectorOptions & { coarseFirst?: boolean },
): Steps<LocalConnectorResult> {
  const { maxNodes = MAX_NODES, step = FINE_STEP } = options;
  if (!coarseFirst || maxNodes < 4) return yield* solveSingleConnectorSteps(target, options);
  const budget = maxNodes * SAMPLES_PER_NODE;
  const wide = {
    step: COARSE_STEP,
    maxNodes: Math.min(MAX_COARSE_NODES, maxNodes - 1),
    maxSamples: Math.floor(0.75 * budget),
  };
  const coarse = yield* runPass(target, { ...options, ...wide }, { expanded: 0, samples: 0 });
  if (coarse.status !== "blocked") return coarse;
  const rest = { step, maxNodes: maxNodes - coarse.expanded, maxSamples: budget - coarse.samples };
  return yield* runPass(target, { ...options, ...rest }, coarse);
}

/** Pulls a search to its end, giving way between its steps. `check` throws to abandon it. */
export async function runConnectorSearch(
  steps: Steps<LocalConnectorResult>,
  check: () => void,
  yieldFn: () => unknown,
): Promise<LocalConnectorResult> {
  for (;;) {
    check();
    const step = steps.next();
    check();
    if (step.done) return step.value;
    await yieldFn();
  }
}
