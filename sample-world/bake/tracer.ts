/*
 * Follows rays through a tree of boxes down to triangles, to find either the nearest hit or the
 * share of light that gets through. Both searches first copy the ray into variables that the box
 * and triangle tests read, then walk the tree with a stack of postponed branches. A tracer keeps
 * one ray, one stack and one hit record, so each search must finish before the next begins.
 */
import type { Bvh } from "./bvh.ts";

/** What the last successful `nearest` hit. One record is reused for all rays of a tracer. */
export interface Hit {
  distance: number;
  triangle: number;
  /** Weights of the triangle's second and third corner. */
  u: number;
  v: number;
  /** The ray left a solid through this triangle's inner side. */
  inside: boolean;
}

export interface Tracer {
  /**
   * Overwritten by the next successful search and left as it was by a failed one, so read it only
   * after `nearest` returns true.
   */
  hit: Hit;
  nearest(ray: Ray, far: number): boolean;
  /** Share of light that gets through: 0 behind anything solid. */
  passing(ray: Ray, far: number): number;
}

/** Origin and direction; reused, because a bake follows hundreds of millions. */
export interface Ray {
  ox: number;
  oy: number;
  oz: number;
  /**
   * Distances count in lengths of this vector, so they are true distances only when it has length
   * 1.
   */
  dx: number;
  dy: number;
  dz: number;
}

export function createRay(): Ray {
  return { ox: 0, oy: 0, oz: 0, dx: 0, dy: 0, dz: 0 };
}

