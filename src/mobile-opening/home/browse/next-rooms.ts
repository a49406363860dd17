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
import { companyWaits } from "../room/visitor-first.ts";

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
        elements.viewport.dataset.prefetch = JSON.stringify(next);
        elements.viewport.dataset.assetCache = JSON.stringify(openingAssets.diagnostics());
        elements.musicToggle.dataset.audio = JSON.stringify(peers.music?.diagnostics);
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
    const { index, filtered, current } = state.list;
    const isWanted = token === state.load.requestId && room === current && mayFetch();
    if (!isWanted) return;
    peers.prefetch.resume();
    const policy = roomPrefetchPolicy();
    const loop = !peers.authorSpace.active;
    const next = upcomingRooms(filtered, index, policy.count, { loop });
    const time = state.lighting.displayTime;
    peers.music?.preload(next.flatMap(({ community }) => musicFor(community, time) ?? []));
    peers.prefetch.schedule(next, ops.sliderTime(), policy);
  }

  return { startPrefetch, queueRoomPrefetch };
}
