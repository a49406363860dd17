import { Box3, Vector3 } from "three";
import { clamp } from "../../../lib/numbers.ts";
import { STANDING_LIFT } from "../../room-model/floor-graph-port.ts";
import { type Faces, trianglesOf } from "./band-triangles.ts";
import type { ObstacleMap, Spot } from "./obstacle-map.ts";

/** How far above or below a floor's height a face still belongs to it; metres. */
export const FLOOR_TOLERANCE = 0.08;
/** Over less nobody lifts a foot; metres. */
const LOWEST_STEP = 0.03;
/** Skirtings, ledges and plinths are no floor, however flat; metres. */
const NARROWEST_FLOOR = 0.4;
const MESH = NARROWEST_FLOOR / 3;
const SAME_FLOOR = 0.04;

/** The floors of a room whose parts lie a step apart. */
export interface FloorLevels {
  /** The room's own floor comes first. */
  heights: readonly number[];
  /** For each cell of the plan, which of them lies there. */
  under: Uint8Array;
}

type LineVisit = (first: number, stride: number, length: number) => void;

function visitRowsAndColumns({ columns, rows }: ObstacleMap, visit: LineVisit): void {
  for (let row = 0; row < rows; row += 1) visit(row * columns, 1, columns);
  for (let column = 0; column < columns; column += 1) visit(column, columns, rows);
}

/** The highest face in each cell; minus infinity where there is none. */
function* drawHeights(map: ObstacleMap, faces: Faces): Generator<void, Float32Array> {
  const heights = new Float32Array(map.columns * map.rows).fill(-Infinity);
  const normal = new Vector3();
  for (const face of trianglesOf(faces)) {
    const { a, b, c } = face;
    const [lowest, highest] = [Math.min(a.y, b.y, c.y), Math.max(a.y, b.y, c.y)];
    face.getNormal(normal);
    const [alongX, alongZ] = [-normal.x / normal.y, -normal.z / normal.y];
    map.visitCells(face, (row, first, last) => {
      const { x, z } = map.centreOf(first, row);
      let y = a.y + (x - a.x) * alongX + (z - a.z) * alongZ;
      const end = row * map.columns + last;
      for (let cell = end - last + first; cell <= end; cell += 1, y += alongX * map.cell) {
        heights[cell] = Math.max(heights[cell], clamp(y, lowest, highest));
      }
    });
    yield;
  }
  return heights;
}

/** The front of a step may fall into the next cell: that one belongs to the upper floor too. */
function spreadUpperFloors(map: ObstacleMap, heights: Float32Array): void {
  visitRowsAndColumns(map, (first, stride, length) => {
    let before = heights[first];
    for (let at = first, end = first + (length - 1) * stride; at < end; at += stride) {
      const here = heights[at];
      heights[at] = Math.max(before, here, heights[at + stride]);
      before = here;
    }
  });
}

function dropNarrowFloors(map: ObstacleMap, heights: Float32Array, floorY: number): void {
  const fewest = NARROWEST_FLOOR / map.cell;
  visitRowsAndColumns(map, (first, stride, length) => {
    let start = first;
    const end = first + length * stride;
    for (let at = first; at <= end; at += stride) {
      if (at < end && isApart(heights[at], floorY)) continue;
      if (at - start < fewest * stride) {
        for (let cell = start; cell < at; cell += stride) heights[cell] = -Infinity;
      }
      start = at + stride;
    }
  });
}

const isApart = (y: number, floorY: number) => y > -Infinity && Math.abs(y - floorY) > LOWEST_STEP;

/**
 * Whether somebody could stand apart from the room's own floor: four neighbours of a net lie there. It
 * spares most rooms the drawing of all floors.
 */
function* mayLieApart(
  faces: Faces,
  floorY: number,
  standingAt: (spot: Spot) => { y: number } | null,
): Generator<void, boolean> {
  const net = new Map<string, boolean>();
  const box = new Box3();
  const look = (i: number, j: number) => {
    const knot = `${i} ${j}`;
    let isThere = net.get(knot);
    if (isThere === undefined) {
      const y = standingAt({ x: i * MESH, z: j * MESH })?.y ?? -Infinity;
      isThere = isApart(y - STANDING_LIFT, floorY);
      net.set(knot, isThere);
    }
    return isThere;
  };
  for (const { a, b, c } of trianglesOf(faces)) {
    if (![a, b, c].some(({ y }) => isApart(y, floorY))) continue;
    const { min, max } = box.setFromPoints([a, b, c]);
    for (let i = Math.ceil(min.x / MESH); i * MESH <= max.x; i += 1) {
      yield;
      for (let j = Math.ceil(min.z / MESH); j * MESH <= max.z; j += 1) {
        if (look(i, j) && look(i - 1, j) && look(i, j - 1) && look(i - 1, j - 1)) return true;
      }
    }
  }
  return false;
}

/** Most rooms have one. It is found in short steps. */
export function* findFloorLevels(
  map: ObstacleMap,
  faces: Faces,
  floorY: number,
  standingAt: (spot: Spot) => { y: number } | null,
): Generator<void, FloorLevels> {
  const heights = [floorY];
  const under = new Uint8Array(map.columns * map.rows);
  if (!(yield* mayLieApart(faces, floorY, standingAt))) return { heights, under };
  const found = yield* drawHeights(map, faces);
  spreadUpperFloors(map, found);
  yield;
  dropNarrowFloors(map, found, floorY);
  yield;
  for (const [cell, y] of found.entries()) {
    if (!isApart(y, floorY)) continue;
    const known = heights.findIndex((height, at) => at > 0 && Math.abs(height - y) <= SAME_FLOOR);
    under[cell] = known > 0 ? known : heights.push(y) - 1;
  }
  return { heights, under };
}
