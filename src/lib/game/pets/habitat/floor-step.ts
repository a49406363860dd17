/**
 * Crossing a step between two floors of the building: the front paws stand on one and the hind paws on
 * the other, so the body tilts, and rises little by little as the short probes of a route ask of it.
 */
import { HIGHEST_STEP, type PetPoint } from "../ground/ground-step.ts";
import { allowedHit, type Body, type Ground } from "./ground.ts";
import { type PetSurfaceHit, SUPPORT_NORMAL_Y } from "./pet-geometry.ts";

/** Where both floors of a step are found, wherever a pet is on it. */
export const STEP_REACH = { above: HIGHEST_STEP + 0.06, below: HIGHEST_STEP + 0.06 };
const SAME_FLOOR = 0.03;
/** So little lies within reach of a standing pet's paws. */
const UNEVENNESS = 0.02;
/** A skirting or a low wall is no floor: that goes on for so far, to three sides at least; metres. */
const BREADTH = 0.2;
/** From a pet's middle to its front and hind paws, and to the farthest ground that it needs; for size 1. */
const PAWS = 0.25;
const SOLES = 0.4;
/** Metres before a step at which a paw has its full height, and that it rises for each metre till then. */
const LEAD = 0.07;
const CLIMB = 2;
const CLIMB_PROBES = Array.from({ length: 17 }, (_, at) => (at - 8) * 0.026);

/** Metres. The floors are looked up once for each small part of the room, and some way around it. */
const CELL = { width: 0.25, height: 0.1 };
const CELLS_PER_AXIS = 2 ** 12;
const AROUND = [0, 0.35, 0.7].flatMap((radius) =>
  Array.from({ length: radius ? 8 : 1 }, (_, eighth) => {
    const way = (eighth * Math.PI) / 4;
    return [radius * Math.sin(way), radius * Math.cos(way)];
  }),
);
const SIDES = [
  [BREADTH, 0],
  [-BREADTH, 0],
  [0, BREADTH],
  [0, -BREADTH],
];

export interface StepStance {
  y: number;
  /** Metres by which the body rises for each metre forward. */
  slope: number;
}

const isSame = (hit: PetSurfaceHit | undefined, floor: number) =>
  hit !== undefined && Math.abs(hit.y - floor) < SAME_FLOOR;

/** The building's own surface, a step away at most. */
function surfaceAt(ground: Ground, { x, y, z }: PetPoint): PetSurfaceHit | undefined {
  const hit = ground.steps.near(y)(x, z, SUPPORT_NORMAL_Y);
  return hit && allowedHit(ground, hit) ? hit : undefined;
}

function findFloors(ground: Ground, { x, y, z }: PetPoint): number[] {
  const floors: number[] = [];
  for (const [dx, dz] of AROUND) {
    const spot = { x: x + dx, y, z: z + dz };
    const found = surfaceAt(ground, spot);
    if (!found || floors.some((floor) => isSame(found, floor))) continue;
    const sides = SIDES.filter(([aside, along]) =>
      isSame(surfaceAt(ground, { x: spot.x + aside, y, z: spot.z + along }), found.y),
    );
    if (sides.length >= 3) floors.push(found.y);
  }
  return floors;
}

/** Answers the heights of the floors around a pet; nearly everywhere there is one. */
export function createFloorMap() {
  const known = new Map<number, number[]>();
  let revision = -1;
  return (ground: Ground, { x, y, z }: PetPoint): readonly number[] => {
    if (revision !== ground.geometry.getRevision()) known.clear();
    revision = ground.geometry.getRevision();
    const [column, row] = [Math.round(x / CELL.width), Math.round(z / CELL.width)];
    const storey = Math.round(y / CELL.height);
    const key = (storey * CELLS_PER_AXIS + column) * CELLS_PER_AXIS + row;
    let floors = known.get(key);
    if (!floors) {
      const middle = { x: column * CELL.width, y: storey * CELL.height, z: row * CELL.width };
      floors = findFloors(ground, middle);
      known.set(key, floors);
    }
    return floors;
  };
}

/** Null where no step lies under the body, and it has come down from the last. */
export function stanceAcrossStep(ground: Ground, { point, yaw, size }: Body): StepStance | null {
  const floors = ground.floorsAround(ground, point);
  if (floors.length < 2) return null;
  const [sin, cos] = [Math.sin(yaw), Math.cos(yaw)];

  function floorAhead(metres: number): number | undefined {
    const { x, y, z } = point;
    const found = surfaceAt(ground, { x: x + metres * sin, y, z: z + metres * cos });
    return floors.some((floor) => isSame(found, floor)) ? found?.y : undefined;
  }

  /** A paw is lifted before it gets to the step, and set down behind it. */
  function pawHeight(ahead: number): number {
    const heights = CLIMB_PROBES.map((way) => {
      const floor = floorAhead(ahead + way) ?? -Infinity;
      return floor - CLIMB * Math.max(0, Math.abs(way) - LEAD);
    });
    return Math.max(...heights);
  }

  const ends = [-SOLES, -PAWS, PAWS, SOLES].map((ahead) => floorAhead(ahead * size) ?? Number.NaN);
  const reach = PAWS * size;
  const [front, hind] = [pawHeight(reach), pawHeight(-reach)];
  const isLevel = [...ends, hind, point.y].every((y) => Math.abs(y - front) < UNEVENNESS);
  const isStep = Math.max(...ends) - Math.min(...ends) <= HIGHEST_STEP + 1e-3;
  if (isLevel || !isStep) return null;
  return { y: (front + hind) / 2, slope: (front - hind) / (2 * reach) };
}
