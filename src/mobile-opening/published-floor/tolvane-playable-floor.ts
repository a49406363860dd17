import { Box3, type Mesh, type Object3D, Vector3 } from "three";
import { abortError } from "../../lib/abort.ts";
import { includesBed } from "../body/furniture-categories.ts";
import {
  findArchitectureFloor,
  finish,
  isOverPlan,
  type Plan,
} from "../geometry/presence-geometry-runtime.ts";
import { isFinitePoint, MAX_DROP, STANDING_LIFT } from "../room-model/floor-graph-port.ts";
import { createFloorFootstepResolver } from "../room-model/footstep-surfaces.ts";
import {
  type FloorVerdict,
  type MovementStep,
  type MovementStepReceipt,
  type ResidentRoom,
  type RoomSemantics,
  type StructuralCollision,
  withoutAnchors,
} from "../room-model/resident-room.ts";
import {
  geometryRootOf,
  type RoomBuildOptions,
  type RoomContext,
} from "../room-model/room-context.ts";
import { collectFurniture } from "../room-model/room-furniture.ts";
import { FLOOR_TOLERANCE } from "./coarse/floor-levels.ts";
import {
  type CoarseRoom,
  createCoarseGraph,
  OWNER_OR_POSITION_UNAVAILABLE,
  onlySupported,
  scanForFloor,
} from "./coarse-floor.ts";
import { coarseNavigationSteps, loadedArchitecture } from "./tolvane-coarse-navigation.ts";
import { type FloorProjection, floorProjectionSteps } from "./tolvane-floor-projection.ts";

export const PLAYABLE_FLOOR_POLICY = "tolvane-playable-floor/20261029";
export const FLOOR_UNAVAILABLE = "tolvane-floor-unavailable";

export interface PlayableRoomOptions
  extends Pick<RoomBuildOptions, "signal" | "current" | "getCharacter"> {
  semantics?: RoomSemantics;
  /** The hydrated sidecar room, whose furniture and anchors are taken over. */
  previous?: ResidentRoom | null;
  /** The first candidate for the home, and no more. */
  spawn?: Vector3 | null;
  structuralGeometry?: object | null;
}

interface Floor extends FloorProjection {
  architecture: readonly Mesh[];
  floorY: number;
  bounds: Plan;
  isCurrent(): boolean;
}

const GRID = 8;
const MAX_SCORED = 9;
const MAX_SIDECAR_NODES = 32;
const OPENNESS_PROBES = [0.3, 0.6, 0.9];
/** How far from the floor a step towards furniture keeps its own height; metres. */
const FURNITURE_STEP_RANGE = 0.3;

function* measureFloor(root: Object3D, isCurrent: () => boolean): Generator<void, Floor> {
  root.updateWorldMatrix(true, true);
  const architecture = loadedArchitecture(root);
  if (!architecture.length) throw new Error(FLOOR_UNAVAILABLE);
  yield;
  const { y: floorY, home } = findArchitectureFloor(root, architecture);
  yield;
  if (!Number.isFinite(floorY)) throw new Error(FLOOR_UNAVAILABLE);
  const building = architecture.reduce((box, mesh) => box.expandByObject(mesh), new Box3());
  const bounds = home.intersect(building);
  const projection = yield* floorProjectionSteps(architecture, bounds, floorY, isCurrent);
  return { architecture, floorY, bounds, isCurrent, ...projection };
}

function* standingPlaces(
  { destination }: StructuralCollision,
  { bounds, floorY }: Floor,
  { spawn, previous }: PlayableRoomOptions,
): Generator<void, Vector3[]> {
  const size = bounds.getSize(new Vector3());
  const cells = Array.from({ length: GRID * GRID }, (_, cell) => {
    const x = bounds.min.x + ((Math.floor(cell / GRID) + 0.5) * size.x) / GRID;
    const z = bounds.min.z + (((cell % GRID) + 0.5) * size.z) / GRID;
    return new Vector3(x, floorY, z);
  });
  const known = previous?.graph?.nodes.slice(0, MAX_SIDECAR_NODES).map(({ point }) => point) ?? [];
  const places: Vector3[] = [];
  for (const near of [spawn, previous?.home, bounds.getCenter(new Vector3()), ...known, ...cells]) {
    const point = destination(near);
    if (point) places.push(point);
    yield;
  }
  return places;
}

/** How far one can go from a point in eight directions; 14.4 in the open. */
function openness({ destination }: StructuralCollision, point: Vector3): number {
  let score = 0;
  for (let eighth = 0; eighth < 8; eighth += 1) {
    const angle = (eighth * Math.PI) / 4;
    const direction = new Vector3(Math.cos(angle), 0, Math.sin(angle));
    for (const distance of OPENNESS_PROBES) {
      if (!destination(point.clone().addScaledVector(direction, distance))) break;
      score += distance;
    }
  }
  return score;
}

