/** Where in a home a body of some width could stand and go, found by a flood over a plain grid. */
import { Vector3 } from "three";
import { type Area, isOver } from "../plan.ts";
import type { Solid } from "./solids.ts";

const CELL = 0.05;
/** Distances beyond this aren't told apart; metres. */
const FAR = 0.4;
/** What lies between these heights is in a body's way. Metres. */
const CROWN = 1.7;
/** Below it, what lies on the floor is stepped over; `step` is the highest one that anybody takes. */
export const NIMBLE = { ankle: 0.1, step: 0.21 };

export interface FreeFloor {
  /** How far the nearest thing is from a body that stands here; 0 beside the floor. */
  clearance(point: Vector3): number;
  /** The height of the floor, or nothing beside it. */
  height(point: Vector3): number | undefined;
  /** Standing points that a body of this radius reaches from a place near `from`. */
  reach(from: Vector3, radius: number): Vector3[];
  /** How many there are in the largest connected part of the floor. */
  largestPart(radius: number): number;
}

/** The part of a polygon on one side of a height. */
function clip(points: readonly Vector3[], y: number, side: 1 | -1): Vector3[] {
  return points.flatMap((from, at) => {
    const to = points[(at + 1) % points.length];
    const [a, b] = [side * (from.y - y), side * (to.y - y)];
    const crossing = a * b < 0 ? [from.clone().lerp(to, a / (a - b))] : [];
    return a >= 0 ? [from, ...crossing] : crossing;
  });
}

/** To the next place without floor, in cells around this one. */
function distanceToEdge(
  hasFloor: (column: number, row: number) => boolean,
  at: readonly [number, number],
) {
  const reach = Math.round(FAR / CELL);
  const offsets = Array.from({ length: 2 * reach + 1 }, (_, offset) => offset - reach);
  let nearest = FAR;
  for (const down of offsets) {
    for (const across of offsets) {
      const distance = CELL * Math.hypot(across, down);
      if (distance < nearest && !hasFloor(at[0] + across, at[1] + down)) nearest = distance;
    }
  }
  return nearest;
}

/** From a point to a convex polygon, both seen from above. */
function distanceTo(polygon: readonly Vector3[], x: number, z: number): number {
  let nearest = Infinity;
  let left = 0;
  let right = 0;
  polygon.forEach((from, at) => {
    const to = polygon[(at + 1) % polygon.length];
    const [dx, dz] = [to.x - from.x, to.z - from.z];
    const [px, pz] = [x - from.x, z - from.z];
    const along = Math.max(0, Math.min(1, (px * dx + pz * dz) / (dx * dx + dz * dz || 1)));
    nearest = Math.min(nearest, Math.hypot(px - along * dx, pz - along * dz));
    const turn = dx * pz - dz * px;
    if (turn > 1e-9) left += 1;
    if (turn < -1e-9) right += 1;
  });
  return left && right ? nearest : left + right >= 3 ? 0 : nearest;
}

