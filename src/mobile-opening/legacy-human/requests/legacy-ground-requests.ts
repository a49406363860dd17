import type { Vector3 } from "three";
import { isAbortError } from "../../../lib/abort.ts";
import type { ActionRequest, RequestToken } from "../../room-model/action-request.ts";
import { isFinitePoint } from "../../room-model/floor-graph-port.ts";
import type { ActionTicket, LegacyHumanDriver } from "../driver/driver-types.ts";
import {
  isActive,
  isOwnerCurrent,
  type RequestHost,
  type RequestOwner,
  takeOwner,
} from "./request-owner.ts";

/** One tap on floor that the room can't yet walk to. It reports its end once. */
export interface GroundRequest<Metadata = object> extends RequestOwner<LegacyHumanDriver> {
  candidate: Vector3;
  controller: AbortController;
  /** Holds the automatic routine. */
  token: { readonly groundPreparation: number };
  /** The driver's at the start. */
  commandRevision: number;
  previousRequest: RequestToken | null;
  metadata: Metadata;
  phase: "preparing" | "admitted" | "rejected" | "cancelled";
  startedAt: number;
  /** Whether the walk was admitted. */
  operation?: Promise<boolean>;
  reason?: string | null;
  destination?: Vector3;
  requestToken?: RequestToken | null;
}

export interface GroundRequestOptions<Metadata> extends RequestHost<LegacyHumanDriver> {
  onChange?(record: GroundRequest<Metadata>): void;
  dispatch?(driver: LegacyHumanDriver, request: ActionRequest, metadata: Metadata): ActionTicket;
}

export interface GroundRequests<Metadata = object> {
  /** Whether a preparation started. */
  start(candidate: Vector3, metadata?: Metadata): boolean;
  cancel(): void;
  /** An admitted or rejected one stays until the next `start` or `cancel`. */
  readonly request: GroundRequest<Metadata> | null;
  dispose(): void;
}

/** Has the floor find a place to stand near a tap, and sends the resident there. */
export function createLegacyGroundRequests<Metadata extends object = object>(
  host: GroundRequestOptions<Metadata>,
): GroundRequests<Metadata> {
  type Request = GroundRequest<Metadata>;
  const { onChange, dispatch = (driver, request) => driver.dispatch(request) } = host;
  let latest: Request | null = null;
  let isDisposed = false;
  let count = 0;

  const isCurrent = (record: Request) =>
    record === latest &&
    isOwnerCurrent(host, record) &&
    record.director.commandRevision === record.commandRevision;

  function end(record: Request, outcome: Partial<Request>): boolean {
    Object.assign(record, outcome);
    onChange?.(record);
    return record.phase === "admitted";
  }

  function walk(record: Request, point: Vector3): boolean {
    const request = { id: "idle", label: "到啦", destination: point.clone(), manual: true };
    const { accepted, reason, requestToken } = dispatch(record.director, request, record.metadata);
    const phase = accepted ? "admitted" : "rejected";
    return end(record, { phase, reason, destination: point.clone(), requestToken });
  }

  async function prepare(record: Request): Promise<boolean> {
    const { room, candidate, controller, director } = record;
    try {
      const { signal } = controller;
      const point = await room.graph?.prepareDestination?.(candidate, { signal });
      if (!isCurrent(record)) return false;
      if (isFinitePoint(point)) return walk(record, point);
      return end(record, { phase: "rejected", reason: "no-safe-ground-connector" });
    } catch (error) {
      const reason = isAbortError(error) ? "cancelled" : "ground-preparation-failed";
      return isCurrent(record) && end(record, { phase: "rejected", reason });
    } finally {
      // Only now, so that no automatic command gets in ahead of the walk.
      director.releaseAutomatic(record.token);
      if (record === latest && record.phase === "preparing") {
        latest = null;
        end(record, { phase: "cancelled" });
      }
    }
  }

  function cancel(): void {
    const record = latest;
    if (!record) return;
    latest = null;
    record.controller.abort();
    record.director.releaseAutomatic(record.token);
    if (record.phase === "preparing") end(record, { phase: "cancelled" });
  }

  function start(candidate: Vector3, metadata = {} as Metadata): boolean {
    const owner = !isDisposed && isActive(host) && takeOwner(host);
    if (!owner || !isFinitePoint(candidate)) return false;
    const { room, director } = owner;
    if (room.movementPolicy !== "walk" || !room.graph?.prepareDestination) return false;
    cancel();
    count += 1;
    const record: Request = {
      ...owner,
      candidate: candidate.clone(),
      controller: new AbortController(),
      token: Object.freeze({ groundPreparation: count }),
      commandRevision: director.commandRevision,
      previousRequest: director.actionRequest,
      metadata,
      phase: "preparing",
      startedAt: performance.now(),
    };
    latest = record;
    director.holdAutomatic(record.token);
    onChange?.(record);
    record.operation = prepare(record);
    return true;
  }

  return {
    start,
    cancel,
    get request() {
      return latest;
    },
    dispose() {
      cancel();
      isDisposed = true;
    },
  };
}
