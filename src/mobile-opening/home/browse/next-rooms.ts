import { unlessAborted } from "../../../lib/abort.ts";
import { musicFor } from "../../ambience/sound/scene-music.ts";
import { type CatalogRoom, readCatalogScene } from "../../feed/catalog-client.ts";
import type { RoomEntry } from "../../feed/plaza-rooms.ts";
import { readPlazaScene } from "../../feed/plaza-scenes.ts";
import {
  createRoomPrefetch,
  roomPrefetchPolicy,
  upcomingRooms,
} from "../../feed/prefetch/room-prefetch.ts";
import { readResource } from "../../reads/share-client.ts";
import { openingAssets } from "../../room-files/opening-assets.ts";
import { roomPrefetchIdle } from "../guards.ts";
import type { Home } from "../home.ts";
import type { RoomListOperations } from "../operations.ts";
import { companyWaits, isThinLine } from "../room/visitor-first.ts";

/** Fetches what the next rooms will need, while the visitor does nothing. */
export function createNextRooms(
  home: Home<"time-panel" | "presence-host">,
): Pick<RoomListOperations, "startPrefetch" | "queueRoomPrefetch"> {
  const { elements, peers, ops, state } = home;

  const mayFetch = () => roomPrefetchIdle(home) && !companyWaits(home);

  function startPrefetch() {
    peers.prefetch = createRoomPrefetch({
      assets: openingAssets,
      readResource,
      canRun: mayFetch,
      readScene: (source, options) =>
        source.kind === "plaza"
          ? readPlazaScene(source, options)
          : readCatalogScene(source as CatalogRoom["source"], options),
      async prepareCompanions(room, options) {
        const presence = await unlessAborted(ops.presenceReady(), options.signal);
        return (await presence?.prefetchNext(room, options)) ?? { status: "skipped", bytes: 0 };
      },
      onState(next) {
        const { completed, partial, skipped, failed } = next;
        elements.viewport.dataset.prefetch = JSON.stringify(next);
        elements.viewport.dataset.assetCache = JSON.stringify(openingAssets.diagnostics());
        elements.musicToggle.dataset.audio = JSON.stringify(peers.music?.diagnostics);
        const settled = [...completed, ...partial, ...skipped, ...failed];
        if (isThinLine() && mayFetch() && findNext().every(({ id }) => settled.includes(id)))
          preloadSongs();
      },
    });
    yieldToInput();
  }

  /** Downloads stop while a finger or key is down. */
  function yieldToInput() {
    const listen = (types: string[], listener: () => void) => {
      for (const type of types)
        document.addEventListener(type, listener, { capture: true, passive: true });
    };
    const pause = () => peers.prefetch.pause();
    const resume = () => {
      peers.prefetch.resume();
      queueRoomPrefetch(state.load.requestId, state.list.current);
    };
    listen(["pointerdown", "keydown"], pause);
    listen(["pointerup", "pointercancel", "keyup"], resume);
    listen(["wheel"], () => {
      pause();
      resume();
    });
  }

  function queueRoomPrefetch(token: number, room: RoomEntry | undefined) {
    const isWanted = token === state.load.requestId && room === state.list.current && mayFetch();
    if (!isWanted) return;
    peers.prefetch.resume();
    if (!isThinLine()) preloadSongs();
    peers.prefetch.schedule(findNext(), ops.sliderTime(), roomPrefetchPolicy());
  }

  function findNext(): RoomEntry[] {
    const { index, filtered } = state.list;
    const loop = !peers.authorSpace.active;
    return upcomingRooms(filtered, index, roomPrefetchPolicy().count, { loop });
  }

  /** On a thin line they come after the rooms. */
  function preloadSongs() {
    const time = state.lighting.displayTime;
    peers.music?.preload(findNext().flatMap(({ community }) => musicFor(community, time) ?? []));
  }

  return { startPrefetch, queueRoomPrefetch };
}
