import { inSteps } from "./steps.ts";

const BUCKETS = 64;
/** Runs up to this length are sorted by insertion. */
const SHORT_RUN = 16;

/**
 * The axes that a run of items was sorted by, the latest first, each once. Every sort is stable,
 * so equal centres keep the order of the sort before, and without one that of their numbers.
 */
export type SortAxes = readonly number[];

export const sortedBy = (axis: number, before: SortAxes): SortAxes =>
  axis === before[0] ? before : [axis, ...before.filter((other) => other !== axis)];

function bucketOf(centre: number, low: number, bucketsPerMetre: number): number {
  const bucket = (centre - low) * bucketsPerMetre;
  return bucket < 0 ? 0 : bucket >= BUCKETS ? BUCKETS - 1 : bucket | 0;
}

/**
 * Item numbers in an order that is only as far settled as a tree needs it. Sorting every node
 * of the tree would take most of the build's time; which half an item falls in can be told in one
 * pass, and only leaves need the order itself. `centres` holds x, y and z of every item.
 */
export function createItemOrder(centres: Float32Array) {
  const order = new Uint32Array(centres.length / 3);
  const scratch = new Uint32Array(order.length);
  const counts = new Uint32Array(BUCKETS);

  /** State of the pass under way: centres between `low` and `high` on `axis` fill the buckets. */
  let axis = 0;
  let low = 0;
  let high = 0;
  let bucketsPerMetre = 0;
  let middle = 0;
  /** Where the next item below, in and above the middle bucket goes. */
  let below = 0;
  let within = 0;
  let above = 0;

  /** Comes first: lists the items by their numbers. */
  function list(from: number, to: number) {
    for (let item = from; item < to; item += 1) order[item] = item;
  }

  function measure(from: number, to: number) {
    for (let at = from; at < to; at += 1) {
      const centre = centres[order[at] * 3 + axis];
      if (centre < low) low = centre;
      if (centre > high) high = centre;
    }
  }

  function count(from: number, to: number) {
    const [offset, lowest, scale] = [axis, low, bucketsPerMetre];
    for (let at = from; at < to; at += 1) {
      counts[bucketOf(centres[order[at] * 3 + offset], lowest, scale)] += 1;
    }
  }

  function distribute(from: number, to: number) {
    const [offset, lowest, scale, kept] = [axis, low, bucketsPerMetre, middle];
    let [left, same, right] = [below, within, above];
    for (let at = from; at < to; at += 1) {
      const item = order[at];
      const bucket = bucketOf(centres[item * 3 + offset], lowest, scale);
      if (bucket < kept) order[left++] = item;
      else if (bucket > kept) scratch[right++] = item;
      else scratch[same++] = item;
    }
    [below, within, above] = [left, same, right];
  }

  function isBefore(a: number, b: number, axes: SortAxes): boolean {
    for (let rank = 0; rank < axes.length; rank += 1) {
      const difference = centres[a * 3 + axes[rank]] - centres[b * 3 + axes[rank]];
      if (difference !== 0) return difference < 0;
    }
    return a < b;
  }

  function sort(start: number, end: number, axes: SortAxes) {
    for (let from = start + 1; from < end; from += 1) {
      const item = order[from];
      let at = from;
      for (; at > start && isBefore(item, order[at - 1], axes); at -= 1) {
        order[at] = order[at - 1];
      }
      order[at] = item;
    }
  }

  /**
   * Puts those items before `split` that a stable sort by `axes[0]` would put there, in any
   * order. `bottom` and `top` are roughly the run's extent on that axis.
   */
  function* divide(
    first: number,
    last: number,
    axes: SortAxes,
    split: number,
    bottom: number,
    top: number,
  ): Generator<void, void> {
    let [start, end] = [first, last];
    let rank = 0;
    low = bottom;
    high = top;
    while (split > start && split < end) {
      if (end - start <= SHORT_RUN) return sort(start, end, axes);
      axis = axes[rank];
      if (low > high) yield* inSteps(start, end, measure);
      if (high > low && high - low < Number.MAX_VALUE) {
        bucketsPerMetre = (BUCKETS - 1) / (high - low);
        counts.fill(0);
        yield* inSteps(start, end, count);
        below = start;
        within = start;
        for (middle = 0; within + counts[middle] <= split; middle += 1) within += counts[middle];
        above = within + counts[middle];
        const next = { start: within, end: above };
        if (next.end - next.start < end - start) {
          yield* inSteps(start, end, distribute);
          order.set(scratch.subarray(next.start, end), next.start);
        }
        ({ start, end } = next);
      } else if (++rank === axes.length) {
        return;
      }
      low = Number.POSITIVE_INFINITY;
      high = Number.NEGATIVE_INFINITY;
    }
  }

  return { order, list, sort, divide };
}
