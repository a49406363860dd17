import type { Page } from "playwright";

/** Where a visitor may be, by what the page then shows. */
const PLACES = {
  room: ".phone:not(.plaza-active, .screensaver-active, [inert])",
  planet: '.plaza-active [data-level="planet"]',
  honeycomb: '.plaza-active [data-level="gallery"]',
  "element picker": ".hex-room-search",
  nearby: ".hex-nearby-panel",
  "close view": ".furniture-panel",
  "prop's controls": ".furniture-panel-controls > *",
  "question before closing": ".furniture-panel-prompt",
  card: ".npc-card",
  "card's actions": ".npc-card.is-expanded",
  companions: ".sample-companions",
  dances: ".home-dance-picker",
  dance: '[data-presence-dance*="playing"]',
  "music sheet": ".music-sheet[open]",
  comments: "#commentsDialog[open]",
  "ambient mode": ".ambient-view",
  "account shell": ".mobile-login-sheet",
  profile: ".sample-rooms",
  "author's rooms": '.phone[data-feed-scope="author"]',
  "failed room": "#retryRoom",
};

export type Place = keyof typeof PLACES;

/** All that the page shows at this moment; a visitor may be in several places at once. */
export const whereabouts = (page: Page): Promise<Place[]> =>
  page.evaluate(
    (places) =>
      Object.keys(places).filter((name) =>
        [...document.querySelectorAll(places[name as Place])].some((element) =>
          element.checkVisibility({ visibilityProperty: true }),
        ),
      ) as Place[],
    PLACES,
  );
