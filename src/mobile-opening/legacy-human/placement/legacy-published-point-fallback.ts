/**
 * Furniture targets for a walking room that has no usable anchor of its own. They come from a private
 * point room, which stands on the walking room's floor and is built when the first is asked for.
 */
import { abortError } from "../../../lib/abort.ts";
import { passes } from "../../../lib/passes.ts";
import type { ActionAnchor } from "../../room-model/action-request.ts";
import { anchorOf, anchorsFor, itemFor } from "../../room-model/furniture-lookups.ts";
import {
  floorHeightAt,
  type ResidentRoom,
  type WalkingRoom,
} from "../../room-model/resident-room.ts";
import { geometryRootOf, type RoomContext } from "../../room-model/room-context.ts";
import type { LegacyHumanDriver } from "../driver/driver-types.ts";
import { prepareLegacyHumanPlacementRoom } from "./legacy-human-placement-room.ts";
import type {
  PlacementDiagnostics,
  PlacementRoomOptions,
  PlacementTarget,
  PointPlacementRoom,
  PointTargetSource,
  PrepareVariant,
  VariantFamily,
} from "./placement-types.ts";

type Driver = Pick<LegacyHumanDriver, "peekPreparedRequest"> &
  Partial<Pick<LegacyHumanDriver, "actionRejection">>;

/** Once its room's owner is gone it answers false and null for good, and its variants abort. */
export interface PointFallbackCapability extends PointTargetSource {
  /** The walking room's own. */
  nativeAnchor(id: string, key: string | number): ActionAnchor | null;
  needsPreparation(id: string, key: string | number, driver: Driver): boolean;
  preparedAnchor(id: string, key: string | number): PlacementTarget | null;
  /** The private room, when the target is one of its own. */
  roomFor(anchor: ActionAnchor, id?: string): PointPlacementRoom | null;
  readonly diagnostics: Partial<PlacementDiagnostics> & { prepared: boolean };
}

/** The refusals of an anchor's approach that a target with an approach of its own may get round. */
const UNAVAILABLE_ENDPOINT: ReadonlySet<unknown> = new Set([
  "no-safe-route",
  "legacy-root-body-or-height",
  "legacy-root-no-floor",
  "legacy-published-endpoint-not-standing",
  "grounded-footprint-or-body-unavailable",
  "grounded-centre-unavailable",
  "grounded-root-height-mismatch",
  "grounded-outside-original-bounds",
  "tolvane-floor-unavailable",
]);
const ENTRY_STAGES: ReadonlySet<unknown> = new Set(["contact", "transfer", "movement"]);

const capabilities = new WeakMap<ResidentRoom, PointFallbackCapability>();

export const publishedPointFallback = (room?: ResidentRoom | null) =>
  (room && capabilities.get(room)) ?? null;

/** Whether the driver's last refusal was of this very command, on the way in. */
export const wasEntryRefused = ({ actionRejection: last }: Driver, id: string, key: string) =>
  last?.id === id && last.targetKey === key && ENTRY_STAGES.has(last.stage);

function isNativeUnusable(driver: Driver, id: string, key: string): boolean {
  if (wasEntryRefused(driver, id, key)) return true;
  const { ready, reason } = driver.peekPreparedRequest(id, key);
  if (id === "sleep" && (ready || reason === "legacy-bed-contact-unprepared")) return true;
  return !ready && UNAVAILABLE_ENDPOINT.has(reason);
}

/** Lends the walking room's floor, routes and walls to the private room. */
function walkingPorts(room: WalkingRoom, check: () => void): PlacementRoomOptions {
  const { graph, structuralCollision: walls } = room;
  const checked =
    <Question extends unknown[], Answer>(ask: (...question: Question) => Answer) =>
    (...question: Question) => {
      check();
      return ask(...question);
    };
  return {
    current: checked(() => true),
    movementFloor: checked((point) => room.inspectFloor?.(point)),
    floorHeightAt: checked((spot) => floorHeightAt(room, spot)),
    contactPointClear: walls && checked((point) => walls.wallClear(point)),
    contactSegmentClear: walls && checked((from, to) => walls.wallSegment(from, to)),
    walkingApproach:
      walls &&
      checked((point, signal) => {
        signal?.throwIfAborted();
        return Boolean(graph.route(room.home, point)?.length);
      }),
    walkingBedApproach: checked(async (point, signal) => {
      const destination = await graph.prepareDestination?.(point, { signal });
      check();
      signal?.throwIfAborted();
      return Boolean(destination);
    }),
  };
}

function ownsTarget(local: PointPlacementRoom, anchor: ActionAnchor, id?: string): boolean {
  return (id === undefined ? ["sleep", "plant", "relax"] : [id]).some(
    (action) =>
      anchorsFor(local.anchors, action).includes(anchor) ||
      local.ownsPlacementAnchor(anchor, action),
  );
}

