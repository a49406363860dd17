import { MinHeap } from "../../../lib/min-heap.ts";
import { inSteps } from "../../geometry/presence-geometry-runtime.ts";
import type { ObstacleMap, Spot } from "./obstacle-map.ts";

/** A walk keeps this far from things where there is room, so that the arms swing free; metres. */
export const COMFORT = 0.26;
/** How far a spot may lie from the node that joins it to the grid; metres. */
export const LINK_REACH = 0.4;
/** What a metre's walk costs in addition, for each metre of comfort that it lacks. */
const CROWDING_COST = 8;
/** Cells of the map from one node to the next. */
const STRIDE = 2;
const NODES_A_STEP = 512;

const NEIGHBOURS = [-1, 0, 1]
  .flatMap((across) =>
    [-1, 0, 1].map((down) => ({ across, down, length: Math.hypot(across, down) })),
  )
  .filter(({ length }) => length > 0);

/** For every node, the distance to the nearest obstacle, up to `limit`: first along rows, then across. */
function* measureClearance(map: ObstacleMap, columns: number, rows: number, limit: number) {
  const reach = Math.ceil(limit / map.cell);
  const inRow = new Uint8Array(map.columns * map.rows);
  for (let row = 0; row < map.rows; row += 1) {
    const first = row * map.columns;
    let run = 0;
    for (let column = 0; column < map.columns; column += 1) {
      run = map.isTaken(column, row) ? 0 : Math.min(reach, run + 1);
      inRow[first + column] = run;
    }
    for (let at = first + map.columns - 2; at >= first; at -= 1) {
      inRow[at] = Math.min(inRow[at], inRow[at + 1] + 1);
    }
    yield;
  }
  const clearance = new Float32Array(columns * rows);
  const clearanceOf = (node: number) => {
    const column = (node % columns) * STRIDE;
    const row = Math.floor(node / columns) * STRIDE;
    let squared = inRow[row * map.columns + column] ** 2;
    for (let off = 1; off * off < squared; off += 1) {
      const above = row < off ? reach : inRow[(row - off) * map.columns + column];
      const below = row + off < map.rows ? inRow[(row + off) * map.columns + column] : reach;
      const across = Math.min(above, below);
      squared = Math.min(squared, across * across + off * off);
    }
    return Math.sqrt(squared) * map.cell;
  };
  yield* inSteps(0, clearance.length, (from, to) => {
    for (let node = from; node < to; node += 1) clearance[node] = clearanceOf(node);
  });
  return clearance;
}

/**
 * The largest connected floor that has much of a room's own level, as a lattice of numbered nodes. A body
 * that stands on a node can step to each of its eight neighbours; pockets behind and inside furniture
 * have no nodes.
 */
export class WalkGrid {
  /** How many nodes the floor has. */
  size = 0;
  /** A line that keeps this far from obstacles runs over nodes all the way. */
  readonly openClearance: number;
  readonly #spacing: number;
  readonly #columns: number;
  /** The least clearance of a node. */
  readonly #needed: number;
  #clearance = new Float32Array();
  /** The number of each node's region, 0 where no body fits. */
  #regions = new Int32Array();
  #floor = -1;

  private constructor(
    readonly map: ObstacleMap,
    /** Of the body. */
    readonly radius: number,
  ) {
    this.#spacing = STRIDE * map.cell;
    this.#columns = Math.ceil(map.columns / STRIDE);
    const halfDiagonal = this.#spacing / Math.SQRT2;
    this.#needed = Math.hypot(radius, halfDiagonal) + 1e-6;
    this.openClearance = this.#needed + halfDiagonal;
  }

