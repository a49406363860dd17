import { MIB } from "../../../lib/bytes.ts";
import { nearestLight } from "../../../lib/lights.ts";
import type { BakedRoomManifest } from "../../room-files/room-manifest.ts";
import type { SceneResult } from "../../room-files/scene-result.ts";
import { lightingStops } from "../../scene/light/lighting-stops.ts";
import { isPublicationId, type RoomEntry, type RoomSource } from "../plaza-rooms.ts";
import { availableStates } from "../scene-records.ts";

/** The window never reaches further than this. */
export const MAX_ROOMS = 2;

export type PrefetchPolicy = {
  /** Rooms to warm. */
  count: number;
  /** Bytes to download for them together. */
  maxBytes: number;
};

type DeviceReport = {
  onLine?: boolean;
  /** GB. */
  deviceMemory?: number;
  connection?: { saveData?: boolean; effectiveType?: string };
};

/** How much to prefetch on this device and network; what the platform doesn't report is no limit. */
export function roomPrefetchPolicy(
  device: DeviceReport = globalThis.navigator ?? {},
): PrefetchPolicy {
  const { onLine, deviceMemory: memory = 0, connection } = device;
  const network = connection?.effectiveType;
  if (onLine === false || connection?.saveData || network === "2g" || network === "slow-2g")
    return { count: 0, maxBytes: 0 };
  if ((memory > 0 && memory <= 4) || network === "3g") return { count: 1, maxBytes: 16 * MIB };
  const high = memory >= 8 && network === "4g";
  return { count: MAX_ROOMS, maxBytes: (high ? 48 : 32) * MIB };
}

/** The rooms that a visitor reaches next from `index`. */
export function upcomingRooms<Room extends Pick<RoomEntry, "id">>(
  rooms: readonly Room[],
  index: number,
  count = MAX_ROOMS,
  { loop = true }: { loop?: boolean } = {},
): Room[] {
  const found: Room[] = [];
  const taken = new Set([rooms[index]?.id]);
  for (let step = 1; step < rooms.length && found.length < Math.min(MAX_ROOMS, count); step++) {
    const position = index + step;
    if (position >= rooms.length && !loop) break;
    const room = rooms[position % rooms.length];
    if (!room?.id || taken.has(room.id)) continue;
    taken.add(room.id);
    found.push(room);
  }
  return found;
}

/** The lighting state that a room opens with at a position of the time slider, 0 to 2. */
export function initialLightingState(
  manifest: Pick<BakedRoomManifest, "states">,
  result: Pick<SceneResult, "states"> | null | undefined,
  position: number,
): string | undefined {
  const states = lightingStops(availableStates(manifest, result)).map(({ state }) => state);
  const period = nearestLight(position);
  return states.find((state) => state.split("_", 1)[0] === period) ?? states[0];
}

/**
 * Where a room's scene is read from ahead of time. A shared room takes the way of its public detail;
 * the answer that its link once gave is never used again.
 */
export function prefetchSource({ id, source, publicationId }: RoomEntry): RoomSource | undefined {
  if (source?.kind === "plaza" || source?.kind === "catalog") return source;
  const published = source?.kind === "ruskel_tool" && source.id === id;
  return published && isPublicationId(publicationId)
    ? { kind: "plaza", id, publicationId }
    : undefined;
}
