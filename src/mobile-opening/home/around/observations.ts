import { onPageEvent } from "../../../lib/page-events.ts";
import { createRoomExposure } from "../../feed/order/room-exposure.ts";
import type { RoomEntry } from "../../feed/plaza-rooms.ts";
import {
  currentRoomReady,
  pageVisible,
  panelActive,
  plazaActive,
  roomExposed,
  roomInForeground,
  roomInteractive,
} from "../guards.ts";
import type { Home } from "../home.ts";
import type { ObservationOperations } from "../operations.ts";
import { createOpeningReadySource } from "./ready-source.ts";

/** One visit to a room, from the start of its load. */
interface Visit {
  room: RoomEntry;
  token: number;
  id: string;
  /** Milliseconds on the page's monotonic clock. */
  start: number;
  /** A room loaded beneath the plaza counts as entered only once the plaza shows it. */
  isResultDue: boolean;
}

/** Tells the sink of usage observations what the visitor really has in front of them. */
export function createObservations(home: Home): ObservationOperations {
  const { elements, make, peers, state } = home;
  const { phone, viewport, dialog, commentsDialog } = elements;
  let visit: Visit | undefined;

  function observe(name: string, properties: Record<string, unknown>) {
    const source = name === "space_foreground" ? { source_surface: "opening" } : {};
    make.observeSocial(name, { ...properties, ...source });
  }

  function socialRoom({ id, publicationId }: RoomEntry) {
    return {
      share_id: id,
      ...(publicationId ? { publication_id: publicationId } : {}),
      entry_source: state.list.socialEntry,
      presentation_mode: "opening",
    };
  }

  // Visits

  function beginVisit(room: RoomEntry, token: number) {
    const begun: Visit = {
      room,
      token,
      id: make.socialId(),
      start: performance.now(),
      isResultDue: false,
    };
    visit = begun;
    if (begun.id) observe("space_enter_requested", { ...socialRoom(room), visit_id: begun.id });
    return { end: (failure?: "failed" | "canceled") => endVisit(begun, failure) };
  }

  function endVisit(ended: Visit, failure?: "failed" | "canceled") {
    if (!ended.id || ended.room !== state.list.current) return;
    const isPresented =
      currentRoomReady(home) &&
      viewport.dataset.entryLoadStatus === "ready" &&
      !panelActive(home) &&
      pageVisible();
    if (isPresented && plazaActive(home)) ended.isResultDue = true;
    else reportEntry(ended, failure ?? (isPresented ? "presented" : "unknown"));
  }

  function reportEntry({ room, id, start }: Visit, outcome: string) {
    observe("space_enter_result", {
      ...socialRoom(room),
      visit_id: id,
      outcome,
      ...(outcome === "failed" ? { error_code: "load_failed" } : {}),
      duration_ms: Math.max(0, Math.floor(performance.now() - start)),
    });
  }

  // The foreground

  function startObservations() {
    onPageEvent("tolvane:social-current-probe", socialForeground);
  }

  function socialForeground() {
    const room = state.list.current;
    const isShown = room !== undefined && roomInForeground(home);
    observe("home_foreground", { visible: pageVisible() && !panelActive(home) ? 1 : 0 });
    const plaza = { owner: "feed", visible: isShown ? 1 : 0 };
    if (!isShown) {
      observe("plaza_foreground", plaza);
      return observe("space_foreground", { visible: 0 });
    }
    const place = { plaza_id: "discovery-feed", surface: "feed", share_id: room.id };
    observe("plaza_foreground", { ...plaza, ...place });
    const own = visit?.room === room && visit.token === state.load.requestId ? visit : undefined;
    if (own?.isResultDue) {
      own.isResultDue = false;
      reportEntry(own, "presented");
    }
    const source = own?.id ? { source_visit: own.id } : {};
    observe("space_foreground", { ...socialRoom(room), ...source, visible: 1 });
  }

  function startExposure() {
    const exposure = createRoomExposure({
      getRoom: () => state.list.current,
      isEligible: () => roomExposed(home),
      record(room) {
        peers.recommendations?.record(room);
        viewport.dataset.recommendationLastSeen = room.id;
      },
    });
    peers.exposure = exposure;
    const update = () => {
      exposure.refresh();
      socialForeground();
    };
    const stopWatching = watchCovers(update);
    document.addEventListener("visibilitychange", update);
    window.addEventListener("pageshow", () => exposure.refresh());
    window.addEventListener("pagehide", ({ persisted }) => {
      exposure.reset();
      if (persisted) return;
      exposure.dispose();
      stopWatching();
    });
  }

  /** Everything that can come between the visitor and the room. */
  function watchCovers(update: () => void): () => void {
    const observer = new MutationObserver(update);
    const layers = new MutationObserver(update);
    layers.observe(phone, { childList: true });
    observer.observe(viewport, {
      attributeFilter: ["data-load-state", "data-entry-load-status"],
    });
    observer.observe(phone, { attributeFilter: ["inert", "open", "hidden"], subtree: true });
    const mineView = document.querySelector("#mineView");
    for (const cover of [dialog, commentsDialog, mineView])
      if (cover) observer.observe(cover, { attributeFilter: ["open", "hidden"] });
    return () => {
      observer.disconnect();
      layers.disconnect();
    };
  }

  function startReadyObservation() {
    peers.readySource = createOpeningReadySource({
      target: window,
      document,
      surface: viewport,
      phone,
      Observer: MutationObserver,
      repeat: true,
      isInteractive: () => roomInteractive(home),
    });
  }

  return {
    startObservations,
    startExposure,
    startReadyObservation,
    observe,
    socialForeground,
    beginVisit,
  };
}
