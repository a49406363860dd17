import { expect } from "vitest";
import type { createRoomPresenceGroup } from "../../src/mobile-opening/presence/room-presence-group.ts";
import type { TestSite } from "./built-site.ts";
import { driveFrames } from "./driven-frames.ts";

declare global {
  interface Window {
    /** The hosts of a page that `visitAdaptive` opened. */
    presence: ReturnType<typeof createRoomPresenceGroup>;
    /** What the soundscape was told that the resident does. */
    heardModes: Set<string | undefined>;
  }
}

const adaptiveHost = (address: string) => `
  import { createRoomPresenceGroup as real } from "${address}?real";
  export * from "${address}?real";
  window.heardModes = new Set();
  export function createRoomPresenceGroup(options) {
    const onSoundFrame = (frame) => {
      heardModes.add(frame?.mode);
      options.onSoundFrame(frame);
    };
    return (window.presence = real({ ...options, onSoundFrame, humanAlgorithm: "adaptive" }));
  }`;

/**
 * The page has no switch for the engine, so the module by which the home makes its hosts is wrapped. The
 * frames are driven from the start: a room that is drawn in software all the while triples the time that its
 * resident needs, and after 45 s the page shows the room without.
 */
export async function visitAdaptive(site: TestSite, room: string) {
  const page = await site.visit(`/app/?room=${room}`, {
    savesData: true,
    before: (tab) =>
      tab.route(/\/room-presence-delivery-[\w-]+\.js$/, (route) =>
        route.fulfill({
          contentType: "text/javascript",
          body: adaptiveHost(route.request().url()),
        }),
      ),
  });
  await page.locator("#viewport canvas").waitFor({ state: "attached" });
  const frames = await driveFrames(page);
  const adaptive = '#viewport[data-presence-human-algorithm="adaptive"]';
  const resident = page.locator(`${adaptive}[data-presence-seat][data-presence-animating="true"]`);
  await expect
    .poll(() => frames.play(15).then(() => resident.count()), { timeout: 180_000 })
    .toBe(1);
  return { page, frames };
}
