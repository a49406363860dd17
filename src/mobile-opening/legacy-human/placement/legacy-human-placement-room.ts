/**
 * A room in which the resident is placed instead of walking: at one home point, or on furniture that is
 * prepared when somebody asks for it. Every placement is held against the geometry and the people there.
 */
import type { Mesh, Object3D, Vector3 } from "three";
import { abortError } from "../../../lib/abort.ts";
import { passes } from "../../../lib/passes.ts";
import { createSeatPreparationYield, yieldToTimers } from "../../../lib/yielding.ts";
import { displayError } from "../../../localization/display-errors.ts";
import { includesBed } from "../../body/furniture-categories.ts";
import {
  architectureMeshes,
  createGeometryQueries,
  findArchitectureFloor,
} from "../../geometry/presence-geometry-runtime.ts";
import { readLoadedRoomIdentity } from "../../room-files/loaded-room-identity.ts";
import { isOwnedRoomSemanticsError } from "../../room-files/owned-room-semantics.ts";
import { isFinitePoint } from "../../room-model/floor-graph-port.ts";
import { itemFor } from "../../room-model/furniture-lookups.ts";
import { roomGeometryObjects } from "../../room-model/geometry-objects.ts";
import { createPresencePreparation } from "../../room-model/presence-preparation.ts";
import { geometryRootOf, type RoomContext } from "../../room-model/room-context.ts";
import { collectFurniture } from "../../room-model/room-furniture.ts";
import { readRoomSemantics } from "../../room-model/room-semantics.ts";
import type { FurnitureActionPlan } from "../furniture-action-plan-artifact.ts";
import { readFurnitureActionPlan } from "../furniture-action-plan-loader.ts";
import {
  installLegacyPlacementGeometryWorker,
  observeLegacyPlacementGeometryPreparation,
} from "./legacy-placement-geometry.ts";
import type { PlacementRoomOptions, PointPlacementRoom } from "./placement-types.ts";
import { exitFor, inspectPresentationExit, withFurniturePresentation } from "./presentation.ts";
import { inspectFloor, inspectPreparedFloor } from "./room-floor.ts";
import { beginTask, createRoomState, type PointRoomState, type RoomOwner } from "./room-state.ts";
import { anchorCurrent } from "./target-ownership.ts";
import {
  prepareBedApproachVariant,
  prepareBedContactVariant,
  prepareBedVariant,
  rememberPoseCoreFailure,
} from "./targets/bed-variants.ts";
import { wateringReach } from "./targets/exit-points.ts";
import { readNominations } from "./targets/planned-targets.ts";
import { preparePlantVariant } from "./targets/plant-targets.ts";
import { prepareSeatVariant } from "./targets/seat-targets.ts";
import { createTargetCache } from "./targets/target-builder.ts";
import { prepareBedContactRetry } from "./validation/bed-contact.ts";
import { validatePlacement } from "./validation/placement-validation.ts";

export type { PlacementRoomOptions, PointPlacementRoom };

/** Null when they can't be read: the room is then built without anything to do in it. */
async function readSemantics(
  context: RoomContext,
  options: PlacementRoomOptions,
  check: () => void,
) {
  // A preparation handed in by the caller goes first. The semantics are read here only when there
  // is none, or when take answers null or undefined.
  const { semanticsPreparation, signal, reader } = options;
  try {
    // The await has to stay inside the try. A bare returned promise would reject past the catch,
    // and the check in finally would run before the reading is over.
    return await (semanticsPreparation?.take(context) ??
      readRoomSemantics(context, signal, { reader }));
  } catch (error) {
    // Ownership errors get out only when a preparation was handed in. Any other failure turns into
    // null, which later counts as a room without semantics.
    if (semanticsPreparation && isOwnedRoomSemanticsError(error)) throw error;
    return null;
  } finally {
    // This runs after success and failure alike. If it throws, its error replaces the result, so a
    // room that changed during the reading is not mistaken for one with unreadable semantics.
    check();
  }
}

/**
 * Prefers the height found in the architecture and falls back on the movement floor at the spawn
 * point. The flag tells which of the two was used, and reaches the diagnostics as a degraded
 * resource.
 */
