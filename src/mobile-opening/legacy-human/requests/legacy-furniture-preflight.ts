import { CATEGORY } from "../../body/furniture-categories.ts";
import type { ActionAnchor } from "../../room-model/action-request.ts";
import type { ResidentRoom } from "../../room-model/resident-room.ts";
import type { LegacyHumanDriver } from "../driver/driver-types.ts";
import { isPointPlacementRoom } from "../placement/placement-types.ts";
import {
  createLegacyPlacementRequests,
  type PlacementRequests,
} from "./legacy-placement-requests.ts";
import {
  isActive,
  isSameOwner,
  type RequestHost,
  type RequestOwner,
  takeOwner,
} from "./request-owner.ts";
import type { Admission, RequestDriver } from "./request-types.ts";

export interface PreflightFact {
  status: "pending" | "ready" | "blocked";
  ready: boolean;
  reason: string | null;
  stage?: string | null;
  phase?: string | null;
}

export interface FurniturePreflightOptions extends RequestHost<LegacyHumanDriver> {
  /** Changes when people or pets have moved. */
  getOccupancyRevision?(): string | number;
  /** False while the visitor waits for something, or the resident moves. */
  canStart?(): boolean;
  onChange?(): void;
  createRequests?: typeof createLegacyPlacementRequests;
}

export interface FurniturePreflight {
  /** Once a frame; starts on at most one bed. */
  sync(): void;
  /** Gives way to a command. The bed under test is taken up again later. */
  interrupt(): void;
  reset(): void;
  /** Null for anything but "sleep". */
  peek(id: string, key: string | number): PreflightFact | null;
  /** The target that passed. It saves a command the search, and none of its checks. */
  candidate(id: string, key: string | number): ActionAnchor | null;
  snapshot(): (PreflightFact & { key: string; occupancyRevision: string | number })[];
  dispose(): void;
}

interface PreflightOwner extends RequestOwner<LegacyHumanDriver> {
  revision: number | "absent" | "unreadable";
}

/** It counts for as long as it is listed. */
interface PreflightRow {
  key: string;
  owner: PreflightOwner;
  fact: PreflightFact;
  occupancyRevision: string | number;
  requests?: PlacementRequests;
}

const UNAVAILABLE = "bed-preflight-unavailable";
const UNTESTED: PreflightFact = {
  status: "pending",
  ready: false,
  reason: "bed-preflight-pending",
};
const UNDER_TEST: PreflightFact = { ...UNTESTED, reason: null, stage: null, phase: null };

const factOf = ({ accepted, reason, stage = null, phase = null }: Admission): PreflightFact => ({
  status: accepted ? "ready" : "blocked",
  ready: accepted,
  reason: accepted ? null : reason || UNAVAILABLE,
  stage,
  phase,
});

function geometryRevision({ actionGeometry }: ResidentRoom): PreflightOwner["revision"] {
  try {
    return actionGeometry?.getRevision() ?? "absent";
  } catch {
    return "unreadable";
  }
}

const bedKeys = ({ anchors, furniture }: ResidentRoom) =>
  [...anchors.beds, ...furniture.filter(({ category }) => category === CATEGORY.bed)].map(
    ({ key }) => key,
  );

const preparesTargets = (room: ResidentRoom) =>
  isPointPlacementRoom(room) || room.navigationArtifact?.status === "ready";

function probeOwnBed({ room, director }: PreflightOwner, key: string): Admission {
  const anchor = room.anchors.beds.find((bed) => bed.key === key);
  if (!anchor) return { accepted: false };
  return director.probeDispatch({ id: "sleep", key, anchor, manual: true });
}

/** A driver that commits nothing. Its revision stands still, so real commands don't end a probe. */
function probingDriver(driver: LegacyHumanDriver, isCurrent: () => boolean): RequestDriver {
  const retired = { accepted: false, reason: "legacy-source-unavailable" };
  return {
    commandRevision: 0,
    actionRequest: null,
    dispatch: (request) => (isCurrent() ? driver.probeDispatch(request) : retired),
    dispatchFurniturePointFallback: (request) =>
      isCurrent() ? driver.probeFurniturePointFallback(request) : retired,
    peekPreparedRequest: (...question) => driver.peekPreparedRequest(...question),
  };
}

