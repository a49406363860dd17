import type { RoomEntry } from "../feed/plaza-rooms.ts";
import { matchesElements, normalizeElementSelection } from "../feed/room-elements.ts";
import { mark } from "./elements.ts";
import type { Gallery } from "./gallery/gallery.ts";
import { SCALE } from "./gallery/honeycomb.ts";
import type { PlazaElements } from "./gallery/panel.ts";
import { keepQuiet, type PlazaState } from "./plaza-state.ts";
import type { ElementSelection } from "./plaza-types.ts";

export interface RoomFilterParts {
  elements: PlazaElements;
  state: PlazaState;
  gallery: Gallery;
  /** The rooms in the honeycomb have changed. */
  onArranged(): void;
  onFilterChange?(selection: ElementSelection): void;
}

/** Decides which rooms of the catalogue lie in the honeycomb. */
export function createRoomFilter({
  elements,
  state,
  gallery,
  onArranged,
  onFilterChange,
}: RoomFilterParts) {
  const { comb, view, travel, fold, navigator } = gallery;
  const matching = (rooms: readonly RoomEntry[]) =>
    rooms.filter((room) => matchesElements(room, state.selection));

  function arrange(rooms: RoomEntry[], scale: number, on?: string) {
    const empty = rooms.length === 0;
    comb.arrange({ rooms, scale: empty ? SCALE.gallery : scale, on });
    mark(elements.panel, { element: state.selection.join() || "all", empty });
    elements.empty.hidden = !empty;
    elements.select.disabled = elements.card.enter.disabled = empty;
    onArranged();
    view.select(comb.selected || rooms.length === 1);
  }

  function setFilter(selection: ElementSelection, far = false) {
    fold.forget({ commit: false });
    if (state.entering) return;
    travel.halt();
    view.say("");
    const ids = normalizeElementSelection(selection);
    // The host repeats the tags after each new list; that must not pull a visitor off the planet.
    const isRepeated = state.active && comb.atPlanet && ids.join() === state.selection.join();
    const scale = isRepeated ? comb.scale : SCALE.gallery;
    state.selection = ids;
    arrange(matching(state.catalogue), far ? SCALE.planet : scale);
    onFilterChange?.(ids.length > 1 ? [...ids] : (ids[0] ?? "all"));
    if (!far) return;
    // A tag chosen during the last tag's fold gets its own.
    keepQuiet(state, -Infinity);
    navigator.overview();
  }

  return {
    setFilter,
    /** Clears the tags when they hide this room. */
    uncover(id: string | undefined) {
      if (comb.cellOf(id) < 0) setFilter("all");
    },
    /** The level, the tags and the room under the frame stay. */
    setRooms(rooms: readonly RoomEntry[]) {
      fold.forget({ commit: true });
      travel.halt();
      state.catalogue = [...rooms];
      const shown = matching(rooms);
      // The planet has no frame, and the flat disc that may stand in for it belongs in the middle.
      arrange(shown, comb.scale, comb.atPlanet && !comb.selected ? shown[0]?.id : undefined);
    },
    /** Replaces one room's record or appends it; all other rooms keep their cells. */
    putRoom(room: RoomEntry) {
      const put = (rooms: readonly RoomEntry[]) =>
        rooms.some(({ id }) => id === room.id)
          ? rooms.map((other) => (other.id === room.id ? room : other))
          : [...rooms, room];
      fold.forget({ commit: true });
      travel.stop();
      state.catalogue = put(state.catalogue);
      arrange(matching(put(comb.rooms)), comb.scale);
    },
  };
}

export type RoomFilter = ReturnType<typeof createRoomFilter>;
