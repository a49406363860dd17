import type { Box3, Ray } from "three";
import type { BoxTree } from "./box-tree-build.ts";

/** Makes up for what rounding may shorten a ray's way through a box. */
const ROUNDING = 1 + 2 ** -50;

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
    const [left, right, first, end] = [0, 1, 2, 3].map((link) => links[node * 4 + link]);
    if (left >= 0) pending.push(left, right);
    else if (visit(first, end)) return true;
  }
  return false;
}

/**
 * Tells where a ray enters a node's box, 0 if it starts inside, or NaN if it passes by. `slack`
 * widens every box, in metres.
 */
function createBoxEntry({ bounds }: BoxTree, { origin, direction }: Ray, slack: number) {
  const perX = 1 / direction.x;
  const perY = 1 / direction.y;
  const perZ = 1 / direction.z;
  // Which of a box's two sides is met first depends on the direction's sign alone.
  const nearX = perX < 0 ? 3 : 0;
  const nearY = perY < 0 ? 4 : 1;
  const nearZ = perZ < 0 ? 5 : 2;
  const farX = 3 - nearX;
  const farY = 5 - nearY;
  const farZ = 7 - nearZ;
  const slackX = perX < 0 ? -slack : slack;
  const slackY = perY < 0 ? -slack : slack;
  const slackZ = perZ < 0 ? -slack : slack;
  const { x, y, z } = origin;
  return (node: number): number => {
    const at = node * 6;
    let near = 0;
    let far = Number.POSITIVE_INFINITY;
    // Along a side the distances are NaN, which no comparison lets in.
    const inX = (bounds[at + nearX] - slackX - x) * perX;
    if (inX > near) near = inX;
    const inY = (bounds[at + nearY] - slackY - y) * perY;
    if (inY > near) near = inY;
    const inZ = (bounds[at + nearZ] - slackZ - z) * perZ;
    if (inZ > near) near = inZ;
    const outX = (bounds[at + farX] + slackX - x) * perX;
    if (outX < far) far = outX;
    const outY = (bounds[at + farY] + slackY - y) * perY;
    if (outY < far) far = outY;
    const outZ = (bounds[at + farZ] + slackZ - z) * perZ;
    if (outZ < far) far = outZ;
    return near <= far * ROUNDING ? near : Number.NaN;
  };
}

/**
 * Visits the leaves along a ray, roughly the nearest first. `visit` gets a leaf's run and answers
 * how far the ray still has to be followed.
 */
export function visitRay(
  tree: BoxTree,
  ray: Ray,
  limit: number,
  slack: number,
  visit: (first: number, end: number) => number,
): void {
  const { links, used } = tree;
  const entryOf = createBoxEntry(tree, ray, slack);
  let reach = limit;
  const nodes: number[] = [];
  const entries: number[] = [];
  let node = 0;
  let entry = used ? entryOf(0) : Number.NaN;
  for (;;) {
    if (entry <= reach) {
      const left = links[node * 4];
      if (left >= 0) {
        const right = links[node * 4 + 1];
        const toLeft = entryOf(left);
        const toRight = entryOf(right);
        if (toLeft > toRight) {
          if (toLeft <= reach) {
            nodes.push(left);
            entries.push(toLeft);
          }
          node = right;
          entry = toRight;
        } else {
          if (toRight <= reach) {
            nodes.push(right);
            entries.push(toRight);
          }
          node = left;
          entry = toLeft;
        }
        continue;
      }
      reach = visit(links[node * 4 + 2], links[node * 4 + 3]);
    }
    if (!nodes.length) return;
    node = nodes.pop()!;
    entry = entries.pop()!;
  }
}
