import { mark } from "../elements.ts";
import { createLocationFeed, publicSnapshot } from "../places/location-feed.ts";
import { canMeasureDistance } from "../places/location-presentation.ts";
import { inputLocked } from "../plaza-state.ts";
import type { HexPlazaOptions } from "../plaza-types.ts";
import type { Presentation } from "../presentation.ts";
import { createElementPicker } from "../search/element-picker.ts";
import { createPlazaSearch } from "../search/plaza-search.ts";
import { createDice, type DiceParts } from "./dice.ts";
import { createNearby } from "./nearby.ts";

export interface DiscoveryParts extends Omit<DiceParts, "options" | "onLocated"> {
  options: HexPlazaOptions;
  presentation: Presentation;
}

/** The ways to a room besides dragging: tags, search, dice and people nearby, and the rooms' distances. */
export function createDiscovery(parts: DiscoveryParts) {
  const { options, elements, state, gallery, filter, presentation } = parts;
  const { panel } = elements;
  const { comb, view, fold } = gallery;
  const getRooms = () => state.catalogue;
  const isBusy = () => !state.active || state.entering || inputLocked(state);
  let measuredId: string | undefined;

  const places = createLocationFeed({
    getRooms,
    getPriorityIds: () => (panel.dataset.selectedRoom ? [panel.dataset.selectedRoom] : []),
    includeDistance: () => true,
    onChange: view.refreshText,
  });

  const picker = createElementPicker({
    host: panel,
    getRooms,
    getSelected: () => state.selection,
    onSelect: (ids) => filter.setFilter(ids, comb.atPlanet),
    isBusy: () => state.entering,
  });

  const search = createPlazaSearch({
    host: panel,
    trigger: elements.search,
    getRooms,
    isBusy,
    onOpenChange(open) {
      state.searching = open;
      mark(panel, { searchOpen: open });
      if (open) {
        picker.close();
        presentation.pause();
      } else if (state.active && !document.hidden) view.render();
    },
    onChoose({ id }) {
      filter.uncover(id);
      fold.focusRoom(id);
    },
  });

  const dice = createDice({ ...parts, onLocated: places.invalidate });

  function bookmark() {
    const { scale, nearestRoom } = comb;
    const on = nearestRoom?.id ?? "";
    return () => {
      if (!state.active && !presentation.open(on)) return false;
      comb.arrange({ scale, on });
      view.select(comb.selected && !comb.atPlanet);
      return true;
    };
  }

  const { onNearby, onNearbyPerson } = options;
  const nearby = createNearby({
    panel,
    trigger: elements.nearby,
    isBusy,
    onOpenChange: view.render,
    bookmark,
    onNearby,
    onNearbyPerson,
  });
  elements.adjust.addEventListener("click", picker.open);

  function close() {
    dice.cancelRequest();
    nearby.close();
    search.close({ restoreFocus: false });
    picker.close();
  }

  return {
    picker,
    dice,
    nearby,
    close,
    catalogueReplaced() {
      dice.cancelRequest();
      search.refresh();
      places.invalidate();
    },
    /** One read names only fifty rooms, so a selected one may still lack its distance. */
    measureSelected() {
      const room = comb.nearestRoom;
      if (!room || room.id === measuredId || !comb.selected || comb.motion.phase !== "idle") return;
      measuredId = room.id;
      const place = room.community?.location;
      if (canMeasureDistance(place) && place?.viewer_country === undefined) places.refresh();
    },
    forgetAccount() {
      places.invalidate();
      for (const { community } of state.catalogue) {
        if (community) community.location = publicSnapshot(community.location);
      }
      view.refreshText();
      dice.forgetAccount();
      nearby.forgetAccount();
    },
    destroy() {
      close();
      places.dispose();
      search.destroy();
      picker.destroy();
    },
  };
}