function measureFloor(
  root: Object3D,
  architecture: Mesh[],
  spawn: Vector3,
  { movementFloor }: PlacementRoomOptions,
): { floorY: number; isEstimated: boolean } {
  try {
    // Without architecture the NaN fails the finite test below, which leads to the fallback
    // without an exception.
    const floorY = architecture.length ? findArchitectureFloor(root, architecture).y : Number.NaN;
    if (Number.isFinite(floorY)) return { floorY, isEstimated: false };
  } catch (error) {
    // A failed search is swallowed only if a movement floor can still answer; otherwise its own
    // error is the more telling one.
    if (!movementFloor) throw error;
  }
  const floor = movementFloor?.(spawn);
  if (floor?.status !== "supported" || !Number.isFinite(floor.y)) {
    throw displayError("没有可验证的地面");
  }
  return { floorY: floor.y, isEstimated: true };
}

/**
 * Remembers the root as it is now, so the returned check notices when the context later holds
 * another one. It throws when stale and answers true otherwise, which lets it serve both as a
 * guard and as a yes-or-no question.
 */
function ownerCheck(context: RoomContext, { signal, current }: PlacementRoomOptions) {
  const root = geometryRootOf(context);
  return () => {
    signal?.throwIfAborted();
    // Only an explicit false means the owner is gone; a missing callback or an undefined answer
    // passes.
    if (current?.() === false || geometryRootOf(context) !== root) {
      throw abortError("Point room owner changed");
    }
    return true;
  };
}

/**
 * Keeps two checks apart. checkOwner looks at the signal, the owner and the root's identity; check
 * is built by the presence preparation for this root and is the one behind isGeometryCurrent.
 */
function pinRoom(root: Object3D, checkOwner: () => boolean): RoomOwner {
  return { checkOwner, check: createPresencePreparation({ root, current: checkOwner }).check };
}

function availableAction(room: PointRoomState, id: string, key: string | number): boolean {
  // A failed owner check makes this false before any lookup, so a stale room offers no action.
  const item = passes(room.checkOwner) && itemFor(room.furniture, id, key);
  if (!item) return false;
  // A plant needs more than being there: the resident must also have a place to water it from. For
  // other ids the piece of furniture is enough.
  return id !== "plant" || wateringReach(room, item).status === "ready";
}

/**
 * Wraps the state in closures instead of copying it, so each call works on the same room as the
 * target preparations do.
 */
function publicRoom(room: PointRoomState, hasSemantics: boolean): PointPlacementRoom {
  const { anchors, furniture, geometry } = room;
  return {
    legacy: true,
    placementOnly: true,
    movementPolicy: "placement",
    walkingContact: room.walkingContact,
    geometryPreparationStatus: observeLegacyPlacementGeometryPreparation(geometry).snapshot,
    isCurrent: () => passes(room.checkOwner),
    isGeometryCurrent: () => passes(room.check),
    geometryRoot: room.root,
    actionGeometry: geometry,
    anchors,
    furniture,
    unavailableActions: room.unavailableActions,
    semanticsStatus: hasSemantics ? "ready" : "unavailable",
    home: room.home,
    floorY: room.floorY,
    diagnostics: room.diagnostics,
    hasBed: includesBed(furniture),
    // A getter, so an anchor that joins the list after this object was made is still found. It is
    // null while the list is empty.
    get bed() {
      return anchors.beds[0] ?? null;
    },
    get work() {
      return anchors.seats[0] ?? null;
    },
    // Shares the first seat with work, so both name the same anchor.
    get relax() {
      return anchors.seats[0] ?? null;
    },
    get plant() {
      return anchors.plants[0] ?? null;
    },
    triangles: geometry.triangles,
    inspectFloor: (point) => inspectFloor(room, point),
    availableAction: (id, key) => availableAction(room, id, key),
    ...createTargetCache(room),
    // The room's own check comes first; an anchor of a changed room is disowned without being
    // looked at.
    ownsPlacementAnchor: (anchor, id) => passes(room.check) && anchorCurrent(room, anchor, id),
    exitFor: (anchor) => exitFor(room, anchor),
    withFurniturePresentation: (...given) => withFurniturePresentation(room, ...given),
    inspectPresentationExit: (...given) => inspectPresentationExit(room, ...given),
    validatePlacement: (question) => validatePlacement(room, question),
    prepareSeatVariant: (...given) => prepareSeatVariant(room, ...given),
    preparePlantVariant: (...given) => preparePlantVariant(room, ...given),
    prepareBedVariant: (...given) => prepareBedVariant(room, ...given),
    prepareBedContactVariant: (...given) => prepareBedContactVariant(room, ...given),
    prepareBedApproachVariant: (...given) => prepareBedApproachVariant(room, ...given),
    rememberPoseCoreFailure: (...given) => rememberPoseCoreFailure(room, ...given),
    prepareBedContactRetry: (question) => prepareBedContactRetry(room, question),
  };
}

