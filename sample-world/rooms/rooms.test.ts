/*
 * Builds each room with seed 1 and judges it by its geometry: closed solids, a floor at height
 * zero, furniture between the walls, space to walk and lights within their lamps. A room is built
 * once and shared by its tests, so none of them may change it. Several checks gather the labels of
 * offending pieces and compare that list with an empty one, so that a failure names them.
 */
import { describe, expect, it } from "vitest";
import type { Patch } from "../mesh/patch.ts";
import { boundsOf, triangulate } from "../mesh/triangles.ts";
import { buildRoom, ROOM_KEYS } from "./index.ts";
import type { Item, Room } from "./room.ts";

/** Sum of the triangles' area vectors: nothing for a closed surface, whatever its seams. */
function openArea(patches: readonly Patch[]) {
  const sum = [0, 0, 0];
  let total = 0;
  for (const patch of patches) {
    const { points, indices } = triangulate(patch);
    const corner = (at: number) => points.slice(indices[at]! * 3, indices[at]! * 3 + 3);
    for (let at = 0; at < indices.length; at += 3) {
      const [a, b, c] = [corner(at), corner(at + 1), corner(at + 2)];
      const [u, v] = [b.map((p, i) => p - a[i]!), c.map((p, i) => p - a[i]!)];
      // Half the cross product of two edges: a vector along the triangle's normal, as long as its
      // area.
      const area = [0, 1, 2].map(
        (i) => (u[(i + 1) % 3]! * v[(i + 2) % 3]! - u[(i + 2) % 3]! * v[(i + 1) % 3]!) / 2,
      );
      for (const axis of [0, 1, 2]) sum[axis]! += area[axis]!;
      total += Math.hypot(...area);
    }
  }
  // Dividing by the whole area takes size out of the result: a closed cube gives 0, a cube without
  // one face 1/5, a single flat sheet 1.
  return Math.hypot(...sum) / total;
}

const STEP = 0.05;
/**
 * Things no higher than `step`, such as rugs, can be walked over; things that begin at `height` or
 * above pass overhead.
 */
const BODY = { radius: 0.23, height: 1.73, step: 0.28 };

/** Where somebody can stand and walk: the largest connected part of the free floor. */
function walkable({ floor, items }: Room) {
  const [columns, rows] = [
    Math.round((floor.maxX - floor.minX) / STEP),
    Math.round((floor.maxZ - floor.minZ) / STEP),
  ];
  // A piece blocks its whole bounding box. The building is left out, because `free` measures the
  // walls from the floor rectangle.
  const obstacles = items
    .filter(({ instance }) => instance >= 0)
    .map((item) => boundsOf(item.patches))
    .filter(({ min, max }) => max[1] > BODY.step && min[1] < BODY.height);
  const center = (cell: number) => [
    floor.minX + ((cell % columns) + 0.5) * STEP,
    floor.minZ + (Math.floor(cell / columns) + 0.5) * STEP,
  ];
  const free = Array.from({ length: columns * rows }, (_, cell) => {
    const [x, z] = center(cell) as [number, number];
    const near = Math.min(x - floor.minX, floor.maxX - x, z - floor.minZ, floor.maxZ - z);
    // Cells at the rim are never free. The search below relies on it: `cell - 1` and `cell + 1`
    // can wrap into another row, but only between rim cells.
    return near > BODY.radius && obstacles.every((box) => distance(box, x, z) > BODY.radius);
  });
  let best: number[] = [];
  const seen = new Set<number>();
  free.forEach((open, start) => {
    if (!open || seen.has(start)) return;
    const region = [start];
    seen.add(start);
    // for...of also visits what is pushed during the loop, so `region` is queue and result in one.
    // Cells are marked when pushed, or they would enter twice.
    for (const cell of region) {
      for (const next of [cell - 1, cell + 1, cell - columns, cell + columns]) {
        if (free[next] && !seen.has(next)) {
          seen.add(next);
          region.push(next);
        }
      }
    }
    if (region.length > best.length) best = region;
  });
  return best.map((cell) => center(cell) as [number, number]);
}

function distance({ min, max }: ReturnType<typeof boundsOf>, x: number, z: number): number {
  // In plan, and 0 inside the box: for a box from 0 to 1 both ways, the point (1.3, -0.4) gives
  // hypot(0.3, 0.4) = 0.5.
  return Math.hypot(Math.max(min[0] - x, 0, x - max[0]), Math.max(min[2] - z, 0, z - max[2]));
}

describe.each(ROOM_KEYS)("%s", (key) => {
  const room = buildRoom(key, 1);
  const drawn = room.items.filter(({ bakeOnly }) => !bakeOnly);
  const label = ({ instance, name }: Item) => `${instance} ${name}`;

  it("is built from closed solids with numbers of their own", () => {
    expect(drawn.filter(({ patches }) => openArea(patches) > 0.002).map(label)).toEqual([]);
    // Parts of one piece share an instance, so they have to differ in atlas.
    const meshes = room.items.map(({ instance, atlas }) => `${instance} ${atlas}`);
    expect(new Set(meshes).size).toBe(meshes.length);
  });

  it("has a thin floor slab with nothing thin below it", () => {
    const slabs = drawn
      .filter(({ instance }) => instance < 0)
      .map(({ instance, patches }) => ({ instance, ...boundsOf(patches) }))
      .filter(
        ({ min, max }) => max[1] - min[1] < 0.12 && (max[0] - min[0]) * (max[2] - min[2]) > 0.5,
      )
      .sort((a, b) => a.max[1] - b.max[1]);
    expect(slabs[0]).toMatchObject({ instance: -1 });
    expect(slabs[0]!.max[1]).toBeCloseTo(0, 6);
  });

  it("keeps its furniture between its walls", () => {
    const { minX, maxX, minZ, maxZ } = room.floor;
    const outside = drawn.filter(({ instance, patches }) => {
      const { min, max } = boundsOf(patches);
      // How far the piece sticks out past the worst of the four walls; negative when it is inside
      // them all.
      const reach = Math.max(minX - min[0], max[0] - maxX, minZ - min[2], max[2] - maxZ);
      return instance >= 0 && reach > 0.01;
    });
    expect(outside.map(label)).toEqual([]);
  });

  it("leaves room to walk up to every bed, seat and plant on the floor", () => {
    const region = walkable(room);
    // A cell covers 0.0025 square metres, so this asks for more than 1200 of them.
    expect(region.length * STEP * STEP).toBeGreaterThan(3);
    const wanted = drawn.filter(
      ({ instance, category, patches }) =>
        instance >= 0 && /床|椅子|沙发|植物/.test(category) && boundsOf(patches).min[1] < 0.1,
    );
    // Keeps the next check from passing on an empty list.
    expect(wanted.length).toBeGreaterThan(2);
    const cutOff = wanted.filter(({ patches }) => {
      const box = boundsOf(patches);
      // Measured from the middle of the body, whose radius of 0.23 leaves a gap of less than 0.22.
      return !region.some(([x, z]) => distance(box, x, z) < 0.45);
    });
    expect(cutOff.map(label)).toEqual([]);
  });

  it("keeps its lamps' lights inside their shades", () => {
    for (const lamp of room.lamps) {
      const { min, max } = boundsOf(room.items.find((i) => i.instance === lamp.instance)!.patches);
      for (const axis of [0, 1, 2]) {
        expect(lamp.position[axis]).toBeGreaterThan(min[axis]! - 0.05);
        expect(lamp.position[axis]).toBeLessThan(max[axis]! + 0.05);
      }
    }
  });
});
