import { onPageEvent } from "../../lib/page-events.ts";
import { observeSocial, socialId } from "../social/social-observation.ts";
import { cellsInView } from "./gallery/hex-geometry.ts";
import type { Honeycomb } from "./gallery/honeycomb.ts";
import type { PlazaElements } from "./gallery/panel.ts";
import { beginPlazaJourney, type PlazaJourney } from "./plaza-journey.ts";
import type { PlazaState } from "./plaza-state.ts";

export interface ObservationParts {
  elements: PlazaElements;
  state: PlazaState;
  comb: Honeycomb;
  isPickerOpen(): boolean;
  signal: AbortSignal;
}

const PANEL_ATTRIBUTES = ["data-mode", "data-nearby-open", "data-search-open", "hidden", "inert"];

/** What the visitor can really see of the plaza; it reads styles and layout. */
function measureForeground({
  elements: { panel, card },
  state,
  comb,
  isPickerOpen,
}: ObservationParts) {
  const isOpen =
    state.active &&
    !(panel.hidden || document.hidden || state.entering || state.searching || isPickerOpen()) &&
    !panel.closest("[inert]") &&
    !document.querySelector("dialog[open]") &&
    Number(getComputedStyle(panel).opacity) > 0.94;
  if (!isOpen) return { owner: "hex", visible: 0 };
  const level = comb.atPlanet ? "planet" : "grid";
  const surface = panel.dataset.nearbyOpen === "true" ? "nearby" : level;
  const room = surface === "grid" && comb.selected ? comb.nearestRoom : undefined;
  const isRead =
    room && card.root.getClientRects().length > 0 && card.title.textContent === room.title;
  const plaza_id = `discovery-${panel.dataset.discoveryMode || "all"}`;
  return { owner: "hex", visible: 1, plaza_id, surface, ...(isRead && { share_id: room.id }) };
}

/** Tells the usage statistics what of the plaza is on screen, and how a stay in it goes. */
export function createPlazaObservations(parts: ObservationParts) {
  const { elements, state, comb, signal } = parts;
  const { panel } = elements;
  let lastKey = "";
  let lastRecord = "";
  let browse: PlazaJourney | undefined;
  /** From the way into a room until the visitor is back. */
  let detail: PlazaJourney | undefined;
  let grid = { viewId: "", seen: new Set<string>() };

  function reportForeground(force = false) {
    const { mode, discoveryMode, nearbyOpen } = panel.dataset;
    const flags = [state.active, state.entering, state.searching, panel.hidden, document.hidden];
    const key = [
      ...flags,
      mode,
      discoveryMode,
      nearbyOpen,
      comb.atPlanet,
      comb.selected,
      comb.nearestRoom?.id,
    ].join("|");
    if (!force && key === lastKey) return;
    lastKey = key;
    try {
      const record = measureForeground(parts);
      if (force || JSON.stringify(record) !== lastRecord) observeSocial("plaza_foreground", record);
      lastRecord = JSON.stringify(record);
    } catch {
      // Statistics never disturb the plaza.
    }
  }

  /** Each room once a stay, when the honeycomb rests with it on screen. */
  function reportTiles() {
    const rests = comb.motion.phase === "idle" && panel.dataset.flying !== "true" && !state.folding;
    if (!state.active || !grid.viewId || comb.atPlanet || !rests) return;
    for (const { index } of cellsInView(comb.layout, comb.motion.offset, 0)) {
      const { id } = comb.rooms[index];
      if (grid.seen.has(id)) continue;
      grid.seen.add(id);
      observeSocial("plaza_tile_impression", {
        view_id: grid.viewId,
        share_id: id,
        position: index,
      });
    }
  }

  const force = () => reportForeground(true);
  const changes = new MutationObserver(force);
  changes.observe(panel, { attributeFilter: PANEL_ATTRIBUTES });
  /** A closed plaza has nothing to say about the rest of the page. */
  const covers = new MutationObserver(() => state.active && force());
  covers.observe(document.body, { subtree: true, attributeFilter: ["open", "inert"] });
  panel.addEventListener("transitionend", ({ target }) => target === panel && force());
  document.addEventListener("visibilitychange", force, { signal });
  onPageEvent("tolvane:social-current-probe", force, { signal });

  return {
    rendered() {
      reportForeground();
      reportTiles();
    },
    opened() {
      detail?.mark("exit", "returned");
      browse = beginPlazaJourney("browse", "plaza_grid");
      browse.mark("shown");
      grid = { viewId: socialId(), seen: new Set() };
      observeSocial("space_foreground", { visible: 0 });
    },
    entryBegun() {
      detail?.cancel();
      detail = beginPlazaJourney("detail", "plaza_grid");
    },
    entered() {
      detail?.mark("shown");
      browse?.mark("exit", "entered");
    },
    returned: () => browse?.mark("exit", "returned"),
    closed() {
      browse?.cancel();
      reportForeground();
    },
    destroy() {
      changes.disconnect();
      covers.disconnect();
      browse?.cancel();
      detail?.cancel();
      observeSocial("plaza_foreground", { owner: "hex", visible: 0, reason: "closed" });
    },
  };
}
