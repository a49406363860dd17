/**
 * A bounding volume hierarchy over triangles, in flat shared arrays, so that all workers trace
 * through one copy. Rays are the whole cost of a bake, hence the plain loops.
 */
export interface Bvh {
  /** The boxes of a node's two children, six numbers each: least x, y, z, greatest x, y, z. */
  boxes: Float32Array;
  /** The two children: a node's number, or −1 − (first triangle × 8 + count) for a leaf. */
  links: Int32Array;
  /** Nine numbers a triangle: first corner and the two edges from it. */
  corners: Float32Array;
  /** Original number of each stored triangle. */
  order: Int32Array;
}

const LEAF = 4;
const BINS = 16;

export function shared(bytes: number): SharedArrayBuffer {
  return new SharedArrayBuffer(Math.max(16, bytes));
}

/** `points` holds nine numbers a triangle. */
export function buildBvh(points: Float32Array): Bvh {
  const count = points.length / 9;
  const middles = new Float32Array(count * 3);
  const bounds = new Float32Array(count * 6);
  for (let triangle = 0; triangle < count; triangle++) {
    for (let axis = 0; axis < 3; axis++) {
      const a = points[triangle * 9 + axis]!;
      const b = points[triangle * 9 + 3 + axis]!;
      const c = points[triangle * 9 + 6 + axis]!;
      bounds[triangle * 6 + axis] = Math.min(a, b, c);
      bounds[triangle * 6 + 3 + axis] = Math.max(a, b, c);
      middles[triangle * 3 + axis] = (Math.min(a, b, c) + Math.max(a, b, c)) / 2;
    }
  }
  const order = new Int32Array(shared(count * 4));
  for (let i = 0; i < count; i++) order[i] = i;
  const boxes: number[] = [];
  const links: number[] = [];

  /** Answers the link to the finished branch. */
  function split(from: number, to: number): number {
    const middle = to - from > LEAF ? partition(order, middles, bounds, from, to) : undefined;
    if (middle === undefined) return -1 - (from * 8 + to - from);
    const node = links.length / 2;
    links.push(0, 0);
    boxes.push(...boxAround(order, bounds, from, middle), ...boxAround(order, bounds, middle, to));
    links[node * 2] = split(from, middle);
    links[node * 2 + 1] = split(middle, to);
    return node;
  }

  const root = split(0, count);
  if (root < 0) {
    // A scene of a few triangles: one node whose second child is empty.
    links.push(root, -1);
    boxes.push(...boxAround(order, bounds, 0, count), ...emptyBox());
  }

  const corners = new Float32Array(shared(count * 36));
  for (let i = 0; i < count; i++) {
    const from = order[i]! * 9;
    for (let axis = 0; axis < 3; axis++) {
      const origin = points[from + axis]!;
      corners[i * 9 + axis] = origin;
      corners[i * 9 + 3 + axis] = points[from + 3 + axis]! - origin;
      corners[i * 9 + 6 + axis] = points[from + 6 + axis]! - origin;
    }
  }
  const sharedBoxes = new Float32Array(shared(boxes.length * 4));
  sharedBoxes.set(boxes);
  const sharedLinks = new Int32Array(shared(links.length * 4));
  sharedLinks.set(links);
  return { boxes: sharedBoxes, links: sharedLinks, corners, order };
}

function boxAround(order: Int32Array, bounds: Float32Array, from: number, to: number): number[] {
  const box = [Infinity, Infinity, Infinity, -Infinity, -Infinity, -Infinity];
  for (let i = from; i < to; i++) {
    const at = order[i]! * 6;
    for (let axis = 0; axis < 3; axis++) {
      box[axis] = Math.min(box[axis]!, bounds[at + axis]!);
      box[axis + 3] = Math.max(box[axis + 3]!, bounds[at + 3 + axis]!);
    }
  }
  return box;
}

/** Sorts a range around its cheapest cut by surface area; in half when no cut helps. */
function partition(
  order: Int32Array,
  middles: Float32Array,
  bounds: Float32Array,
  from: number,
  to: number,
): number {
  let best = { cost: Infinity, axis: 0, cut: 0 };
  for (let axis = 0; axis < 3; axis++) {
    const [low, high] = rangeOf(order, middles, axis, from, to);
    if (high - low < 1e-6) continue;
    const scale = BINS / (high - low);
    const bins = Array.from({ length: BINS }, () => ({ count: 0, box: emptyBox() }));
    for (let i = from; i < to; i++) {
      const triangle = order[i]!;
      const bin = bins[Math.min(BINS - 1, ((middles[triangle * 3 + axis]! - low) * scale) | 0)]!;
      bin.count++;
      grow(bin.box, bounds, triangle * 6);
    }
    const left = sweep(bins);
    const right = sweep([...bins].reverse()).reverse();
    for (let cut = 1; cut < BINS; cut++) {
      const cost = left[cut - 1]! + right[cut]!;
      if (cost < best.cost) best = { cost, axis, cut: low + cut / scale };
    }
  }
  if (best.cost === Infinity) return (from + to) >> 1;
  let [i, j] = [from, to - 1];
  while (i <= j) {
    if (middles[order[i]! * 3 + best.axis]! < best.cut) i++;
    else {
      const swap = order[i]!;
      order[i] = order[j]!;
      order[j] = swap;
      j--;
    }
  }
  return i === from || i === to ? (from + to) >> 1 : i;
}

function rangeOf(order: Int32Array, middles: Float32Array, axis: number, from: number, to: number) {
  let [low, high] = [Infinity, -Infinity];
  for (let i = from; i < to; i++) {
    const value = middles[order[i]! * 3 + axis]!;
    low = Math.min(low, value);
    high = Math.max(high, value);
  }
  return [low, high] as const;
}

function emptyBox(): number[] {
  return [Infinity, Infinity, Infinity, -Infinity, -Infinity, -Infinity];
}

function grow(box: number[], bounds: Float32Array, at: number) {
  for (let axis = 0; axis < 3; axis++) {
    box[axis] = Math.min(box[axis]!, bounds[at + axis]!);
    box[axis + 3] = Math.max(box[axis + 3]!, bounds[at + 3 + axis]!);
  }
}

/** Running cost (surface × count) of all bins up to each one. */
function sweep(bins: { count: number; box: number[] }[]): number[] {
  const box = emptyBox();
  let count = 0;
  return bins.map((bin) => {
    if (bin.count > 0) grow(box, new Float32Array(bin.box), 0);
    count += bin.count;
    if (count === 0) return 0;
    const [x, y, z] = [box[3]! - box[0]!, box[4]! - box[1]!, box[5]! - box[2]!];
    return (x * y + y * z + z * x) * count;
  });
}
