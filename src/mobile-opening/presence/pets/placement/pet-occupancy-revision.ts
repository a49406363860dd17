import type { PetOccupant } from "../../../../lib/game/pets/squad/pet-placement-occupancy.ts";
import { unnoticed } from "../../diagnostics/presence-tasks.ts";

export interface OccupancyReading {
  status?: "pending";
  occupants?: readonly PetOccupant[];
}

interface OccupancyRevisionOptions {
  /** Values that count by identity. */
  getOwner(): readonly unknown[];
  /** May throw. */
  read(): OccupancyReading;
  now?(): number;
  intervalMs?: number;
}

const LEAST_INTERVAL_MS = 200;

function rowOf({ id, reserved, position: { x, y, z }, radius, minY, maxY }: PetOccupant) {
  const numbers = [x, y, z, radius, minY, maxY];
  const isSound = numbers.every(Number.isFinite) && radius >= 0 && maxY >= minY;
  return isSound ? JSON.stringify([id, reserved, ...numbers]) : undefined;
}

function fingerprintOf({ status, occupants }: OccupancyReading = {}): string {
  if (status === "pending") return status;
  const rows = occupants?.map(rowOf);
  if (!rows?.every(Boolean)) return "unknown";
  return rows.length ? `ready:${rows.sort().join("|")}` : "empty";
}

/** Nobody may ask again for a long time, and the owner's room must not stay until then. */
const heldWeakly = (part: unknown) =>
  typeof part === "object" && part ? new WeakRef(part) : { deref: () => part };

/** A number that grows when the pets have moved: a hint that a refused place may be free by now. */
export function createPetOccupancyRevision({
  getOwner,
  read,
  now = () => performance.now(),
  intervalMs,
}: OccupancyRevisionOptions): () => number {
  const interval = Math.max(LEAST_INTERVAL_MS, intervalMs || 0);
  let last: { owner: { deref(): unknown }[]; fingerprint: string; at: number } | undefined;
  let revision = 0;
  return () => {
    const [owner, at] = [[...getOwner()], now()];
    const isSame =
      last?.owner.length === owner.length &&
      last.owner.every((part, index) => part.deref() === owner[index]);
    if (last && isSame && at >= last.at && at - last.at < interval) return revision;
    const fingerprint = fingerprintOf(unnoticed(read));
    if (!isSame || fingerprint !== last?.fingerprint) revision += 1;
    last = { owner: owner.map(heldWeakly), fingerprint, at };
    return revision;
  };
}
