import { onPageEvent, sendPageEvent } from "../../../lib/page-events.ts";
import { reachableStorage } from "../../../lib/storage.ts";
import { currentSceneTime } from "../../ambience/scene-clock.ts";
import { openingOfflineRooms } from "../../feed/opening/opening-offline-rooms.ts";
import { createRoomRecommendations } from "../../feed/order/room-recommendations.ts";
import { listedPlazaRooms, type RoomEntry } from "../../feed/plaza-rooms.ts";
import { readPinnedRoomArtifacts, readPlazaScene } from "../../feed/plaza-scenes.ts";
import { readPlaza } from "../../feed/plaza-transport.ts";
import { createRoomPrefetch, type RoomPrefetchOptions } from "../../feed/prefetch/room-prefetch.ts";
import { fetchScene } from "../../feed/scene-records.ts";
import { copyOpeningRead } from "../../reads/opening-read.ts";
import { readResource } from "../../reads/share-client.ts";
import { parseEntry, type ShareEntry } from "../../reads/share-locator.ts";
import { openingAssets } from "../../room-files/opening-assets.ts";

let chosen: string | undefined;
let files: ReturnType<typeof createRoomPrefetch> | undefined;
/** The room that the home screen loads. */
let loading: string | undefined;

/** The room whose files are on their way already, if there is one. */
export const roomAhead = (): string | undefined => chosen;

/**
 * Ends what is on its way for another room than the home screen loads: the visitor may have gone on to one,
 * or the home screen have chosen before the list came.
 */
export function yieldToRoom({ id }: RoomEntry): void {
  loading = id;
  if (id !== chosen) files?.cancel();
}

/**
 * Fetches the files of the room that the visit opens with while the start-up still has the page. The
 * home screen finds them there, or does without.
 */
export async function fetchFirstRoom(): Promise<void> {
  const answer = await copyOpeningRead();
  if (!answer) return;
  const fetchImpl = async () => answer;
  const link = parseEntry(location.search, location.hash);
  if (link) return prefetch(linkedRoom(link), () => readLinkedScene(link, fetchImpl));
  const { items } = await readPlaza("/space-plaza/list", { fetchImpl });
  const first = new URLSearchParams(location.search).get("room") ?? chooseOfficialRoom();
  const room = listedPlazaRooms(items as unknown[]).find(({ id }) => id === first);
  if (room) prefetch(room, readPlazaScene);
}

function prefetch(room: RoomEntry, readScene: RoomPrefetchOptions["readScene"]): void {
  if (loading !== undefined && loading !== room.id) return;
  chosen = room.id;
  files = createRoomPrefetch({ assets: openingAssets, readResource, readScene, delayMs: 0 });
  files.schedule([room], currentSceneTime().position);
}

/** The catalogue shows the official rooms first, in the viewer's own order. */
function chooseOfficialRoom(): string | undefined {
  const recommendations = createRoomRecommendations({ storage: reachableStorage() });
  const stopHearing = onPageEvent("marquil:recommendation-scope", (detail) => {
    recommendations.setScope(detail?.scope);
  });
  sendPageEvent("marquil:recommendation-scope-request");
  stopHearing();
  return recommendations.order(openingOfflineRooms())[0]?.id;
}

/** Of the kind whose scene is read by its id alone. */
const linkedRoom = ({ id }: ShareEntry): RoomEntry => ({
  id,
  title: "",
  source: { kind: "catalog", id },
});

async function readLinkedScene(link: ShareEntry, fetchImpl: typeof fetch) {
  const scene = await fetchScene(link, { fetchImpl });
  if (scene.state !== "ready") return scene;
  return { ...scene, ...(await readPinnedRoomArtifacts(scene.result)) };
}