/**
 * The spread comes first, so a key passed as undefined or null still gets its default. The yield
 * function is made once here and then shared by the whole room.
 */
const withDefaults = (context: RoomContext, options: PlacementRoomOptions) => ({
  ...options,
  getOccupants: options.getOccupants ?? context.getPlacementOccupants,
  yieldFn:
    options.yieldFn ?? (options.asyncPreparation ? createSeatPreparationYield() : yieldToTimers),
});

/** The room lives as long as its owner and its geometry do; nothing in it is ever reset. */
export async function prepareLegacyHumanPlacementRoom(
  context: RoomContext,
  spawn: Vector3,
  options: PlacementRoomOptions = {},
): Promise<PointPlacementRoom> {
  const { signal, reader } = options;
  const root = geometryRootOf(context);
  // A copy, so later changes to the context's bounds do not shift the limits this room was built
  // with.
  const bounds = context.bounds?.clone();
  if (!root || !bounds || !isFinitePoint(spawn)) {
    throw new Error("legacy-point-room-input-unavailable");
  }
  const current = ownerCheck(context, options);
  // Stops an already aborted or replaced owner before anything is loaded.
  current();
  // A plan given in the options wins over the one on the context, and reading one is the last
  // resort.
  const plan =
    options.actionPlan ??
    (context.furnitureActionPlan as FurnitureActionPlan | null | undefined) ??
    (await readFurnitureActionPlan(context, { signal, current, reader }));
  // The owner may have changed while the plan was read, so it is asked again before the root is
  // pinned.
  current();
  const owner = pinRoom(root, current);
  const semantics = await readSemantics(context, options, owner.check);
  // Unreadable semantics count as an empty list here, while the null itself is kept to report them
  // as unavailable at the end.
  const furniture = collectFurniture(root, semantics ?? [], context);
  const architecture = architectureMeshes(root);
  const geometry = createGeometryQueries(roomGeometryObjects(root, architecture, furniture));
  // The worker routing is wrapped first and the observer around it, so the recorded time covers
  // whatever the routing chooses. publicRoom asks for the observer again and gets this same one.
  installLegacyPlacementGeometryWorker(geometry, { root });
  observeLegacyPlacementGeometryPreparation(geometry);
  const { floorY, isEstimated } = measureFloor(root, architecture, spawn, options);
  const room = createRoomState({
    ...owner,
    ...{ root, bounds, floorY, furniture, geometry },
    ...readNominations(plan, readLoadedRoomIdentity(context), furniture),
    options: withDefaults(context, options),
    home: spawn.clone(),
    walkingContact: options.movementFloor !== undefined,
    diagnostics: {
      fullGraphBuilds: 0,
      targetPreparations: 0,
      seatQueries: 0,
      exitProbes: 0,
      ...(isEstimated && { floorSource: "estimated-movement-floor", resourceDegraded: true }),
    },
  });
  // The home point is proved before the room is handed out, so a caller never receives a room
  // whose home has no supported floor.
  const floor = await inspectPreparedFloor(room, room.home, beginTask(room, undefined));
  if (floor.status !== "supported") throw displayError("旧人物定点落点没有安全地面支撑");
  return publicRoom(room, semantics !== null);
}
