/** Where a resident starts on a sidecar's own graph. */
import type { Vector3 } from "three";
import { abortError, isAbortError } from "../../lib/abort.ts";
import { GROUNDED_NAVIGATION_VERSION } from "../grounded-navigation/artifact.ts";
import { validateNavigationArtifactShape } from "../grounded-navigation/dispatcher.ts";
import {
  HumanPlacementOccupantsUnavailable,
  isHumanPlacementOccupantsUnavailable,
} from "../legacy-human/human-placement-occupants.ts";
import { toPoint } from "../navigation/graph/polylines.ts";
import { overlaps } from "../navigation/movement-checks.ts";
import type { WalkingRoom } from "../room-model/resident-room.ts";
import type { PlacementOccupant, RoomBuildOptions } from "../room-model/room-context.ts";
import type { PublishedSpawn } from "./published-startup.ts";

type Occupants = readonly PlacementOccupant[] | null;

/** Somebody who appears keeps more distance than somebody who walks past; metres. */
const SPAWN_BODY = { radius: 0.33, height: 1.8 };
const MAX_CANDIDATES = 16;

const nearestFirst = (points: Vector3[], to: Vector3) =>
  points.sort((a, b) => a.distanceToSquared(to) - b.distanceToSquared(to));

/** Throws for a malformed sidecar. */
export function defaultPublishedStandingSeed(artifact: unknown): Vector3 | null {
  validateNavigationArtifactShape(artifact);
  const seed = toPoint(artifact.profile.seed);
  if (artifact.version === GROUNDED_NAVIGATION_VERSION) return seed;
  const { nodes, connectors, proofs } = artifact.graph;
  const endpoints = new Map([...nodes, ...connectors].map((row) => [row.point.join(), row]));
  const standing = [...endpoints.values()].filter(({ proof }) => proofs[proof].standing);
  return (
    nearestFirst(
      standing.map(({ point }) => toPoint(point)),
      seed,
    ).at(0) ?? null
  );
}

/** Null while they can't be told and needn't be. */
function readOccupants({ getOccupants, requireOccupants }: RoomBuildOptions): Occupants {
  try {
    const rows = getOccupants?.();
    if (!Array.isArray(rows)) throw new HumanPlacementOccupantsUnavailable();
    return rows;
  } catch (cause) {
    if (isAbortError(cause)) throw cause;
    if (!requireOccupants) return null;
    if (isHumanPlacementOccupantsUnavailable(cause)) throw cause;
    throw new HumanPlacementOccupantsUnavailable({ cause });
  }
}

const isFree = (point: Vector3, rows: Occupants) =>
  !rows?.some((row) => row.kind !== "pet" && overlaps(row, point, SPAWN_BODY));

function occupancyLabel(rows: Occupants, isRequired?: boolean): string {
  if (isRequired) return rows?.length ? "human-occupants-checked" : "no-additional-human-occupants";
  if (!rows) return "pet-preparation-pending";
  return rows.length ? "pets-overlap-allowed" : "no-selected-pets";
}

/** The home, or the node nearest to it on which one can stand clear of other people. */
export async function selectPublishedHumanSpawn(
  room: WalkingRoom,
  options: RoomBuildOptions = {},
): Promise<PublishedSpawn | null> {
  const { signal, requireOccupants } = options;
  const { home, graph } = room;
  if (room.isCurrent?.() === false) return null;
  let rows = readOccupants(options);
  const others = graph.nodes.map(({ point }) => point).filter((point) => !point.equals(home));
  let tried = 0;
  for (const candidate of [home, ...nearestFirst(others, home)]) {
    if (!isFree(candidate, rows)) continue;
    if (++tried > MAX_CANDIDATES) break;
    signal?.throwIfAborted();
    const prepared = await room.prepareStandingPoint?.(candidate, { signal });
    signal?.throwIfAborted();
    if (room.isCurrent?.() === false) throw abortError("Published spawn owner changed");
    rows = readOccupants(options);
    if (!isFree(candidate, rows)) continue;
    const point = room.prepareStandingPoint ? prepared : graph.destination?.(candidate);
    if (point && isFree(point, rows) && room.inspectFloor?.(point).status === "supported") {
      return { point, occupancy: occupancyLabel(rows, requireOccupants) };
    }
  }
  return null;
}
