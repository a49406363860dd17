/** A weighted best-first search on a grid that lies along the pet's heading. */
import { MinHeap } from "../../../min-heap.ts";
import { groundDistance, type PetPoint } from "../ground/ground-step.ts";
import { edge, isSpent, lastEdge, type PathState, type PathSteps } from "./path-edges.ts";

/** Metres. */
export const MAX_PATH_REACH = 7;
const CELL = 0.17;
const GOAL_REACH = 0.34 * 1.6;
const GREED = 1.12;
/** Added to the length of a way into a place that another has reached, from another side; metres. */
const SECOND_WAY = 2;
/** So many failed moves, and none that succeeded, call for finer ones. */
const FAILURES_BEFORE_FINE = 4;

type Move = readonly [dx: number, dz: number];

const COARSE: readonly Move[] = [
  [2, 0],
  [-2, 0],
  [0, 2],
  [0, -2],
  [2, 2],
  [2, -2],
  [-2, 2],
  [-2, -2],
];
const FINE: readonly Move[] = [
  ...COARSE.map(([dx, dz]): Move => [dx / 2, dz / 2]),
  ...[2, -2].flatMap((dz) => [1, -1].map((dx): Move => [dx, dz])),
  ...[2, -2].flatMap((dx) => [1, -1].map((dz): Move => [dx, dz])),
];

interface GridNode {
  point: PetPoint;
  x: number;
  z: number;
  /** A pet that arrives from another side has other turns to make, so it is another node. */
  identity: string;
  yaw?: number;
  cost: number;
  previous?: GridNode;
  /** Moves from here that failed, as long as none has succeeded. */
  failures?: number;
  isPutOff?: boolean;
}

interface Grid {
  state: PathState;
  from: PetPoint;
  to: PetPoint;
  basis: number;
  open: MinHeap<GridNode>;
  closed: Set<string>;
}

/** Most moves are never taken up, so each is proved only then. */
function propose(grid: Grid, node: GridNode, moves: readonly Move[]): void {
  const { state, from, to, basis, open, closed } = grid;
  const [sin, cos] = [Math.sin(basis), Math.cos(basis)];
  for (const move of moves) {
    const [x, z] = [node.x + move[0], node.z + move[1]];
    const identity = `${x},${z},${state.facing === undefined ? Math.atan2(...move) : "held"}`;
    if (closed.has(identity) || Math.hypot(x, z) * CELL > MAX_PATH_REACH) continue;
    const point = {
      x: from.x + (x * cos + z * sin) * CELL,
      y: node.point.y,
      z: from.z + (z * cos - x * sin) * CELL,
    };
    const yaw = state.facing ?? basis + Math.atan2(...move);
    const cost = node.cost + Math.hypot(...move) * CELL;
    const next = { point, x, z, identity, yaw, cost, previous: node, failures: 0 };
    open.push(next, cost + GREED * groundDistance(point, to));
  }
}

/** Puts the node at the height that the pet reaches, and answers whether it gets there. */
function* prove(grid: Grid, node: GridNode): PathSteps<boolean> {
  const { state } = grid;
  const { previous, point } = node;
  if (!previous) return true;
  // First without the turn: it takes far more queries, and most moves fail on the way.
  const leads = yield* edge(state, previous.point, point);
  const arrival = leads && (yield* edge(state, previous.point, point, previous.yaw));
  if (arrival) {
    node.point = arrival;
    previous.failures = undefined;
  } else if (previous.failures !== undefined) {
    previous.failures += 1;
    if (previous.failures === FAILURES_BEFORE_FINE) propose(grid, previous, FINE);
  }
  return arrival !== null;
}

const cellOf = ({ x, z }: GridNode) => `${x},${z}`;

/** The most promising node that is still open. A second way into a known place is rarely needed. */
function takeBest({ open, closed, to }: Grid): GridNode | undefined {
  for (let node = open.pop(); node; node = open.pop()) {
    if (closed.has(node.identity)) continue;
    if (node.isPutOff || !closed.has(cellOf(node))) return node;
    node.isPutOff = true;
    open.push(node, node.cost + GREED * groundDistance(node.point, to) + SECOND_WAY);
  }
  return undefined;
}

const routeTo = ({ previous, point }: GridNode): PetPoint[] =>
  previous ? [...routeTo(previous), point] : [];

export function* searchGrid(
  state: PathState,
  from: PetPoint,
  to: PetPoint,
): PathSteps<PetPoint[] | null> {
  const [open, closed] = [new MinHeap<GridNode>(), new Set<string>()];
  const grid: Grid = { state, from, to, basis: state.initialYaw ?? 0, open, closed };
  const yaw = state.initialYaw ?? state.facing;
  open.push({ point: from, x: 0, z: 0, identity: "start", yaw, cost: 0, failures: 0 }, 0);
  while (state.expanded < state.maxNodes && !isSpent(state)) {
    const node = takeBest(grid);
    if (!node) break;
    if (!(yield* prove(grid, node))) continue;
    closed.add(node.identity).add(cellOf(node));
    state.expanded += 1;
    if (groundDistance(node.point, to) <= GOAL_REACH) {
      const arrival = yield* lastEdge(state, node.point, to, node.yaw);
      if (arrival) return [...routeTo(node), arrival];
    }
    propose(grid, node, COARSE);
  }
  return null;
}
