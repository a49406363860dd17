/**
 * The way of a pet that can neither turn round nor walk on: like a car that leaves a parking space,
 * it goes forward, backward and turns on the spot. A best-first search over places and headings,
 * which is sure to find a way where its steps are fine enough for one.
 */
import { MinHeap } from "../../../min-heap.ts";
import { groundDistance, type PetPoint, pointAhead, yawToward } from "../ground/ground-step.ts";
import {
  canStandAt,
  canTurn,
  edge,
  isSpent,
  type PathState,
  type PathSteps,
  straight,
} from "./path-edges.ts";

/** A point of the way, and the heading there. From one to the next the pet either turns or walks. */
export interface PetPose extends PetPoint {
  yaw: number;
}

export interface WayOut {
  /** The way ends so many metres from this point. */
  from: PetPoint;
  distance: number;
  forwardOnly?: boolean;
}

export interface WayTo extends Pick<WayOut, "forwardOnly"> {
  to: PetPoint;
}

const STEP = 0.1;
const TURN = Math.PI / 24;
/** Places that are nearer to each other than this are one. */
const CELL = 0.05;
/** In metres of walking forward. */
const COSTS = { backward: 1.3 * STEP, turn: 0.6 * TURN, change: 0.2 };
/** What presses the search outward, up to so many metres from the start: a way out is seldom far. */
const OUTWARD = { greed: 1.5, horizon: 3 };
/** No leg is longer: a pet backs away by a metre at most, and turns the shorter way round. */
const MAX_LEG = { metres: 0.9, turn: 2.5 };
const HALF_TURNS = [0.99 * Math.PI, -0.99 * Math.PI];
/** Spent on finding a place to turn round once the pet would be away. */
const PREFERENCE_QUERIES = 1500;

type Move = "forward" | "backward" | "left" | "right";

interface Node {
  pose: PetPose;
  /** In turns from the first heading. */
  heading: number;
  cost: number;
  move?: Move;
  previous?: Node;
}

function follow(node: Node, move: Move): Node {
  const { pose, cost, previous } = node;
  const turn = move === "left" ? 1 : move === "right" ? -1 : 0;
  const metres = turn ? 0 : move === "forward" ? STEP : -STEP;
  const next = { ...pointAhead(pose, pose.yaw, metres), yaw: pose.yaw + turn * TURN };
  const price = turn ? COSTS.turn : metres > 0 ? STEP : COSTS.backward;
  const change = previous && node.move !== move ? COSTS.change : 0;
  return {
    pose: next,
    heading: node.heading + turn,
    cost: cost + price + change,
    move,
    previous: node,
  };
}

/** Puts the pose at the height that the pet reaches, and answers whether it gets there. */
function* prove(state: PathState, { pose, previous }: Node): PathSteps<boolean> {
  if (!previous) return true;
  const { pose: before } = previous;
  if (before.yaw !== pose.yaw) return yield* canTurn(state, before, before.yaw, pose.yaw);
  const arrival = yield* straight(state, before, pose, pose.yaw);
  pose.y = arrival?.y ?? pose.y;
  return arrival !== null;
}

const TURNS = (2 * Math.PI) / TURN;
const keyOf = ({ pose: { x, z }, heading }: Node) =>
  `${Math.round(x / CELL)},${Math.round(z / CELL)},${((heading % TURNS) + TURNS) % TURNS}`;

/** The corners of the way, without its start. */
function cornersTo(end: Node): PetPose[] {
  const corners = end.previous ? [end] : [];
  for (let node = end.previous; node?.previous; node = node.previous) {
    const [corner] = corners;
    const isLong =
      groundDistance(node.previous.pose, corner.pose) > MAX_LEG.metres ||
      Math.abs(node.previous.pose.yaw - corner.pose.yaw) > MAX_LEG.turn;
    if (node.move !== corner.move || isLong) corners.unshift(node);
  }
  return corners.map(({ pose }) => pose);
}

/** Whoever can't turn round there would soon be back. A look crosswise spares most of the turns. */
function* canTurnRound(state: PathState, { pose }: Node): PathSteps<boolean> {
  if (!(yield* straight(state, pose, pose, pose.yaw + Math.PI / 2))) return false;
  for (const turn of HALF_TURNS)
    if (yield* canTurn(state, pose, pose.yaw, pose.yaw + turn)) return true;
  return false;
}

/** Answers a function that takes the next pose which the pet can reach, the most promising first. */
function explore(
  state: PathState,
  start: PetPoint,
  forwardOnly: boolean | undefined,
  estimate: (pose: PetPose) => number,
): () => PathSteps<Node | undefined> {
  const moves: Move[] = ["forward", "left", "right"];
  if (!forwardOnly) moves.push("backward");
  const open = new MinHeap<Node>();
  const closed = new Set<string>();
  open.push({ pose: { ...start, yaw: state.initialYaw ?? 0 }, heading: 0, cost: 0 }, 0);
  return function* takeNext() {
    for (let node = open.pop(); node && !isSpent(state); node = open.pop()) {
      // Most nodes are never taken, so each is proved only then.
      if (closed.has(keyOf(node)) || !(yield* prove(state, node))) continue;
      closed.add(keyOf(node));
      state.expanded += 1;
      for (const move of moves) {
        const next = follow(node, move);
        if (!closed.has(keyOf(next))) open.push(next, next.cost + estimate(next.pose));
      }
      return node;
    }
    return undefined;
  };
}

/** From here the pet tries to go straight to its goal; metres. */
const GOAL_REACH = 0.4;
/** Over the way behind: a visitor waits for the answer. */
const TOWARD = 3;

/** To a place that the plain search, which neither backs up nor looks far, doesn't find a way to. */
export function* searchWayTo(
  state: PathState,
  { to, forwardOnly }: WayTo,
  start: PetPoint,
): PathSteps<PetPose[] | null> {
  if (!(yield* canStandAt(state, to))) return null;
  const takeNext = explore(state, start, forwardOnly, (pose) => TOWARD * groundDistance(pose, to));
  for (let node = yield* takeNext(); node; node = yield* takeNext()) {
    const { pose } = node;
    if (groundDistance(pose, to) > GOAL_REACH) continue;
    const arrival = yield* edge(state, pose, to, pose.yaw);
    const yaw = yawToward(pose, to);
    if (arrival) return [...cornersTo(node), { ...pose, yaw }, { ...arrival, yaw }];
  }
  return null;
}

/** To the nearest place where the pet can turn round, or else to the nearest that is far enough. */
export function* searchWayOut(
  state: PathState,
  { from, distance, forwardOnly }: WayOut,
  start: PetPoint,
): PathSteps<PetPose[] | null> {
  const { greed, horizon } = OUTWARD;
  const takeNext = explore(state, start, forwardOnly, (pose) =>
    Math.max(0, greed * (horizon - groundDistance(pose, from))),
  );
  let maxQueries = state.maxQueries;
  let fallback: Node | undefined;
  for (let node = yield* takeNext(); node; node = yield* takeNext()) {
    if (groundDistance(node.pose, from) >= distance) {
      if (yield* canTurnRound(state, node)) return cornersTo(node);
      if (!fallback) {
        fallback = node;
        maxQueries = state.queries + PREFERENCE_QUERIES;
      }
    }
    if (state.queries >= maxQueries) break;
  }
  return fallback ? cornersTo(fallback) : null;
}
