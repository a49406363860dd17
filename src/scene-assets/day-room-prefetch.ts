import { isAbortError } from "../lib/abort.ts";
import type { SceneAssetCache } from "./scene-asset-cache.ts";

const MAX_ROOMS = 3;
const DAY_STATE = "day_open_off";

export interface DayRoom {
  manifest: string;
  model: string;
  /** URL prefix of the atlas images, ending with a slash. */
  assetBase: string;
}

export interface DayRoomsResult {
  completedRooms: number;
  failedRooms: number;
  cancelled: boolean;
}

/** Brings each room's model and day atlases to the disk; a failed room does not stop the next. */
export async function prefetchDayRooms(
  cache: Pick<SceneAssetCache, "get">,
  rooms: readonly DayRoom[],
  { mobile, signal }: { mobile: boolean; signal: AbortSignal },
): Promise<DayRoomsResult> {
  let completedRooms = 0;
  let failedRooms = 0;
  for (const room of rooms.slice(0, MAX_ROOMS)) {
    if (signal.aborted) break;
    try {
      await warmRoomFiles(cache, room, mobile, signal);
      completedRooms++;
    } catch (error) {
      if (signal.aborted || isAbortError(error)) break;
      failedRooms++;
    }
  }
  return { completedRooms, failedRooms, cancelled: signal.aborted };
}

async function warmRoomFiles(
  cache: Pick<SceneAssetCache, "get">,
  room: DayRoom,
  mobile: boolean,
  signal: AbortSignal,
): Promise<void> {
  const low = { signal, priority: "low" } as const;
  const manifest = (await cache.get(room.manifest, { ...low, kind: "json" })) as {
    states?: unknown;
    atlases?: unknown;
  } | null;
  const { states, atlases } = manifest ?? {};
  if (!Array.isArray(states) || !states.includes(DAY_STATE) || !Array.isArray(atlases)) {
    throw new Error("Room has no day lighting");
  }
  await cache.get(room.model, { ...low, kind: "blob" });
  for (const atlas of atlases) {
    if (typeof atlas !== "string" || !/^atlas_\d+$/.test(atlas)) {
      throw new Error("Room has an unknown atlas");
    }
    const file = `${room.assetBase}${mobile ? "mobile/" : ""}${DAY_STATE}_${atlas}.webp`;
    await cache.get(file, { ...low, kind: "blob" });
  }
}