function* mostOpen(collision: StructuralCollision, candidates: readonly Vector3[]) {
  const every = Math.max(1, Math.floor(candidates.length / 8));
  let best: { point: Vector3; score: number } | undefined;
  for (const point of candidates.filter((_, at) => at % every === 0).slice(0, MAX_SCORED)) {
    const score = openness(collision, point);
    if (!best || score > best.score + 0.000001) best = { point, score };
    yield;
  }
  return best?.point;
}

function floorInspection(collision: StructuralCollision, floor: Floor) {
  const { bounds, floorY, project, isCurrent } = floor;
  const evidence = PLAYABLE_FLOOR_POLICY;

  function inspectFloor(near: Vector3): FloorVerdict {
    const point = collision.destination(near);
    if (!point) {
      const reason = isCurrent() ? FLOOR_UNAVAILABLE : "tolvane-owner-unavailable";
      return { status: "unsupported", reason, evidence };
    }
    const y = point.y - STANDING_LIFT;
    return { status: "supported", point, y, supportY: y, evidence };
  }

  /** Down a step the body sinks in several pieces. */
  function stepOnto(from: Vector3, to: Vector3): Vector3 | null {
    const floor = project(to);
    return floor && new Vector3(to.x, Math.max(floor.y, from.y - MAX_DROP), to.z);
  }

  function admitMovementStep({ from, to, request }: MovementStep): MovementStepReceipt {
    if (!isFinitePoint(from) || !isFinitePoint(to) || !isCurrent()) {
      return { status: "blocked", reason: OWNER_OR_POSITION_UNAVAILABLE };
    }
    // A straight line between two floors runs through the step, so there all keep to the floor.
    const keepsHeight =
      !collision.steppedFloor &&
      request?.anchor?.approach &&
      isOverPlan(bounds, to) &&
      Math.abs(to.y - floorY) <= FURNITURE_STEP_RANGE;
    const position = collision.bodySegment(from, to) && (keepsHeight ? to : stepOnto(from, to));
    if (!position) return { status: "blocked", reason: FLOOR_UNAVAILABLE };
    return { status: "supported", position, evidence };
  }

  return { inspectFloor, qualifyNavigationPoint: onlySupported(inspectFloor), admitMovementStep };
}

/**
 * Lays a coarse walking floor over a room that is shown, in short steps. Throws when the room has none,
 * or another owner.
 */
export function* playableRoomSteps(
  context: RoomContext,
  options: PlayableRoomOptions = {},
): Generator<void, CoarseRoom> {
  const { signal, current = () => true, semantics = [], previous, structuralGeometry } = options;
  const root = geometryRootOf(context);
  const isCurrent = () =>
    !signal?.aborted && current() === true && geometryRootOf(context) === root;
  const check = () => {
    if (!isCurrent()) throw abortError("Tolvane room owner changed");
  };
  check();
  if (!root) throw new Error(FLOOR_UNAVAILABLE);
  const floor = yield* measureFloor(root, isCurrent);
  const furniture = previous?.furniture ?? collectFurniture(root, semantics, context);
  yield;
  const collision = yield* coarseNavigationSteps({
    ...floor,
    furniture,
    characterHeight: options.getCharacter?.()?.height,
    structuralGeometry,
  });
  const candidates = yield* standingPlaces(collision, floor, options);
  // One strolls to a bathroom or a balcony a step away, but lives on the room's own floor.
  const homes = candidates.filter(({ y }) => Math.abs(y - floor.floorY) <= FLOOR_TOLERANCE);
  const home =
    (yield* mostOpen(collision, homes)) ?? scanForFloor(collision, floor.bounds, floor.floorY);
  if (!home) throw new Error(FLOOR_UNAVAILABLE);
  const places = [home, ...candidates.filter((point) => !point.equals(home))];
  return {
    ...(previous ?? withoutAnchors()),
    legacy: true,
    grounded: false,
    movementPolicy: "walk",
    geometryRoot: root,
    isCurrent,
    graph: createCoarseGraph(collision, places, PLAYABLE_FLOOR_POLICY, { isCurrent, check }),
    floorY: floor.floorY,
    home: home.clone(),
    structuralCollision: collision,
    ...floorInspection(collision, floor),
    semantics,
    furniture,
    hasBed: includesBed(furniture),
    footstepSurfaceAt: createFloorFootstepResolver(floor.architecture, furniture),
    diagnostics: {
      ...previous?.diagnostics,
      fullGraphBuilds: 0,
      localConnectorExpanded: 0,
      movementPolicy: PLAYABLE_FLOOR_POLICY,
      structuralCollision: collision.diagnostics,
      floorProjection: floor.diagnostics,
    },
  };
}

/** The same at once. */
export const createTolvanePlayableRoom = (...given: Parameters<typeof playableRoomSteps>) =>
  finish(playableRoomSteps(...given));
