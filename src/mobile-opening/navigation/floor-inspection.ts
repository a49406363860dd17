/** Whether a root may be at a point of a room whose graph was published. */
import type { Vector3 } from "three";
import type { SurfaceSupport } from "../geometry/presence-geometry-runtime.ts";
import { isFinitePoint } from "../room-model/floor-graph-port.ts";
import type { FloorInspection, RefusedFloor, RoomWalker } from "../room-model/resident-room.ts";
import {
  inspectLegacyNavigationFloor,
  type LegacyFloorVerdict,
  ROOT_QUERY,
  ROUTE_QUERY,
} from "./graph/legacy-navigation-support.ts";
import {
  LIVE_BODY_QUERY,
  type PublishedFloorGraph,
  type RouteWaypointReceipt,
} from "./legacy-navigation-graph.ts";
import {
  actorProfileCheck,
  movementBatch,
  type Occupancy,
  type Prospective,
} from "./movement-checks.ts";

/**
 * What a published room offers for its floor checks: the graph with its stored proofs, the
 * surfaces to measure where no proof exists, and the occupants, which are asked about anew. The
 * diagnostics count only receipts that led to a supported verdict.
 */
export interface PublishedFloor {
  graph: PublishedFloorGraph;
  support: SurfaceSupport;
  occupancy: Occupancy;
  diagnostics: { reusedWaypointProofs: number; reusedLiveWaypointReceipts: number };
  isCurrent(): boolean;
  isUnchanged(): boolean;
  /**
   * An empty result means that the token no longer admits this character; refuseActor then blocks
   * the point.
   */
  inspectAdmission(token: object, character: RoomWalker): Prospective;
}

const ENDPOINT_PROOF = "legacy-published-endpoint-proof";

/**
 * The question was answered, and the answer is no. `unsupported` is for questions that can't be
 * answered, as when the room has changed.
 */
const blocked = (reason: string, evidence: string): RefusedFloor => ({
  status: "blocked",
  reason,
  evidence,
});

const unsupported = (reason: string): RefusedFloor => ({
  status: "unsupported",
  reason,
  evidence: ROOT_QUERY,
});

/** Why the question can't be asked at all. */
export function refuseQuestion(isCurrent: boolean, point: Vector3): RefusedFloor | undefined {
  // The owner is checked first, so a room that is no longer current is reported even when the
  // point is invalid too.
  if (!isCurrent) return unsupported("legacy-room-owner-changed");
  return isFinitePoint(point) ? undefined : unsupported("legacy-floor-point-invalid");
}

/**
 * The receipt already proves floor and body for this waypoint, so nothing is measured again.
 * Occupants may have moved since, so they alone are checked now.
 */
function inspectReceipt(
  { occupancy, diagnostics }: PublishedFloor,
  { point, supportY, bodyProofSource }: RouteWaypointReceipt,
  character?: RoomWalker,
): LegacyFloorVerdict {
  const isLive = bodyProofSource === LIVE_BODY_QUERY;
  const evidence = isLive ? "legacy-owned-live-body-query" : "legacy-published-edge-proof";
  const reason = movementBatch(occupancy, character)(point);
  if (reason) return blocked(reason, evidence);
  diagnostics[isLive ? "reusedLiveWaypointReceipts" : "reusedWaypointProofs"] += 1;
  return { status: "supported", y: supportY, bodyClear: true, evidence };
}

/** Only a command's target is judged by the heading that the actor will have; a waypoint never. */
function refuseActor(floor: PublishedFloor, point: Vector3, question: FloorInspection) {
  const { character, role = "standing", traversalAdmission, checkOccupants } = question;
  if (!character) return undefined;
  // An admission counts only for standing. Given with a waypoint it is ignored, and the actor is
  // judged as it is now.
  const token = role === "standing" ? traversalAdmission : null;
  const prospective = token && floor.inspectAdmission(token, character);
  const mismatch =
    token && !prospective
      ? "legacy-artifact-exit-admission-expired"
      : actorProfileCheck(character, prospective);
  if (mismatch) return blocked(mismatch, "legacy-published-actor-profile");
  // Occupants are checked here only for a standing point, and only with an admission or on
  // request. Waypoints get that check in inspectWaypoint or inspectReceipt.
  if (role !== "standing" || !(prospective || checkOccupants)) return undefined;
  const reason = movementBatch(floor.occupancy, character, prospective)(point);
  return reason ? blocked(reason, "legacy-published-live-standing") : undefined;
}

function inspectStanding({ graph, support }: PublishedFloor, point: Vector3): LegacyFloorVerdict {
  const proof = graph.endpointEvidence(point);
  // Without a stored proof the point is measured on the surfaces. A proof is final either way: one
  // without a standing blocks the point and isn't measured again.
  if (!proof) return inspectLegacyNavigationFloor(support, point, { floorY: graph.floorY });
  if (!proof.standing) return blocked("legacy-published-endpoint-not-standing", ENDPOINT_PROOF);
  const { supportY, bodyBaseY } = proof.standing;
  return { status: "supported", y: supportY, bodyBaseY, bodyClear: true, evidence: ENDPOINT_PROOF };
}

function inspectWaypoint(floor: PublishedFloor, point: Vector3, character?: RoomWalker) {
  const { graph, support, occupancy } = floor;
  // A point on the graph's routes is inspected as a traversal, any other as a root point; the
  // evidence names which of the two was used.
  const traversal = graph.isRouteWaypoint(point);
  const evidence = traversal ? ROUTE_QUERY : ROOT_QUERY;
  const reason = movementBatch(occupancy, character)(point);
  if (reason) return blocked(reason, evidence);
  return inspectLegacyNavigationFloor(support, point, {
    floorY: graph.floorY,
    traversal,
    evidence,
  });
}

export function inspectPublishedFloor(
  floor: PublishedFloor,
  point: Vector3,
  question: FloorInspection = {},
): LegacyFloorVerdict {
  // Cheap refusals come first, then the room's geometry, because the stored proofs below hold only
  // while it is unchanged.
  const refusal = refuseQuestion(floor.isCurrent(), point);
  if (refusal) return refusal;
  if (!floor.isUnchanged()) return unsupported("legacy-room-geometry-changed");
  const { role, character } = question;
  const isWaypoint = role === "route-waypoint";
  // False for other roles, so only waypoints can use a receipt. One that is found decides alone,
  // before refuseActor is reached.
  const receipt = isWaypoint && floor.graph.routeEvidence(point);
  if (receipt) return inspectReceipt(floor, receipt, character);
  // A refused actor outranks the floor's verdict. Without a character refuseActor has no
  // objection, and the floor alone decides.
  return (
    refuseActor(floor, point, question) ??
    (isWaypoint ? inspectWaypoint(floor, point, character) : inspectStanding(floor, point))
  );
}