function createPrivateRoom(room: WalkingRoom, context: RoomContext, options: PlacementRoomOptions) {
  const artifact = room.navigationArtifact;
  const root = geometryRootOf(context);
  let local: PointPlacementRoom | undefined;
  let task: Promise<PointPlacementRoom> | undefined;

  function check(): void {
    const holds =
      !options.signal?.aborted &&
      options.current?.() !== false &&
      room.isCurrent?.() === true &&
      room.navigationArtifact === artifact &&
      artifact?.status === "ready" &&
      geometryRootOf(context) === root;
    if (!holds) throw abortError("Published point owner changed");
  }

  function checkGeometry(): void {
    check();
    if (room.inspectFloor?.(room.home).status !== "supported") {
      throw abortError("Published point geometry changed");
    }
  }

  async function build(): Promise<PointPlacementRoom> {
    const lent = { ...options, ...walkingPorts(room, check) };
    const built = await prepareLegacyHumanPlacementRoom(context, room.home, lent);
    check();
    local = built;
    return built;
  }

  return {
    check,
    checkGeometry,
    built: () => local,
    /** All callers share one build; a failed one is forgotten. */
    async open(): Promise<PointPlacementRoom> {
      checkGeometry();
      task ??= build().catch((error: unknown) => {
        task = undefined;
        throw error;
      });
      const opened = await task;
      checkGeometry();
      return opened;
    },
  };
}

type PrivateRoom = ReturnType<typeof createPrivateRoom>;

const forwardVariant =
  (
    { check, checkGeometry, built }: PrivateRoom,
    family: VariantFamily,
    id: string,
  ): PrepareVariant =>
  async (anchor, { signal, current, preferredOffset }) => {
    checkGeometry();
    signal?.throwIfAborted();
    const local = built();
    if (!current || !local?.ownsPlacementAnchor(anchor, id)) return null;
    const isWanted = () => {
      check();
      return current() === true;
    };
    const variant = await local[family](anchor, { signal, current: isWanted, preferredOffset });
    checkGeometry();
    signal?.throwIfAborted();
    return current() === true ? variant : null;
  };

/** The capability is found by the room object: install it on the final one, and don't copy that. */
export function installPublishedPointFallback(
  room: WalkingRoom,
  context: RoomContext,
  options: PlacementRoomOptions = {},
): PointFallbackCapability {
  const isReady = room.movementPolicy === "walk" && room.navigationArtifact?.status === "ready";
  if (!isReady || !room.graph?.route) throw new Error("legacy-published-point-room-invalid");
  const local = createPrivateRoom(room, context, options);
  const liveRoom = () => (passes(local.check) ? local.built() : undefined);
  const availableAction = (id: string, key: string | number) =>
    passes(local.check) && itemFor(room.furniture, id, key) !== undefined;
  const nativeAnchor = (id: string, key: string | number) =>
    anchorOf<ActionAnchor>(room.anchors, id, key);

  const capability = Object.freeze<PointFallbackCapability>({
    availableAction,
    nativeAnchor,
    needsPreparation: (id, key, driver) =>
      availableAction(id, key) &&
      (!nativeAnchor(id, key) || isNativeUnusable(driver, id, String(key))),
    async prepareTarget(id, key, { signal } = {}) {
      if (!availableAction(id, key)) return null;
      signal?.throwIfAborted();
      const opened = await local.open();
      signal?.throwIfAborted();
      const target = await opened.prepareTarget(id, String(key), { signal });
      local.check();
      signal?.throwIfAborted();
      return target;
    },
    prepareBedVariant: forwardVariant(local, "prepareBedVariant", "sleep"),
    prepareBedContactVariant: forwardVariant(local, "prepareBedContactVariant", "sleep"),
    prepareBedApproachVariant: forwardVariant(local, "prepareBedApproachVariant", "sleep"),
    preparePlantVariant: forwardVariant(local, "preparePlantVariant", "plant"),
    prepareSeatVariant: forwardVariant(local, "prepareSeatVariant", "relax"),
    preparedAnchor(id, key) {
      const built = liveRoom();
      return built ? anchorOf<PlacementTarget>(built.anchors, id, key) : null;
    },
    roomFor(anchor, id) {
      const built = liveRoom();
      return built?.isCurrent() && ownsTarget(built, anchor, id) ? built : null;
    },
    get diagnostics() {
      const built = local.built();
      return { prepared: built !== undefined, fullGraphBuilds: 0 as const, ...built?.diagnostics };
    },
  });
  capabilities.set(room, capability);
  room.availableAction = availableAction;
  return capability;
}
