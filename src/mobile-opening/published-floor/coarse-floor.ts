/** What the playable and the estimated floor have in common. */
import { type Box3, Vector3 } from "three";
import { type FloorGraph, MAX_STEP } from "../room-model/floor-graph-port.ts";
import type {
  FloorVerdict,
  MovementStep,
  MovementStepReceipt,
  StructuralCollision,
  WalkingRoom,
} from "../room-model/resident-room.ts";

export interface CoarseRoom extends WalkingRoom {
  graph: ReturnType<typeof createCoarseGraph>;
  structuralCollision: StructuralCollision;
  isCurrent(): boolean;
  inspectFloor(point: Vector3): FloorVerdict;
  admitMovementStep(step: MovementStep): MovementStepReceipt;
}

export const OWNER_OR_POSITION_UNAVAILABLE = "tolvane-owner-or-position-unavailable";

const SCAN_STEP = 0.22;

/** The first standing point of a fine grid over the whole room. */
export function scanForFloor(collision: StructuralCollision, { min, max }: Box3, floorY: number) {
  for (let x = min.x + SCAN_STEP / 2; x < max.x; x += SCAN_STEP) {
    for (let z = min.z + SCAN_STEP / 2; z < max.z; z += SCAN_STEP) {
      const point = collision.destination(new Vector3(x, floorY, z));
      if (point) return point;
    }
  }
  return null;
}

/** `points` are places to stroll to, the home first; routes don't use them. */
export function createCoarseGraph(
  { destination, route }: StructuralCollision,
  points: readonly Vector3[],
  policy: string,
  { isCurrent, check }: { isCurrent(): boolean; check(): void },
) {
  return {
    nodes: points.map((point) => ({ point, links: [] })),
    route,
    destination,
    async prepareDestination(point, { signal } = {}) {
      signal?.throwIfAborted();
      check();
      return destination(point);
    },
    nearest(near) {
      const point = destination(near);
      return point && { point };
    },
    canRoute: (from, to) => route(from, to) !== null,
    maxStep: MAX_STEP,
    policy,
    isCurrent,
  } satisfies FloorGraph;
}

export const onlySupported = (inspect: CoarseRoom["inspectFloor"]) => (point: Vector3) => {
  const verdict = inspect(point);
  return verdict.status === "supported" ? verdict : null;
};
