/*
 * Makes up a walkable room when its floor could not be measured: one flat height stands in for the
 * whole plan. The height comes from planned standing places, a spawn point or the loaded meshes,
 * in that order, and `project` puts every point it accepts on that level. Collision built around
 * this projection then yields a home, the graph and the floor verdicts, so they all share one
 * `floorY`. Results are marked as estimated or degraded, and the source of the guess travels along
 * in the diagnostics.
 */
import { type Box3, type Object3D, Vector3 } from "three";
import { includesBed } from "../body/furniture-categories.ts";
import { findArchitectureFloor, isOverPlan } from "../geometry/presence-geometry-runtime.ts";
import { roomMeshes } from "../geometry/room-meshes.ts";
import { isFinitePoint, STANDING_LIFT } from "../room-model/floor-graph-port.ts";
import { createFloorFootstepResolver } from "../room-model/footstep-surfaces.ts";
import {
  type FloorVerdict,
  type FurnitureItem,
  type MovementStep,
  type MovementStepReceipt,
  type RoomSemantics,
  type StructuralCollision,
  withoutAnchors,
} from "../room-model/resident-room.ts";
import {
  type CoarseRoom,
  createCoarseGraph,
  OWNER_OR_POSITION_UNAVAILABLE,
  onlySupported,
  scanForFloor,
} from "./coarse-floor.ts";
import { createTolvaneCoarseNavigation, loadedArchitecture } from "./tolvane-coarse-navigation.ts";

const POLICY = "tolvane-runtime-estimated-floor";

export interface FloorEvidence {
  root: Object3D;
  bounds: Box3;
  semantics: RoomSemantics;
  furniture: FurnitureItem[];
  /** Where the room's action plan lets somebody stand before its furniture. */
  planned: readonly { floorY: number; approach?: readonly number[] | null }[];
  /**
   * Its y lies STANDING_LIFT above the floor, not on it.
   */
  spawn?: Vector3 | null;
  characterHeight?: number;
  /** Why no floor could be measured. */
  reason: string;
}

/** The level on which most things stand, whatever it is marked as; else the lowest point. */
function likelyLevel({ root, bounds }: FloorEvidence): number {
  try {
    return findArchitectureFloor(root, roomMeshes(root)).y;
  } catch {
    // `bounds` must not be empty here: the min.y of an empty Box3 is Infinity.
    return bounds.min.y;
  }
}

/**
 * Only the first planned entry sets the height; the others still offer their approaches to
 * `findHome`. Taking STANDING_LIFT off a spawn undoes what `project` adds, so a spawn at y 1.3 is
 * projected to 1.3 again.
 */
function estimateHeight(evidence: FloorEvidence) {
  const { planned, spawn } = evidence;
  if (planned.length) return { floorY: planned[0].floorY, source: "offline-action-endpoint" };
  if (isFinitePoint(spawn)) return { floorY: spawn.y - STANDING_LIFT, source: "retained-stance" };
  return { floorY: likelyLevel(evidence), source: "loaded-room-bounds" };
}

function findHome(collision: StructuralCollision, evidence: FloorEvidence, floorY: number) {
  const { spawn, planned, bounds } = evidence;
  const approaches = planned.map(({ approach }) => approach && new Vector3().fromArray(approach));
  // The order is the preference, but `map` tries all candidates before `find` picks one.
  // `destination` is handed over bare, so it must work without `this` and bear a null or undefined
  // spawn or approach.
  const home = [spawn, ...approaches, bounds.getCenter(new Vector3())]
    .map(collision.destination)
    .find(Boolean);
  return home ?? scanForFloor(collision, bounds, floorY);
}

function floorInspection(collision: StructuralCollision, floorY: number) {
  function inspectFloor(near: Vector3): FloorVerdict {
    const point = collision.destination(near);
    if (!point) {
      return { status: "unsupported", reason: OWNER_OR_POSITION_UNAVAILABLE, evidence: POLICY };
    }
    // These flags also reach each admitted step, which spreads the verdict.
    const degraded = { estimated: true, resourceDegraded: true, overlapAllowed: true };
    return {
      status: "supported",
      point,
      y: floorY,
      supportY: floorY,
      evidence: POLICY,
      ...degraded,
    };
  }
  const qualifyNavigationPoint = onlySupported(inspectFloor);

  function admitMovementStep({ from, to }: MovementStep): MovementStepReceipt {
    // The path is tested before its end, so a blocked segment never asks for a verdict on `to`.
    const verdict = collision.bodySegment(from, to) && qualifyNavigationPoint(to);
    if (!verdict) return { status: "blocked", reason: OWNER_OR_POSITION_UNAVAILABLE };
    return { ...verdict, position: verdict.point?.clone() };
  }

  return { inspectFloor, qualifyNavigationPoint, admitMovementStep };
}

/** A flat floor at a guessed height, for a room whose own can't be measured; null if nobody fits. */
export function createEstimatedRoom(
  evidence: FloorEvidence,
  owner: { isCurrent(): boolean; check(): void },
): CoarseRoom | null {
  const { root, bounds, semantics, furniture, characterHeight, reason } = evidence;
  const { isCurrent } = owner;
  const { floorY, source } = estimateHeight(evidence);
  // The point's own height is dropped: with floorY 0.2, (1, 0.9, 2) becomes (1, 0.2 +
  // STANDING_LIFT, 2). Once the owner is no longer current, every point gives null.
  const project = (point: Vector3) =>
    isFinitePoint(point) && isOverPlan(bounds, point) && isCurrent()
      ? new Vector3(point.x, floorY + STANDING_LIFT, point.z)
      : null;
  // Parents and children are both updated before the meshes are collected, since world-space tests
  // read `matrixWorld` as it stands.
  root.updateWorldMatrix(true, true);
  const architecture = loadedArchitecture(root);
  const floor = { architecture, furniture, bounds, floorY, project, isCurrent, characterHeight };
  const collision = createTolvaneCoarseNavigation(floor);
  const home = findHome(collision, evidence, floorY);
  if (!home) return null;
  // The graph gets the found vector and the room a clone, so moving `home` leaves the graph's
  // start alone.
  return {
    legacy: true,
    grounded: false,
    movementPolicy: "walk",
    geometryRoot: root,
    isCurrent,
    graph: createCoarseGraph(collision, [home], POLICY, owner),
    floorY,
    home: home.clone(),
    semantics,
    furniture,
    structuralCollision: collision,
    ...floorInspection(collision, floorY),
    ...withoutAnchors(),
    hasBed: includesBed(furniture),
    footstepSurfaceAt: createFloorFootstepResolver(architecture, furniture),
    navigationArtifact: {
      status: "ready",
      source: "runtime-estimated-floor",
      sidecarStatus: "fallback",
      sidecarReason: reason,
      spawnSource: source,
      resourceDegraded: true,
      fullGraphBuilds: 0,
    },
    diagnostics: {
      fullGraphBuilds: 0,
      localConnectorExpanded: 0,
      movementPolicy: POLICY,
      resourceDegraded: true,
      floorSource: source,
    },
  };
}