  /** Builds the grid in short steps. `under` is 0 for each cell where the room's own level lies. */
  static *build(map: ObstacleMap, radius: number, under: Uint8Array): Generator<void, WalkGrid> {
    const grid = new WalkGrid(map, radius);
    const rows = Math.ceil(map.rows / STRIDE);
    const limit = Math.max(COMFORT, grid.#needed);
    grid.#clearance = yield* measureClearance(map, grid.#columns, rows, limit);
    grid.#regions = new Int32Array(grid.#clearance.length);
    let most = 0;
    const isOwn = (node: number) => {
      const row = Math.floor(node / grid.#columns);
      return !under[STRIDE * (row * map.columns + (node % grid.#columns))];
    };
    for (let node = 0; node < grid.#regions.length; node += 1) {
      if (grid.#regions[node] || grid.#clearance[node] < grid.#needed) continue;
      const nodes = yield* grid.#flood(node);
      // A lawn may be larger, and the far side of the bed may have more of the own level.
      const worth = nodes.filter(isOwn).length * nodes.length;
      if (worth <= most) continue;
      most = worth;
      [grid.size, grid.#floor] = [nodes.length, grid.#regions[node]];
    }
    return grid;
  }

  spotOf(node: number): Spot {
    const row = Math.floor(node / this.#columns);
    return this.map.centreOf((node % this.#columns) * STRIDE, row * STRIDE);
  }

  clearanceOf(node: number): number {
    return this.#clearance[node];
  }

  /** A node near the spot that a body reaches straight from there. */
  link(spot: Spot): number | undefined {
    const { map, radius } = this;
    if (!map.isClear(spot, spot, radius)) return undefined;
    const column = Math.round(map.columnOf(spot.x) / STRIDE);
    const row = Math.round(map.rowOf(spot.z) / STRIDE);
    const isLink = (across: number, down: number) => {
      const node = (row + down) * this.#columns + column + across;
      if (this.#regions[node] !== this.#floor) return false;
      const end = this.spotOf(node);
      const reach = Math.max(LINK_REACH, this.#spacing);
      return Math.hypot(end.x - spot.x, end.z - spot.z) <= reach && map.isClear(spot, end, radius);
    };
    for (let ring = 0; ring <= LINK_REACH / this.#spacing + 1; ring += 1) {
      for (let down = -ring; down <= ring; down += 1) {
        const step = Math.abs(down) === ring ? 1 : 2 * ring;
        for (let across = -ring; across <= ring; across += step) {
          if (isLink(across, down)) return (row + down) * this.#columns + column + across;
        }
      }
    }
    return undefined;
  }

  /** The cheapest chain of neighbours between two nodes of the floor, both included (A*). */
  chain(from: number, to: number): number[] {
    const costs = new Float64Array(this.#regions.length).fill(Infinity);
    const onward = new Int32Array(costs.length);
    const isDone = new Uint8Array(costs.length);
    const open = new MinHeap<number>();
    costs[to] = 0;
    for (
      let node: number | undefined = to;
      node !== undefined && node !== from;
      node = open.pop()
    ) {
      if (isDone[node]) continue;
      isDone[node] = 1;
      for (const { across, down, length } of NEIGHBOURS) {
        const next = node + down * this.#columns + across;
        if (this.#regions[next] !== this.#floor) continue;
        const crowding = Math.max(0, COMFORT - this.#clearance[next]);
        const cost = costs[node] + length * (1 + CROWDING_COST * crowding);
        if (isDone[next] || cost >= costs[next]) continue;
        costs[next] = cost;
        onward[next] = node;
        open.push(next, cost + this.#stepsBetween(next, from));
      }
    }
    const chain = [from];
    for (let node = from; node !== to; node = onward[node]) chain.push(onward[node]);
    return chain;
  }

  /** The length of the shortest chain on an empty floor, in node spacings. */
  #stepsBetween(a: number, b: number): number {
    const across = Math.abs((a % this.#columns) - (b % this.#columns));
    const down = Math.abs(Math.floor(a / this.#columns) - Math.floor(b / this.#columns));
    return Math.max(across, down) + (Math.SQRT2 - 1) * Math.min(across, down);
  }

  /** Numbers the region around a node after it, and answers it. */
  *#flood(seed: number): Generator<void, number[]> {
    const queue = [seed];
    this.#regions[seed] = seed + 1;
    for (const [at, node] of queue.entries()) {
      if (at % NODES_A_STEP === NODES_A_STEP - 1) yield;
      for (const { across, down } of NEIGHBOURS) {
        const next = node + down * this.#columns + across;
        if (this.#regions[next] !== 0 || this.#clearance[next] < this.#needed) continue;
        this.#regions[next] = seed + 1;
        queue.push(next);
      }
    }
    return queue;
  }
}
