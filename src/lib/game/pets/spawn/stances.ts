/** The tests of a spawn search. Each stops before every query, so that the room can prepare for it. */
import { Vector3 } from "three";
import { clamp } from "../../../numbers.ts";
import {
  groundDistance,
  isWithinStep,
  type PetContactHeight,
  type PetPoint,
  PROBE_SPACING,
  petTurnDelta,
  pointAhead,
  TURN_PROBE_SPACING,
  yawToward,
} from "../ground/ground-step.ts";

export interface Stance {
  point: Vector3;
  yaw: number;
}

/** Yields each query before it makes it. */
export type StanceSteps<Result> = Generator<Stance, Result, void>;

export interface StanceSearch {
  readonly contact: (
    x: number,
    z: number,
    y: number,
    yaw: number,
    turn: boolean,
  ) => PetContactHeight;
  readonly size: number;
  /** With measured paws, the search looks for a stance from which the pet can turn and walk on. */
  readonly hasProfile: boolean;
  spawnChecks: number;
  /** The first stance that stands and steps, in case no connected one turns up. */
  weakSpawn: Stance | null;
  /** `spawnChecks` when that was found. */
  preferenceStart: number;
  spawnPreferred: boolean;
  /** The middle of the proposed points. */
  preferenceCenter: PetPoint | null;
}

const RING_RADII = [0.85, 1.25, 1.65, 2.05];
const RING_POSITIONS = 12;
const HEADINGS = 8;
const KEEP_AWAY = 0.65;
const CONNECTION_TURN = Math.PI / 6;
const CONNECTION_WALK = 0.3;

/** The height at which the pet stands at this point, if it does. Counts as one check. */
export function checkContact(
  search: StanceSearch,
  { x, y, z }: PetPoint,
  yaw: number,
  turn = false,
): number | null {
  search.spawnChecks += 1;
  const height = search.contact(x, z, y, yaw, turn);
  return isWithinStep(height, y) ? height : null;
}

function* probe(
  search: StanceSearch,
  at: PetPoint,
  yaw: number,
  turn = false,
): StanceSteps<number | null> {
  yield { point: new Vector3().copy(at), yaw };
  return checkContact(search, at, yaw, turn);
}

/** Where a straight walk ends, if the ground carries it. */
function* walk(
  search: StanceSearch,
  from: PetPoint,
  yaw: number,
  length: number,
): StanceSteps<PetPoint | null> {
  const steps = Math.ceil(length / PROBE_SPACING);
  let at = from;
  for (let step = 1; step <= steps; step += 1) {
    const next = { ...pointAhead(from, yaw, (length * step) / steps), y: at.y };
    const y = yield* probe(search, next, yaw);
    if (y === null) return null;
    at = { ...next, y };
  }
  return at;
}

function* turnsAndWalks(
  search: StanceSearch,
  at: PetPoint,
  yaw: number,
  turn: number,
): StanceSteps<boolean> {
  const steps = Math.ceil(Math.abs(turn) / TURN_PROBE_SPACING);
  for (let step = 1; step <= steps; step += 1) {
    if ((yield* probe(search, at, yaw + (turn * step) / steps, true)) === null) return false;
  }
  return (yield* walk(search, at, yaw + turn, CONNECTION_WALK)) !== null;
}

function headingsAt(
  { weakSpawn, preferenceCenter }: StanceSearch,
  at: PetPoint,
  angle: number,
): number[] {
  const headings = Array.from(
    { length: HEADINGS },
    (_, each) => angle + (each * 2 * Math.PI) / HEADINGS,
  );
  if (!weakSpawn || !preferenceCenter) return headings;
  const offCentre = (yaw: number) => Math.abs(petTurnDelta(yaw, yawToward(at, preferenceCenter)));
  return headings.sort((a, b) => offCentre(a) - offCentre(b));
}

export interface SpawnPlace {
  at: PetPoint;
  /** The first heading to try there. */
  angle: number;
}

export function ringsAround(centre: PetPoint): SpawnPlace[] {
  return RING_RADII.flatMap((radius) =>
    Array.from({ length: RING_POSITIONS }, (_, each) => {
      const angle = (each * 2 * Math.PI) / RING_POSITIONS;
      return { at: pointAhead(centre, angle, radius), angle };
    }),
  );
}

export const awayFrom = (anchor: PetPoint, places: SpawnPlace[]) =>
  places.filter(({ at }) => groundDistance(at, anchor) >= KEEP_AWAY);

/**
 * The first stance at these places that stands and can step forward. With measured paws it must
 * also be connected; if it isn't, the other places are left untried.
 */
export function* findSpawn(search: StanceSearch, places: SpawnPlace[]): StanceSteps<Stance | null> {
  const reach = clamp(0.42 * search.size, 0.3, 0.5);
  for (const { at, angle } of places) {
    for (const yaw of headingsAt(search, at, angle)) {
      const y = yield* probe(search, at, yaw);
      if (y === null) continue;
      const stance = { point: new Vector3(at.x, y, at.z), yaw };
      const end = yield* walk(search, stance.point, yaw, reach);
      if (!end) continue;
      if (!search.hasProfile) return stance;
      if (!search.weakSpawn) {
        search.weakSpawn = stance;
        search.preferenceStart = search.spawnChecks;
      }
      search.spawnPreferred =
        (yield* turnsAndWalks(search, end, yaw, CONNECTION_TURN)) ||
        (yield* turnsAndWalks(search, end, yaw, -CONNECTION_TURN));
      return search.spawnPreferred ? stance : null;
    }
  }
  return null;
}