export function findFreeFloor(
  areas: readonly Area[],
  solids: readonly Solid[],
  { ankle, step } = NIMBLE,
): FreeFloor {
  const [minX, minZ] = [areas.map(({ x }) => x[0]), areas.map(({ z }) => z[0])].map((all) =>
    Math.min(...all),
  );
  const [maxX, maxZ] = [areas.map(({ x }) => x[1]), areas.map(({ z }) => z[1])].map((all) =>
    Math.max(...all),
  );
  const columns = Math.ceil((maxX - minX) / CELL);
  const rows = Math.ceil((maxZ - minZ) / CELL);
  const spot = (cell: number) =>
    [
      minX + ((cell % columns) + 0.5) * CELL,
      minZ + (Math.floor(cell / columns) + 0.5) * CELL,
    ] as const;
  const levels = Array.from({ length: columns * rows }, (_, cell) => {
    const [x, z] = spot(cell);
    return areas.find((area) => isOver(area, x, z))?.y;
  });
  const hasFloor = (column: number, row: number) =>
    column >= 0 && column < columns && levels[row * columns + column] !== undefined;
  // Where there is no wall, nobody walks along the very edge.
  const clearances = levels.map((level, cell) =>
    level === undefined
      ? 0
      : distanceToEdge(hasFloor, [cell % columns, Math.floor(cell / columns)]),
  );
  const highest = Math.max(...areas.map(({ y }) => y)) + 0.01;

  function draw(points: readonly Vector3[], level: number): void {
    const inWay = clip(clip(points, level + ankle, 1), level + CROWN, -1);
    if (!inWay.length) return;
    const [xs, zs] = [inWay.map(({ x }) => x), inWay.map(({ z }) => z)];
    const first = (low: number, origin: number) =>
      Math.max(0, Math.floor((low - FAR - origin) / CELL));
    const lastColumn = Math.min(columns - 1, (Math.max(...xs) + FAR - minX) / CELL);
    const lastRow = Math.min(rows - 1, (Math.max(...zs) + FAR - minZ) / CELL);
    for (let row = first(Math.min(...zs), minZ); row <= lastRow; row += 1) {
      for (let column = first(Math.min(...xs), minX); column <= lastColumn; column += 1) {
        const cell = row * columns + column;
        if (levels[cell] !== level) continue;
        clearances[cell] = Math.min(clearances[cell], distanceTo(inWay, ...spot(cell)));
      }
    }
  }

  const heights = [...new Set(areas.map(({ y }) => y))];
  for (const { owner, triangles } of solids) {
    for (const { a, b, c } of triangles) {
      // The riser of a step is no wall.
      if (owner === "building" && Math.max(a.y, b.y, c.y) < highest) continue;
      for (const level of heights) draw([a, b, c], level);
    }
  }

  const cellAt = ({ x, z }: Vector3) => {
    const [column, row] = [Math.floor((x - minX) / CELL), Math.floor((z - minZ) / CELL)];
    const isOn = column >= 0 && row >= 0 && column < columns && row < rows;
    return isOn ? row * columns + column : -1;
  };

  /** All cells that a body of this radius reaches from one. */
  function flood(start: number, radius: number): Set<number> {
    const seen = new Set([start]);
    for (const cell of seen) {
      const column = cell % columns;
      const neighbours = [
        column > 0 ? cell - 1 : -1,
        column < columns - 1 ? cell + 1 : -1,
        cell - columns,
        cell + columns,
      ];
      for (const next of neighbours) {
        if (!(clearances[next] >= radius)) continue;
        if (Math.abs(levels[next]! - levels[cell]!) <= step) seen.add(next);
      }
    }
    return seen;
  }

  const freeCells = (radius: number) =>
    clearances.map((_, cell) => cell).filter((cell) => clearances[cell] >= radius);

  function reach(from: Vector3, radius: number): Vector3[] {
    const near = (cell: number) => {
      const [x, z] = spot(cell);
      return Math.hypot(x - from.x, z - from.z);
    };
    const [start] = freeCells(radius)
      .filter((cell) => near(cell) < 0.4)
      .sort((a, b) => near(a) - near(b));
    if (start === undefined) return [];
    return [...flood(start, radius)].map((cell) => {
      const [x, z] = spot(cell);
      return new Vector3(x, levels[cell], z);
    });
  }

  function largestPart(radius: number): number {
    const known = new Set<number>();
    let largest = 0;
    for (const cell of freeCells(radius)) {
      if (known.has(cell)) continue;
      const part = flood(cell, radius);
      for (const own of part) known.add(own);
      largest = Math.max(largest, part.size);
    }
    return largest;
  }

  return {
    clearance: (point) => clearances[cellAt(point)] ?? 0,
    height: (point) => levels[cellAt(point)],
    reach,
    largestPart,
  };
}
