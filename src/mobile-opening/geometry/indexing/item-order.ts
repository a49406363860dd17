/** Runs up to this length are sorted by insertion. */
const SHORT_RUN = 24;
/** How many items of a run are asked where its middle lies, and how far off they may be. */
const SHORT_POLL = { count: 7, spread: 1 };
const LONG_POLL = { count: 31, spread: 4 };

/**
 * The axes that a run of items was sorted by, the latest first, each once. Every sort is stable,
 * so equal centres keep the order of the sort before, and without one that of their numbers.
 */
export type SortAxes = readonly number[];

export const sortedBy = (axis: number, before: SortAxes): SortAxes =>
  axis === before[0] ? before : [axis, ...before.filter((other) => other !== axis)];

/** Divides a run of items in two; see `createItemOrder`. */
export interface ItemDivision {
  /** The part of the run that isn't divided yet. */
  start: number;
  end: number;
  readonly split: number;
  readonly axes: SortAxes;
  /** Which of the axes tells the items apart at the moment. */
  rank: number;
  /** Whether the last round told nothing apart, so that the next one must. */
  isStuck: boolean;
}

/**
 * Item numbers in an order that is only as far settled as a tree needs it. Sorting every node
 * of the tree would take most of the build's time; which half an item falls in can be told in little
 * more than one pass, and only leaves need the order itself. `centres` holds x of every item, then y,
 * then z.
 *
 * To divide a run so that all items before `split` are those that a stable sort by `axes[0]` would
 * put there, do rounds as long as `choose` answers true: `distribute` all of the division's part,
 * then `gather` all of it, then `settle`.
 */
export function createItemOrder(centres: Float32Array) {
  const items = centres.length / 3;
  const order = new Uint32Array(items);
  const within = new Uint32Array(items);
  const above = new Uint32Array(items);
  const samples = new Float32Array(LONG_POLL.count);

  /** What a round goes by: the centres of one axis, below `low`, above `high` or within. */
  let offset = 0;
  let low = 0;
  let high = 0;
  /** How many items it has put where. */
  let belowCount = 0;
  let withinCount = 0;
  let aboveCount = 0;

  /** Comes first: lists the items by their numbers. */
  function list(from: number, to: number) {
    for (let item = from; item < to; item += 1) {
      order[item] = item;
      // A centre that is no number would spoil the bounds of a round, and sound items with them.
      for (let at = item; at < centres.length; at += items) centres[at] ||= 0;
    }
  }

  function isBefore(a: number, b: number, axes: SortAxes): boolean {
    for (let rank = 0; rank < axes.length; rank += 1) {
      const difference = centres[axes[rank] * items + a] - centres[axes[rank] * items + b];
      if (difference !== 0) return difference < 0;
    }
    return a < b;
  }

  function sort(start: number, end: number, axes: SortAxes) {
    const base = axes[0] * items;
    for (let from = start + 1; from < end; from += 1) {
      const item = order[from];
      const centre = centres[base + item];
      let at = from;
      for (; at > start; at -= 1) {
        const other = order[at - 1];
        const difference = centre - centres[base + other];
        if (difference > 0 || (difference === 0 && !isBefore(item, other, axes))) break;
        order[at] = other;
      }
      order[at] = item;
    }
  }

  /** Takes centres from all over a run and sorts them. */
  function takeSamples(start: number, end: number, count: number) {
    const stride = (end - start) / count;
    for (let sample = 0; sample < count; sample += 1) {
      const centre = centres[offset + order[(start + (sample + 0.5) * stride) | 0]];
      let at = sample;
      for (; at > 0 && samples[at - 1] > centre; at -= 1) samples[at] = samples[at - 1];
      samples[at] = centre;
    }
  }

  /** Chooses bounds that the split probably lies between; false when the run is divided. */
  function choose(division: ItemDivision): boolean {
    const { start, end, split, axes, rank, isStuck } = division;
    if (split <= start || split >= end || rank === axes.length) return false;
    if (end - start <= SHORT_RUN) {
      sort(start, end, axes);
      return false;
    }
    offset = axes[rank] * items;
    const { count, spread } = end - start > 1000 ? LONG_POLL : SHORT_POLL;
    takeSamples(start, end, count);
    const wanted = Math.floor(((split - start) / (end - start)) * count);
    low = samples[isStuck ? wanted : Math.max(0, wanted - spread)];
    high = samples[isStuck ? wanted : Math.min(count - 1, wanted + spread)];
    belowCount = start;
    withinCount = 0;
    aboveCount = 0;
    return true;
  }

  function distribute(from: number, to: number) {
    const base = offset;
    const lowest = low;
    const highest = high;
    let toBelow = belowCount;
    let toWithin = withinCount;
    let toAbove = aboveCount;
    for (let at = from; at < to; at += 1) {
      const item = order[at];
      const centre = centres[base + item];
      const isBelow = Number(centre < lowest);
      const isAbove = Number(centre > highest);
      // Writing to all three and counting one is quicker than a branch that nobody can foresee.
      order[toBelow] = item;
      within[toWithin] = item;
      above[toAbove] = item;
      toBelow += isBelow;
      toAbove += isAbove;
      toWithin += 1 - isBelow - isAbove;
    }
    belowCount = toBelow;
    withinCount = toWithin;
    aboveCount = toAbove;
  }

  /** Writes the parts that were set aside back into some places of the run, behind the lowest. */
  function gather(from: number, to: number) {
    const middle = belowCount;
    const last = middle + withinCount;
    const withinEnd = Math.min(to, last);
    for (let at = Math.max(from, middle); at < withinEnd; at += 1) order[at] = within[at - middle];
    for (let at = Math.max(from, last); at < to; at += 1) order[at] = above[at - last];
  }

  /** Goes on with the part that holds the split. */
  function settle(division: ItemDivision) {
    const { start, end, split } = division;
    const middle = belowCount;
    const last = middle + withinCount;
    if (withinCount === end - start) {
      // Told by one value, they must all be equal; then the sort before decides.
      if (division.isStuck) division.rank += 1;
      division.isStuck = !division.isStuck;
      return;
    }
    division.isStuck = false;
    if (split >= middle) division.start = split > last ? last : middle;
    if (split <= last) division.end = split < middle ? middle : last;
  }

  return { order, list, sort, choose, distribute, gather, settle };
}
