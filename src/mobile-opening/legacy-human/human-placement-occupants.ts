/** The other people in a room. Pets are not among them, so nothing here waits for a pet. */
import { abortError } from "../../lib/abort.ts";
import { isFinitePoint } from "../room-model/floor-graph-port.ts";
import {
  geometryRootOf,
  type PlacementOccupant,
  type RoomContext,
} from "../room-model/room-context.ts";

/** Nobody can tell who is in the room. Whoever meets it refuses, and doesn't fall back. */
export class HumanPlacementOccupantsUnavailable extends Error {
  override name = "HumanPlacementOccupantsUnavailable";

  constructor(options?: ErrorOptions) {
    super("human-placement-occupancy-unavailable", options);
  }
}

export const isHumanPlacementOccupantsUnavailable = (error: unknown) =>
  error instanceof HumanPlacementOccupantsUnavailable;

type OwnerContext = RoomContext & { scene?: unknown; renderer?: unknown; camera?: unknown };
export type OccupantProvider = () => readonly PlacementOccupant[];

export interface HumanOccupantsOptions {
  getContext(): OwnerContext | null | undefined;
  /** The context that the caller started from. */
  owner: OwnerContext;
  signal?: AbortSignal | null;
  current?(): boolean;
  /** Without it nobody else is there. */
  getHumanOccupants?: OccupantProvider | null;
}

const SAMPLE_INTERVAL_MS = 500;

export const isOccupantCylinder = ({ position, radius, minY, maxY }: PlacementOccupant) =>
  isFinitePoint(position) &&
  [radius, minY, maxY].every(Number.isFinite) &&
  radius > 0 &&
  minY <= maxY;

const isHumanRow = (row: PlacementOccupant) => row.kind !== "pet" && isOccupantCylinder(row);

function pinsOf(context: OwnerContext) {
  const { root, scene, renderer, camera, loadGeneration } = context;
  return [root, geometryRootOf(context), scene, renderer, camera, loadGeneration];
}

/** A reader of the live rows for one load of one room. It throws sooner than answer a wrong list. */
export function createHumanPlacementOccupants({
  getContext,
  owner,
  signal,
  current = () => true,
  getHumanOccupants,
}: HumanOccupantsOptions): OccupantProvider {
  if (typeof getContext !== "function" || !owner?.root) {
    throw new HumanPlacementOccupantsUnavailable();
  }
  const pinned = pinsOf(owner);

  function check(): void {
    signal?.throwIfAborted();
    const live = current() && getContext();
    if (!live || pinsOf(live).some((value, at) => value !== pinned[at])) {
      throw abortError("Human placement owner changed");
    }
  }

  return function humanPlacementOccupants() {
    check();
    if (getHumanOccupants == null) return [];
    let rows: readonly PlacementOccupant[] | undefined;
    let failure: ErrorOptions | undefined;
    try {
      const answer = getHumanOccupants();
      if (Array.isArray(answer) && answer.every(isHumanRow)) rows = answer;
    } catch (cause) {
      failure = { cause };
    }
    check();
    if (!rows) throw new HumanPlacementOccupantsUnavailable(failure);
    return rows;
  };
}

function fingerprintOf(provider?: OccupantProvider | null): string {
  try {
    const millimetres = (provider ? provider() : []).map(({ position, radius, minY, maxY }) =>
      [position.x, position.y, position.z, radius, minY, maxY].map((m) => Math.round(m * 1000)),
    );
    return millimetres.flat().every(Number.isFinite) ? JSON.stringify(millimetres) : "unavailable";
  } catch {
    return "unavailable";
  }
}

/** A number that grows when people have moved. It only ends cached refusals, and admits nothing. */
export function createHumanPlacementOccupancyRevision({
  getHumanOccupants,
  now = () => performance.now(),
}: Pick<HumanOccupantsOptions, "getHumanOccupants"> & { now?(): number } = {}): () => number {
  let sampledAt = -Infinity;
  let fingerprint: string | undefined;
  let revision = 0;
  return () => {
    const time = now();
    if (time >= sampledAt && time - sampledAt < SAMPLE_INTERVAL_MS) return revision;
    sampledAt = time;
    const next = fingerprintOf(getHumanOccupants);
    if (next !== fingerprint) revision += 1;
    fingerprint = next;
    return revision;
  };
}
