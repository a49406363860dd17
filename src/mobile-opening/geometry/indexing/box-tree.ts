import type { Box3, Ray } from "three";
import type { BoxTree } from "./box-tree-build.ts";

/** Widens boxes for rays, in metres: hits are computed, so they may leave their boxes by rounding. */
const SLACK = 1e-9;

/**
 * Visits the leaves whose boxes touch the region, until a visit answers true; tells whether one did.
 * A visitor may shrink the region to prune the rest.
 */
export function visitRegion(
  { bounds, links, used }: BoxTree,
  { min, max }: Box3,
  visit: (first: number, end: number) => boolean,
): boolean {
  const pending = used ? [0] : [];
  for (let node = pending.pop(); node !== undefined; node = pending.pop()) {
    const at = node * 6;
    const misses =
      bounds[at] > max.x ||
      bounds[at + 3] < min.x ||
      bounds[at + 1] > max.y ||
      bounds[at + 4] < min.y ||
      bounds[at + 2] > max.z ||
      bounds[at + 5] < min.z;
    if (misses) continue;
    const left = links[node * 4];
    if (left >= 0) pending.push(left, links[node * 4 + 1]);
    else if (visit(links[node * 4 + 2], links[node * 4 + 3])) return true;
  }
  return false;
}

/**
 * What the test of a ray against boxes works out of the ray alone, for each axis. There is only one,
 * because a frame follows thousands of rays, and would leave a dozen numbers of each behind.
 */
const boxRay = {
  perX: 0.5,
  perY: 0.5,
  perZ: 0.5,
  nearX: 0,
  nearY: 1,
  nearZ: 2,
  inX: 0.5,
  inY: 0.5,
  inZ: 0.5,
  outX: 0.5,
  outY: 0.5,
  outZ: 0.5,
};

function aim({ origin, direction }: Ray): void {
  const perX = 1 / direction.x;
  const perY = 1 / direction.y;
  const perZ = 1 / direction.z;
  boxRay.perX = perX;
  boxRay.perY = perY;
  boxRay.perZ = perZ;
  // Which of a box's two sides is met first depends on the direction's sign alone.
  boxRay.nearX = perX < 0 ? 3 : 0;
  boxRay.nearY = perY < 0 ? 4 : 1;
  boxRay.nearZ = perZ < 0 ? 5 : 2;
  boxRay.inX = origin.x + (perX < 0 ? -SLACK : SLACK);
  boxRay.inY = origin.y + (perY < 0 ? -SLACK : SLACK);
  boxRay.inZ = origin.z + (perZ < 0 ? -SLACK : SLACK);
  boxRay.outX = 2 * origin.x - boxRay.inX;
  boxRay.outY = 2 * origin.y - boxRay.inY;
  boxRay.outZ = 2 * origin.z - boxRay.inZ;
}

/** Where a ray enters the box at this place, 0 if it starts inside, or infinity if it passes by. */
function entryOf(bounds: Float64Array, at: number): number {
  const { perX, perY, perZ, nearX, nearY, nearZ, inX, inY, inZ, outX, outY, outZ } = boxRay;
  const fromX = (bounds[at + nearX] - inX) * perX;
  const fromY = (bounds[at + nearY] - inY) * perY;
  const fromZ = (bounds[at + nearZ] - inZ) * perZ;
  const toX = (bounds[at + 3 - nearX] - outX) * perX;
  const toY = (bounds[at + 5 - nearY] - outY) * perY;
  const toZ = (bounds[at + 7 - nearZ] - outZ) * perZ;
  let from = 0;
  if (fromX > from) from = fromX;
  if (fromY > from) from = fromY;
  if (fromZ > from) from = fromZ;
  return from <= toX && from <= toY && from <= toZ ? from : Number.POSITIVE_INFINITY;
}

/** What is still to be looked at along the ray; a tree has fewer levels. */
const [nodes, entries] = [new Int32Array(64), new Float64Array(64)];

/**
 * Visits the leaves along a ray, roughly the nearest first. `visit` gets a leaf's run and answers
 * how far the ray still has to be followed; it may follow no other.
 */
export function visitRay(
  { bounds, links, used }: BoxTree,
  ray: Ray,
  limit: number,
  visit: (first: number, end: number) => number,
): void {
  aim(ray);
  let pending = 0;
  // Always finite, or the boxes that the ray passes by would be within reach.
  let reach = Math.min(limit, Number.MAX_VALUE);
  let node = used ? 0 : -1;
  while (node >= 0) {
    const left = links[node * 4];
    const right = links[node * 4 + 1];
    if (left >= 0) {
      const toLeft = entryOf(bounds, left * 6);
      const toRight = entryOf(bounds, right * 6);
      if (toLeft <= toRight) {
        if (toRight <= reach) {
          nodes[pending] = right;
          entries[pending++] = toRight;
        }
        if (toLeft <= reach) {
          node = left;
          continue;
        }
      } else {
        if (toLeft <= reach) {
          nodes[pending] = left;
          entries[pending++] = toLeft;
        }
        if (toRight <= reach) {
          node = right;
          continue;
        }
      }
    } else {
      reach = Math.min(reach, visit(links[node * 4 + 2], links[node * 4 + 3]));
    }
    do {
      pending -= 1;
    } while (pending >= 0 && entries[pending] > reach);
    node = pending >= 0 ? nodes[pending] : -1;
  }
}
