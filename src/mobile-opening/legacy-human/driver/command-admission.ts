/** Whether a command may be given to the director. Changes nothing. */
import type { Vector3 } from "three";
import { presenceHumanMotion } from "../../../lib/game/human-motions.ts";
import { useOfAction } from "../../body/furniture-categories.ts";
import { type ActionAnchor, type ActionRequest, keyOf } from "../../room-model/action-request.ts";
import { isFinitePoint } from "../../room-model/floor-graph-port.ts";
import { goalOf } from "../director/director-commands.ts";
import {
  asPointRoom,
  BED_UNPREPARED,
  NO_ROUTE,
  roomTargets,
  SOURCE_UNAVAILABLE,
} from "../director/director-state.ts";
import type { PlacementQuestion, PointRoom } from "../point-room-port.ts";
import {
  type Driver,
  isSourceCurrent,
  pointRoomFor,
  queryFloor,
  walkingContactRoomFor,
} from "./driver-state.ts";

export type Admission =
  { reason: null; resolved: ActionRequest; pointRoom: PointRoom | null } | { reason: string };

const IN_PLACE_IDS = new Set([
  "idle",
  "idleLook",
  "stroll",
  "stretch",
  "wave",
  "tired",
  "read",
  "react",
]);
const FURNITURE_ONLY_IDS = new Set(["sleep", "relax", "plant"]);

/** The room's own target with this key, or else one that was prepared for this action. */
function targetByKey(
  { room, pointFallback }: Driver,
  id: string,
  key: string | number,
): ActionAnchor | null {
  const own = roomTargets(room).find((target) => keyOf(target) === String(key));
  return own ?? pointFallback?.preparedAnchor(id, String(key)) ?? null;
}

function servesAction(driver: Driver, anchor: ActionAnchor, id: string): boolean {
  const { room, placementMode } = driver;
  const use = useOfAction(id);
  const group: readonly ActionAnchor[] = room.anchors[use?.group ?? "seats"];
  if (group.includes(anchor) || pointRoomFor(driver, anchor, id)) return true;
  if (!placementMode || !use?.categories.includes(anchor.category ?? "")) return false;
  return asPointRoom(room).ownsPlacementAnchor(anchor, id);
}

function targetOf(driver: Driver, { id, anchor, key }: ActionRequest): ActionAnchor | null {
  const target = anchor ?? (key == null ? null : targetByKey(driver, id, key));
  if (!target || id !== "sleep" || driver.placementMode) return target;
  // The room's own bed gives way to one whose contact was prepared. A foreign bed stays foreign.
  if (pointRoomFor(driver, target, id) || !roomTargets(driver.room).includes(target)) return target;
  return driver.pointFallback?.preparedAnchor(id, String(target.key)) ?? target;
}

function resolve(driver: Driver, request: ActionRequest): ActionRequest | null {
  const { id, label = id, destination } = request;
  if (typeof id !== "string") return null;
  const anchor = targetOf(driver, request);
  // One may read standing, but not when asked to read on a seat that isn't there.
  const needsTarget = FURNITURE_ONLY_IDS.has(id) || request.key != null;
  if (anchor ? !servesAction(driver, anchor, id) : needsTarget) return null;
  if (destination && !isFinitePoint(destination)) return null;
  const captured = presenceHumanMotion(id);
  if (!anchor && !destination && !captured && !IN_PLACE_IDS.has(id)) return null;
  if (captured && !driver.character.hasMotion(captured.clip)) return null;
  return { ...request, label, anchor, destination: destination?.clone() };
}

function placementQuestion(driver: Driver, request: ActionRequest): PlacementQuestion {
  const { character, director } = driver;
  const { id, anchor, destination } = request;
  if (anchor) return { character, id, anchor, destination, phase: "prepare" };
  const isHeld = director.driverState.anchor !== null;
  const point = destination ?? (isHeld ? director.commandOrigin : character.root.position.clone());
  return { character, id, anchor: null, destination: point, phase: isHeld ? "exit" : "standing" };
}

function placementRefusal(driver: Driver, request: ActionRequest, pointRoom: PointRoom) {
  const { character, state } = driver;
  const { id, anchor } = request;
  if (pointRoom.isCurrent?.() !== true) return SOURCE_UNAVAILABLE;
  if (!pointRoom.validatePlacement) return "legacy-placement-inspector-unavailable";
  const check = () => pointRoom.validatePlacement(placementQuestion(driver, request));
  const isWalkedTo = anchor && pointRoom.walkingContact && anchor !== state.placingPointFallback;
  try {
    const verdict =
      isWalkedTo && pointRoom.withFurniturePresentation
        ? pointRoom.withFurniturePresentation(anchor, id, character, check, { probe: true })
        : check();
    if (!isSourceCurrent(driver) || !pointRoom.isCurrent()) return SOURCE_UNAVAILABLE;
    if (verdict && "status" in verdict && verdict.status === "supported") return null;
    return verdict?.reason ?? "legacy-placement-unavailable";
  } catch {
    return "legacy-placement-inspector-failed";
  }
}

function walkRefusal(driver: Driver, goal: Vector3, readinessOnly = false): string | null {
  const { director, room } = driver;
  const floor = queryFloor(driver, goal, "standing", director.traversalAdmission);
  if (floor.status !== "supported") return floor.reason ?? "legacy-target-floor-unavailable";
  const graph = room.graph!;
  const { commandOrigin, traversalAdmission } = director;
  const hasRoute =
    readinessOnly && graph.canRoute
      ? graph.canRoute(commandOrigin, goal, { traversalAdmission })
      : graph.route(commandOrigin, goal, { traversalAdmission })?.length;
  if (!isSourceCurrent(driver)) return SOURCE_UNAVAILABLE;
  return hasRoute ? null : NO_ROUTE;
}

function pointRoomRefusal(driver: Driver, request: ActionRequest, pointRoom: PointRoom) {
  const { id, anchor } = request;
  const refusal = placementRefusal(driver, request, pointRoom);
  if (refusal || !anchor || !walkingContactRoomFor(driver, anchor, id)) return refusal;
  if (anchor.walkingApproachAvailable === false) return "furniture-near-approach-unavailable";
  return walkRefusal(driver, anchor.approach);
}

function floorRefusal(driver: Driver, request: ActionRequest, readinessOnly: boolean) {
  const goal = goalOf(request);
  const isBed = request.id === "sleep" && driver.pointFallback !== null;
  const refusal = goal ? walkRefusal(driver, goal, readinessOnly) : null;
  return refusal ?? (isBed ? BED_UNPREPARED : null);
}

function pointRoomOf(driver: Driver, { id, anchor, destination }: ActionRequest) {
  if (driver.placementMode) return asPointRoom(driver.room);
  if (anchor) return pointRoomFor(driver, anchor, id);
  const { anchor: held, current } = driver.director.driverState;
  return destination ? null : pointRoomFor(driver, held, current?.id);
}

/** `readinessOnly` spares building the points of the route. */
export function admit(driver: Driver, request: ActionRequest, readinessOnly = false): Admission {
  if (!isSourceCurrent(driver)) return { reason: SOURCE_UNAVAILABLE };
  const resolved = resolve(driver, request);
  if (!resolved) return { reason: "legacy-command-or-anchor-unavailable" };
  const pointRoom = pointRoomOf(driver, resolved);
  const reason = pointRoom
    ? pointRoomRefusal(driver, resolved, pointRoom)
    : floorRefusal(driver, resolved, readinessOnly);
  return reason === null ? { reason, resolved, pointRoom } : { reason };
}
