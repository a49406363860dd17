import { inSteps, STEP_ITEMS } from "../../../lib/steps.ts";
import { createItemOrder, type SortAxes, sortedBy } from "./item-order.ts";

/** Nested world boxes over a list of items, such as triangles. Node 0 is the root. */
export interface BoxTree {
  /** Item numbers; every leaf owns a run of them. */
  order: Uint32Array<ArrayBuffer>;
  /** Six numbers a node: the box's lowest corner, then its highest. */
  bounds: Float64Array<ArrayBuffer>;
  /** Four numbers a node: both children of an inner node, both ends of a leaf's run; -1 if unset. */
  links: Int32Array<ArrayBuffer>;
  /** How many nodes there are; the arrays have room for more. */
  used: number;
}

/** Six numbers an item: the lowest corner of its box, then the highest. */
export type ItemBoxes = Float64Array | Float32Array;

export const LEAF_ITEMS = 24;

/** Room for the nodes of a tree: a node is only split into halves of at least twelve items. */
export const nodeCapacity = (items: number) => Math.max(3, Math.ceil(items / 6) + 3);

/** Grows a node's box by some of its items. */
function enclose(
  { order, bounds }: BoxTree,
  node: number,
  boxes: ItemBoxes,
  from: number,
  to: number,
): void {
  const at = node * 6;
  let minX = bounds[at];
  let minY = bounds[at + 1];
  let minZ = bounds[at + 2];
  let maxX = bounds[at + 3];
  let maxY = bounds[at + 4];
  let maxZ = bounds[at + 5];
  for (let place = from; place < to; place += 1) {
    const box = order[place] * 6;
    if (boxes[box] < minX) minX = boxes[box];
    if (boxes[box + 1] < minY) minY = boxes[box + 1];
    if (boxes[box + 2] < minZ) minZ = boxes[box + 2];
    if (boxes[box + 3] > maxX) maxX = boxes[box + 3];
    if (boxes[box + 4] > maxY) maxY = boxes[box + 4];
    if (boxes[box + 5] > maxZ) maxZ = boxes[box + 5];
  }
  bounds[at] = minX;
  bounds[at + 1] = minY;
  bounds[at + 2] = minZ;
  bounds[at + 3] = maxX;
  bounds[at + 4] = maxY;
  bounds[at + 5] = maxZ;
}

function longestAxis(bounds: Float64Array, at: number): number {
  const x = bounds[at + 3] - bounds[at];
  const y = bounds[at + 4] - bounds[at + 1];
  const z = bounds[at + 5] - bounds[at + 2];
  if (z > x && z > y) return 2;
  return y > x ? 1 : 0;
}

/** A node that is still to be made. */
interface PendingNode {
  start: number;
  end: number;
  axes: SortAxes;
  /** Where `links` is to name it; -1 for the root. */
  link: number;
}

/**
 * Builds a tree in short steps. A node with more than `LEAF_ITEMS` is sorted by the centres on its
 * longest axis and cut in the middle; nodes are numbered depth first. `centres` holds x of every
 * item's middle, then y, then z.
 */
export function* buildBoxTree(boxes: ItemBoxes, centres: Float32Array): Generator<void, BoxTree> {
  const items = centres.length / 3;
  const { order, list, sort, choose, distribute, gather, settle } = createItemOrder(centres);
  yield* inSteps(0, items, list);
  const bounds = new Float64Array(nodeCapacity(items) * 6);
  const links = new Int32Array(nodeCapacity(items) * 4);
  yield* inSteps(0, links.length, (from, to) => links.fill(-1, from, to));
  const tree: BoxTree = { order, bounds, links, used: 0 };
  const pending: PendingNode[] = [];
  let sinceRest = 0;
  if (items) pending.push({ start: 0, end: items, axes: [], link: -1 });
  for (let run = pending.pop(); run; run = pending.pop()) {
    const { start, end, axes, link } = run;
    const isLong = end - start > STEP_ITEMS;
    const node = tree.used++;
    const at = node * 6;
    if (link >= 0) links[link] = node;
    for (let side = 0; side < 3; side += 1) {
      bounds[at + side] = Number.POSITIVE_INFINITY;
      bounds[at + side + 3] = Number.NEGATIVE_INFINITY;
    }
    if (isLong) yield* inSteps(start, end, (from, to) => enclose(tree, node, boxes, from, to));
    else enclose(tree, node, boxes, start, end);
    if (end - start <= LEAF_ITEMS) {
      links[node * 4 + 2] = start;
      links[node * 4 + 3] = end;
    } else {
      const sorted = sortedBy(longestAxis(bounds, at), axes);
      const split = (start + end) >>> 1;
      const division = { start, end, split, axes: sorted, rank: 0, isStuck: false };
      // Leaves take their order from here; the first half is never the longer one.
      if (split - start <= LEAF_ITEMS) sort(start, end, sorted);
      else
        while (choose(division)) {
          if (isLong) {
            yield* inSteps(division.start, division.end, distribute);
            yield* inSteps(division.start, division.end, gather);
          } else {
            distribute(division.start, division.end);
            gather(division.start, division.end);
          }
          settle(division);
        }
      pending.push({ start: split, end, axes: sorted, link: node * 4 + 1 });
      pending.push({ start, end: split, axes: sorted, link: node * 4 });
    }
    sinceRest += end - start;
    if (sinceRest > STEP_ITEMS) {
      sinceRest = 0;
      yield;
    }
  }
  return tree;
}
