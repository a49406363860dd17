/** The floor plans of odd homes: where one can stand, and how high. */
import { between, pick, type Random } from "../../../../../sample-world/random.ts";

/** A level part of a home's floor; metres. */
export interface Area {
  x: readonly [from: number, to: number];
  z: readonly [from: number, to: number];
  y: number;
  /** A gap in a wall rather than a part of a room. */
  isDoorway?: true;
}

export interface Plan {
  shape: string;
  areas: readonly Area[];
  /** How thick its walls are. */
  wall: number;
}

export const sizeOf = ({ x, z }: Pick<Area, "x" | "z">) => [x[1] - x[0], z[1] - z[0]] as const;

export const isOver = (area: Pick<Area, "x" | "z">, x: number, z: number, margin = 0) =>
  x >= area.x[0] + margin &&
  x <= area.x[1] - margin &&
  z >= area.z[0] + margin &&
  z <= area.z[1] - margin;

/** The height of the floor, or nothing beside it. */
export const floorAt = (areas: readonly Area[], x: number, z: number): number | undefined =>
  areas.find((area) => isOver(area, x, z, -1e-6))?.y;

const area = (x: Area["x"], z: Area["z"], y = 0): Area => ({ x, z, y });

type Shape = Omit<Plan, "wall">;

const room = (random: Random): Shape => ({
  shape: "one room",
  areas: [area([0, between(random, 3.2, 5.5)], [0, between(random, 3, 5)])],
});

const hall = (): Shape => ({ shape: "8 × 8 m", areas: [area([0, 8], [0, 8])] });

function corner(random: Random): Shape {
  const [width, depth] = [between(random, 3.2, 4.5), between(random, 3.6, 5)];
  const arm = area(
    [width, width + between(random, 2, 3.2)],
    [0, between(random, 1.6, depth - 1)],
    stepOf(random),
  );
  return { shape: "L-shape", areas: [area([0, width], [0, depth]), arm] };
}

function corridor(random: Random): Shape {
  const [width, depth] = [between(random, 3.2, 4.5), between(random, 3, 4.5)];
  const start = between(random, 0, depth - 1.4);
  const passage = area(
    [width, width + between(random, 2.5, 5)],
    [start, start + between(random, 0.95, 1.4)],
  );
  return { shape: "corridor", areas: [area([0, width], [0, depth]), passage] };
}

function twoRooms(random: Random, wall: number): Shape {
  const [width, depth] = [between(random, 3.2, 4.5), between(random, 3, 4.5)];
  const side = between(random, 0.15, depth - 1.15);
  const door: Area = {
    ...area([width, width + wall], [side, side + between(random, 0.8, 0.95)]),
    isDoorway: true,
  };
  const second = area(
    [width + wall, width + wall + between(random, 2.2, 4)],
    [0, depth],
    stepOf(random),
  );
  return { shape: "two rooms and a door", areas: [area([0, width], [0, depth]), door, second] };
}

/** Of every other home's second part: a bathroom, a kitchen or a balcony. */
const stepOf = (random: Random) =>
  random() < 0.5 ? 0 : pick(random, [-1, 1]) * between(random, 0.07, 0.2);

const PLANS = [room, room, hall, corner, corner, corridor, twoRooms, twoRooms, twoRooms];

export function drawPlan(random: Random): Plan {
  const wall = between(random, 0.08, 0.3);
  return { ...pick(random, PLANS)(random, wall), wall };
}
