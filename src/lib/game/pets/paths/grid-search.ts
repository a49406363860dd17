/** A weighted best-first search on a grid that lies along the pet's heading. */
import { groundDistance, type PetPoint, petTurnDelta } from "../ground/ground-step.ts";
import { edge, isSpent, lastEdge, type PathState, type PathSteps } from "./path-edges.ts";

/** Metres. */
export const MAX_PATH_REACH = 7;
const CELL = 0.17;
const GOAL_REACH = 0.34 * 1.6;
const GREED = 1.12;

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
  estimate: number;
  previous?: GridNode;
}

interface Grid {
  state: PathState;
  from: PetPoint;
  to: PetPoint;
  basis: number;
  open: GridNode[];
  closed: Set<string>;
  costs: Map<string, number>;
}

const headingOf = ({ basis }: Grid, [dx, dz]: Move) => basis + Math.atan2(dx, dz);

function* tryMove(
  grid: Grid,
  node: GridNode,
  move: Move,
): PathSteps<"added" | "failed" | "skipped"> {
  const { state, from, basis } = grid;
  const [x, z] = [node.x + move[0], node.z + move[1]];
  const identity = `${x},${z},${state.facing === undefined ? Math.atan2(...move) : "held"}`;
  const cost = node.cost + Math.hypot(...move) * CELL;
  const isCheaper = cost < (grid.costs.get(identity) ?? Number.POSITIVE_INFINITY);
  if (grid.closed.has(identity) || Math.hypot(x, z) * CELL > MAX_PATH_REACH || !isCheaper)
    return "skipped";
  const [sin, cos] = [Math.sin(basis), Math.cos(basis)];
  const target = {
    x: from.x + (x * cos + z * sin) * CELL,
    y: node.point.y,
    z: from.z + (z * cos - x * sin) * CELL,
  };
  const point = yield* edge(state, node.point, target, node.yaw);
  if (!point) return "failed";
  grid.costs.set(identity, cost);
  const yaw = state.facing ?? headingOf(grid, move);
  const estimate = cost + GREED * groundDistance(point, grid.to);
  grid.open.push({ point, x, z, identity, yaw, cost, estimate, previous: node });
  return "added";
}

function* tryMoves(grid: Grid, node: GridNode, moves: readonly Move[]) {
  const outcomes = { added: 0, failed: 0, skipped: 0 };
  for (const move of moves) {
    if (isSpent(grid.state)) break;
    outcomes[yield* tryMove(grid, node, move)] += 1;
  }
  return outcomes;
}

function* expand(grid: Grid, node: GridNode): PathSteps<void> {
  const { added, failed } = yield* tryMoves(grid, node, COARSE);
  if (added > 0 || failed < 4) return;
  const turn = (move: Move) =>
    Math.abs(petTurnDelta(node.yaw ?? grid.basis, headingOf(grid, move)));
  yield* tryMoves(
    grid,
    node,
    [...FINE].sort((a, b) => turn(a) - turn(b)),
  );
}

function takeBest(open: GridNode[]): GridNode {
  const best = open.reduce((least, node) => (node.estimate < least.estimate ? node : least));
  open.splice(open.indexOf(best), 1);
  return best;
}

const routeTo = ({ previous, point }: GridNode): PetPoint[] =>
  previous ? [...routeTo(previous), point] : [];

export function* searchGrid(
  state: PathState,
  from: PetPoint,
  to: PetPoint,
): PathSteps<PetPoint[] | null> {
  const yaw = state.initialYaw ?? state.facing;
  const open: GridNode[] = [
    { point: from, x: 0, z: 0, identity: "start", yaw, cost: 0, estimate: 0 },
  ];
  const basis = state.initialYaw ?? 0;
  const grid: Grid = { state, from, to, basis, open, closed: new Set(), costs: new Map() };
  while (open.length && state.expanded < state.maxNodes && !isSpent(state)) {
    const node = takeBest(open);
    if (grid.closed.has(node.identity)) continue;
    grid.closed.add(node.identity);
    state.expanded += 1;
    if (groundDistance(node.point, to) <= GOAL_REACH) {
      const arrival = yield* lastEdge(state, node.point, to, node.yaw);
      if (arrival) return [...routeTo(node), arrival];
    }
    yield* expand(grid, node);
  }
  return null;
}