/** `through` holds each original triangle's share of light let through. */
export function createTracer(bvh: Bvh, through: Float32Array): Tracer {
  const { boxes, links, corners, order } = bvh;
  // Each level of the descent postpones at most one branch, so the depth of the tree decides how
  // much of this is used.
  const stack = new Int32Array(96);
  const distances = new Float64Array(96);
  const hit: Hit = { distance: 0, triangle: 0, u: 0, v: 0, inside: false };
  let [ox, oy, oz, dx, dy, dz, ix, iy, iz] = [0, 0, 0, 0, 0, 0, 0, 0, 0];
  let [atU, atV, leaving] = [0, 0, false];

  function aim(ray: Ray) {
    ox = ray.ox;
    oy = ray.oy;
    oz = ray.oz;
    dx = ray.dx;
    dy = ray.dy;
    dz = ray.dz;
    // A zero direction would give Infinity, and Infinity times a zero offset is NaN, which would
    // spoil the comparisons in `enter`.
    ix = 1 / (dx || 1e-12);
    iy = 1 / (dy || 1e-12);
    iz = 1 / (dz || 1e-12);
  }

  /** Distance at which the ray enters the box at `at`; Infinity when it misses. */
  function enter(at: number, far: number): number {
    const x0 = (boxes[at]! - ox) * ix;
    const x1 = (boxes[at + 3]! - ox) * ix;
    const y0 = (boxes[at + 1]! - oy) * iy;
    const y1 = (boxes[at + 4]! - oy) * iy;
    const z0 = (boxes[at + 2]! - oz) * iz;
    const z1 = (boxes[at + 5]! - oz) * iz;
    const near = Math.max(Math.min(x0, x1), Math.min(y0, y1), Math.min(z0, z1));
    const end = Math.min(Math.max(x0, x1), Math.max(y0, y1), Math.max(z0, z1));
    // `near` is negative when the ray starts inside the box; that still counts as a hit and sorts
    // before boxes further on.
    return end >= near && end >= 0 && near < far ? near : Infinity;
  }

  /** Distance to stored triangle `i`; Infinity when the ray misses it or it lies beyond `far`. */
  function meet(i: number, far: number): number {
    // Nine numbers a triangle: its first corner, then the two edges from there to the second and
    // third.
    const at = i * 9;
    const ax = corners[at + 3]!;
    const ay = corners[at + 4]!;
    const az = corners[at + 5]!;
    const bx = corners[at + 6]!;
    const by = corners[at + 7]!;
    const bz = corners[at + 8]!;
    const px = dy * bz - dz * by;
    const py = dz * bx - dx * bz;
    const pz = dx * by - dy * bx;
    const det = ax * px + ay * py + az * pz;
    // The ray runs along the triangle's plane, or the triangle has no area.
    if (det < 1e-12 && det > -1e-12) return Infinity;
    const scale = 1 / det;
    const tx = ox - corners[at]!;
    const ty = oy - corners[at + 1]!;
    const tz = oz - corners[at + 2]!;
    const u = (tx * px + ty * py + tz * pz) * scale;
    if (u < 0 || u > 1) return Infinity;
    const qx = ty * az - tz * ay;
    const qy = tz * ax - tx * az;
    const qz = tx * ay - ty * ax;
    const v = (dx * qx + dy * qy + dz * qz) * scale;
    if (v < 0 || u + v > 1) return Infinity;
    const distance = (bx * qx + by * qy + bz * qz) * scale;
    if (distance <= 0 || distance >= far) return Infinity;
    atU = u;
    atV = v;
    // A negative determinant means that the ray runs the same way as the cross product of the two
    // edges, and so out through the back.
    leaving = det < 0;
    return distance;
  }

  return {
    hit,
    // Visits the nearer child first, so that an early hit shortens `far` and rules out more of
    // what waits on the stack.
    nearest(ray, far) {
      aim(ray);
      let found = false;
      let depth = 0;
      let link = 0;
      for (;;) {
        if (link < 0) {
          // A negative link packs a leaf: the low three bits hold the count, the rest the first
          // stored triangle. Link -44 gives 43, so three triangles from number 5 on.
          const leaf = -1 - link;
          const end = (leaf >> 3) + (leaf & 7);
          for (let i = leaf >> 3; i < end; i++) {
            const distance = meet(i, far);
            if (distance === Infinity) continue;
            far = distance;
            found = true;
            hit.distance = distance;
            // Triangles are stored in the tree's order; this gives back the original number, by
            // which callers look up their own tables.
            hit.triangle = order[i]!;
            hit.u = atU;
            hit.v = atV;
            hit.inside = leaving;
          }
        } else {
          const toFirst = enter(link * 12, far);
          const toSecond = enter(link * 12 + 6, far);
          const first = links[link * 2]!;
          const second = links[link * 2 + 1]!;
          if (toFirst <= toSecond) {
            if (toSecond < Infinity) {
              distances[depth] = toSecond;
              stack[depth++] = second;
            }
            if (toFirst < Infinity) {
              link = first;
              continue;
            }
          } else {
            if (toFirst < Infinity) {
              distances[depth] = toFirst;
              stack[depth++] = first;
            }
            link = second;
            continue;
          }
        }
        // Drops branches entered no nearer than the best hit: once something is met at 2, a box
        // entered at 3 is skipped.
        do {
          if (depth === 0) return found;
          link = stack[--depth]!;
        } while (distances[depth]! >= far);
      }
    },
    // Here the order of the children doesn't matter, since the shares are multiplied: sheets of
    // 0.5 and 0.3 pass 0.15 either way round.
    passing(ray, far) {
      aim(ray);
      let share = 1;
      let depth = 0;
      let link = 0;
      for (;;) {
        if (link < 0) {
          const leaf = -1 - link;
          const end = (leaf >> 3) + (leaf & 7);
          for (let i = leaf >> 3; i < end; i++) {
            if (meet(i, far) === Infinity) continue;
            share *= through[order[i]!]!;
            // One solid triangle, with a share of 0, ends the search at once, wherever it lies
            // before `far`.
            if (share < 0.004) return 0;
          }
        } else {
          const hitsFirst = enter(link * 12, far) < Infinity;
          const hitsSecond = enter(link * 12 + 6, far) < Infinity;
          if (hitsFirst || hitsSecond) {
            if (hitsFirst && hitsSecond) stack[depth++] = links[link * 2 + 1]!;
            link = links[link * 2 + (hitsFirst ? 0 : 1)]!;
            continue;
          }
        }
        if (depth === 0) return share;
        link = stack[--depth]!;
      }
    },
  };
}
