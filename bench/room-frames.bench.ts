import type { Page } from "playwright";
import { buildBenchSite, openOnce, openRoom } from "./bench-site.ts";
import type { Measurement } from "./compare.ts";

/** How soon a room is drawn, and how fast it turns, beside a bare viewer of the same files. */
const built = await buildBenchSite();
const site = await built.serve({ residents: false });
const { home } = built;
const bare = built.bare(site);
export const close = built.close;

/**
 * Frames follow each other at once instead of waiting for the display, and each is complete on the
 * GPU before the next begins.
 */
async function prepareTurns(page: Page): Promise<() => Promise<void>> {
  // Downloads that follow the first frame must not take part.
  await page.waitForLoadState("networkidle");
  await page.waitForTimeout(1000);
  await page.evaluate(() => {
    const scope = window as unknown as { turn?(): void; turns(count: number): void };
    const waiting: FrameRequestCallback[] = [];
    const canvas = document.querySelector("canvas")!;
    const gl = canvas.getContext("webgl2")!;
    let now = performance.now();
    window.requestAnimationFrame = (callback) => waiting.push(callback);
    scope.turn ??= () => {
      const key = new KeyboardEvent("keydown", { key: "ArrowLeft", bubbles: true });
      canvas.parentElement!.dispatchEvent(key);
    };
    scope.turns = (count) => {
      for (let i = 0; i < count; i += 1) {
        scope.turn!();
        now += 20;
        for (const callback of waiting.splice(0)) callback(now);
        gl.readPixels(0, 0, 1, 1, gl.RGBA, gl.UNSIGNED_BYTE, new Uint8Array(4));
      }
    };
  });
  return () => page.evaluate(() => (window as unknown as { turns(n: number): void }).turns(5));
}

export default [
  {
    name: "room-orbit-frame",
    atMost: 1.2,
    ours: await prepareTurns(await openRoom(site, home)),
    reference: await prepareTurns(await openRoom(site, bare)),
  },
  {
    name: "room-first-draw",
    atMost: 1.3,
    ours: () => openOnce(site, home),
    reference: () => openOnce(site, bare),
  },
] satisfies Measurement[];
