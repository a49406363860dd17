import type { Page } from "playwright";
import type { createRoomPresenceGroup } from "../../src/mobile-opening/presence/room-presence-group.ts";
import type { TestSite, VisitOptions } from "./built-site.ts";

declare global {
  interface Window {
    /** The hosts of a page that `visitAdaptive` opened. */
    presence: ReturnType<typeof createRoomPresenceGroup>;
    /** What the soundscape was told that the resident does. */
    heardModes: Set<string | undefined>;
  }
}

const ADAPTIVE_HOST = `
  import { createRoomPresenceGroup as real } from "./room-presence-delivery.js?real";
  export * from "./room-presence-delivery.js?real";
  window.heardModes = new Set();
  export function createRoomPresenceGroup(options) {
    const onSoundFrame = (frame) => {
      heardModes.add(frame?.mode);
      options.onSoundFrame(frame);
    };
    return (window.presence = real({ ...options, onSoundFrame, humanAlgorithm: "adaptive" }));
  }`;

/** The page has no switch for the engine, so the module by which the home makes its hosts is wrapped. */
export async function visitAdaptive(
  site: TestSite,
  room: string,
  options?: VisitOptions,
): Promise<Page> {
  const page = await site.visit(`/app/?room=${room}`, {
    savesData: true,
    ...options,
    before: (tab) =>
      tab.route(/\/room-presence-delivery\.js$/, (route) =>
        route.fulfill({ contentType: "text/javascript", body: ADAPTIVE_HOST }),
      ),
  });
  const adaptive = '#viewport[data-presence-human-algorithm="adaptive"]';
  await page
    .locator(`${adaptive}[data-presence-seat][data-presence-animating="true"]`)
    .waitFor({ timeout: 180_000 });
  return page;
}