async function tryBed(requests: PlacementRequests, key: string): Promise<Admission> {
  try {
    const passed = await requests.start({ id: "sleep", key, manual: true }, { wait: true });
    const { preparationStatus, preparationReason, preparationFailure } = requests.request ?? {};
    const accepted = passed && preparationStatus === "prepared";
    return { accepted, reason: preparationReason, ...preparationFailure };
  } catch (error) {
    return { accepted: false, reason: error instanceof Error ? error.message : null };
  }
}

/** Finds out in the background, bed by bed, whether the resident could lie down there now. */
export function createLegacyFurniturePreflight(
  host: FurniturePreflightOptions,
): FurniturePreflight {
  const { getOccupancyRevision = () => 0, canStart = () => true, onChange } = host;
  const { createRequests = createLegacyPlacementRequests } = host;
  const rows = new Map<string, PreflightRow>();
  let kept: PreflightOwner | null = null;
  let pending: PreflightRow | null = null;
  let isDisposed = false;

  const isUnchanged = (owner: PreflightOwner) =>
    isSameOwner(host, owner) && owner.revision === geometryRevision(owner.room);
  const isLive = (owner: PreflightOwner) =>
    isActive(host) &&
    isUnchanged(owner) &&
    owner.room.isCurrent?.() === true &&
    !owner.actor.disposed;
  const isCurrent = (row: PreflightRow) => rows.get(row.key) === row && isLive(row.owner);

  function drop(row: PreflightRow): void {
    if (pending === row) pending = null;
    rows.delete(row.key);
    row.requests?.cancel();
  }

  function interrupt(): void {
    if (pending) drop(pending);
  }

  function reset(): void {
    for (const row of rows.values()) drop(row);
    kept = null;
    onChange?.();
  }

  function followOwner(): void {
    if (kept && isUnchanged(kept)) return;
    const owner = takeOwner(host);
    if (!kept && !owner) return;
    reset();
    kept = owner && { ...owner, revision: geometryRevision(owner.room) };
  }

  async function qualify(row: PreflightRow): Promise<void> {
    const { room, actor, director } = row.owner;
    const active = () => isCurrent(row);
    const probe = probingDriver(director, active);
    row.requests = createRequests({
      getRoom: () => room,
      getActor: () => actor,
      getDirector: () => probe,
      active,
    });
    pending = row;
    onChange?.();
    const admission = await tryBed(row.requests, row.key);
    if (pending !== row) return;
    pending = null;
    const counts = active();
    if (counts) row.fact = factOf(admission);
    else drop(row);
    onChange?.();
    if (counts) sync();
  }

  function startBed(owner: PreflightOwner, key: string): void {
    const row = { key, owner, fact: UNDER_TEST, occupancyRevision: getOccupancyRevision() };
    if (preparesTargets(owner.room)) {
      rows.set(key, row);
      void qualify(row);
      return;
    }
    row.fact = factOf(probeOwnBed(owner, key));
    if (!isLive(owner)) return;
    rows.set(key, row);
    onChange?.();
  }

  function sync(): void {
    if (isDisposed) return;
    followOwner();
    if (!isActive(host)) {
      interrupt();
      return;
    }
    for (const row of rows.values()) {
      const wasOccupied = /occup/i.test(row.fact.reason ?? "");
      if (wasOccupied && row.occupancyRevision !== getOccupancyRevision()) drop(row);
    }
    if (!kept || pending || !kept.room.isCurrent?.() || !canStart()) return;
    const key = bedKeys(kept.room).find((bed) => !rows.has(bed));
    if (key !== undefined) startBed(kept, key);
  }

  return {
    sync,
    interrupt,
    reset,
    peek(id, key) {
      if (id !== "sleep") return null;
      const row = kept && isActive(host) && isUnchanged(kept) ? rows.get(String(key)) : undefined;
      return { ...(row?.fact ?? UNTESTED) };
    },
    candidate(id, key) {
      const row = id === "sleep" ? rows.get(String(key)) : undefined;
      return (row?.fact.ready && isCurrent(row) && row.requests?.request?.anchor) || null;
    },
    snapshot: () =>
      Array.from(rows.values(), ({ key, occupancyRevision, fact }) => ({
        key,
        occupancyRevision,
        ...fact,
      })),
    dispose() {
      isDisposed = true;
      reset();
    },
  };
}
