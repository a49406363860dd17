import { officialRooms } from "../feed/official-rooms.ts";
import type { RoomEntry } from "../feed/plaza-rooms.ts";
import { mark } from "./elements.ts";
import type { Gallery } from "./gallery/gallery.ts";
import { discLayout, SCALE } from "./gallery/honeycomb.ts";
import { type PlazaState, reducedMotion } from "./plaza-state.ts";
import type { StartupEntryDetail, StartupHooks } from "./plaza-types.ts";
import type { Presentation } from "./presentation.ts";

export interface StartupParts {
  panel: HTMLElement;
  state: PlazaState;
  gallery: Gallery;
  presentation: Presentation;
  applyRooms(rooms: readonly RoomEntry[]): void;
}

/** How long covers that are still on their way may delay the fold. */
const COVER_WAIT_MS = 900;
/** All that the globe shows. But any limit tells it that nobody looks yet, and it reads fewer at a time. */
const WARM_COVERS = 252;

/** The rooms that the start's art shows, from its middle outward; nothing when one is missing. */
function depictedRooms(catalogue: readonly RoomEntry[]): RoomEntry[] | undefined {
  const rooms = officialRooms.flatMap(({ id }) => catalogue.find((room) => room.id === id) ?? []);
  return rooms.length === officialRooms.length ? rooms : undefined;
}

/** How a start lands on the planet: directly, or folded out of the disc that its art shows. */
export function createStartupEntry({
  panel,
  state,
  gallery,
  presentation,
  applyRooms,
}: StartupParts) {
  const { comb, planet, view, travel, fold } = gallery;
  let phase: "none" | "prepared" | "entering" = "none";
  /** A list that came meanwhile would have changed the disc under the art. */
  let held: readonly RoomEntry[] | undefined;
  let frame: number | undefined;

  /** The whole catalogue returns in the disc's place, once `tell` has told the start's owner. */
  function end(tell?: () => void) {
    if (frame !== undefined) cancelAnimationFrame(frame);
    if (phase === "none") return;
    phase = "none";
    releaseSphere();
    tell?.();
    const rooms = held ?? state.catalogue;
    held = undefined;
    applyRooms(rooms);
  }

  function releaseSphere() {
    fold.hold(false);
    planet.sphere().setUnfold(0);
  }

  function prepareStartup(): boolean {
    if (phase !== "none") return true;
    if (state.active || !presentation.open(0)) return false;
    const depicted = depictedRooms(state.catalogue);
    const rooms = depicted ?? state.catalogue;
    phase = "prepared";
    fold.hold(true);
    comb.arrange({ rooms, scale: SCALE.startup, on: rooms[0].id, lay: discLayout });
    view.select(false);
    planet.forgetRooms();
    planet.syncRooms();
    planet.sphere().setUnfold(1, 0);
    planet.setShown(true);
    mark(panel, {
      startupMapping: depicted ? "authored" : "catalog-fallback",
      startupJourney: "prepared",
    });
    return true;
  }

  function enter({ onReady, onComplete }: StartupHooks) {
    const deadline = performance.now() + COVER_WAIT_MS;
    let isReady = false;
    const ready = (detail: StartupEntryDetail) => {
      isReady = true;
      mark(panel, { startupJourney: detail.mode });
      onReady?.(detail);
    };
    const complete = (detail: StartupEntryDetail) => {
      if (phase !== "entering") return;
      if (!isReady) ready(detail);
      end(() => onComplete?.(detail));
    };
    const jump = () => {
      releaseSphere();
      const hasSphere = planet.sphere().status.available;
      comb.zoom(hasSphere ? SCALE.planet : SCALE.startup);
      view.render();
      complete({ mode: hasSphere ? "planet" : "gallery", animated: false });
    };
    const begin = () => {
      if (document.hidden || reducedMotion()) return jump();
      const { available, pendingCount } = planet.sphere().status;
      if (available && pendingCount > 0 && performance.now() < deadline)
        return void (frame = requestAnimationFrame(begin));
      fold.hold(false);
      const onEnd = (landed: boolean) =>
        complete({ mode: landed ? "planet" : "gallery", animated: landed });
      if (!fold.toPlanet(onEnd)) return jump();
      // The art goes once the fold's first frame, which equals it, has been drawn.
      frame = requestAnimationFrame(() => {
        ready({ mode: "fold", animated: true });
        view.focus();
      });
    };
    frame = requestAnimationFrame(begin);
  }

  function enterFromStartup(hooks: StartupHooks = {}): boolean {
    if (phase === "entering") return true;
    if (state.active && comb.atPlanet && phase === "none") {
      openPlanet({ animate: false });
      hooks.onReady?.({ mode: "planet", animated: false });
      hooks.onComplete?.({ mode: "planet", animated: false });
      return true;
    }
    if (!prepareStartup()) return false;
    // The departing overlay may have woken the page beneath.
    presentation.coverHost();
    phase = "entering";
    enter(hooks);
    return true;
  }

  function preparePlanet(): boolean {
    if (state.catalogue.length < 2) return false;
    planet.sphere().setPreparationBudget(WARM_COVERS);
    return state.active ? comb.atPlanet : presentation.open(0, { planet: true });
  }

  function openPlanet({ animate = true } = {}): boolean {
    planet.liftBudget();
    if (!state.active) return presentation.open(0, { planet: true });
    presentation.coverHost();
    if (phase === "entering" || fold.direction === "to-planet" || comb.atPlanet) return true;
    end();
    fold.finish({ commit: false });
    if (animate && fold.toPlanet()) return true;
    travel.halt();
    comb.arrange({ scale: SCALE.planet });
    view.select(false);
    return true;
  }

  return {
    prepareStartup,
    enterFromStartup,
    preparePlanet,
    openPlanet,
    end,
    setRooms(rooms: readonly RoomEntry[]) {
      if (phase !== "none") return void (held = rooms);
      held = undefined;
      applyRooms(rooms);
    },
  };
}
