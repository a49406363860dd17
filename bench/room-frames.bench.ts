import { mkdtemp, rm, writeFile } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join, resolve } from "node:path";
import type { Page } from "playwright";
import { buildSite } from "../build/build-site.ts";
import { bundleInlineModule, repository } from "../build/bundle.ts";
import { generateWorld } from "../sample-world/generate.ts";
import { openBuiltSite } from "../tests/harness/built-site.ts";
import type { Measurement } from "./compare.ts";

/** How soon a room is drawn, and how fast it turns, beside a bare viewer of the same files. */
const folder = await mkdtemp(join(tmpdir(), "bench-"));
const worldDir = process.env.BENCH_WORLD ?? resolve(repository, ".cache/world");
const siteDir = join(folder, "site");
const world = await generateWorld({ outDir: worldDir });
await buildSite({ outDir: siteDir });
const viewer = await bundleInlineModule("bench/plain-viewer.ts", "", {});
await writeFile(
  join(siteDir, "plain-viewer.html"),
  `<!doctype html><body><script type="module">${viewer}</script></body>`,
);
const site = await openBuiltSite({ siteDir, worldDir, residents: false });

const [row] = world.rows;
const root = site.origins.cnModelStore + world.rooms[0].root;
const home = `/app/?room=${row.public_share_id}`;
const bare = `/plain-viewer.html?root=${root}`;

async function open(path: string): Promise<Page> {
  const page = await site.visit(path);
  await page.locator('[data-load-state="ready"]').waitFor();
  return page;
}

async function openOnce(path: string): Promise<void> {
  const page = await open(path);
  await page.context().close();
}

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
    ours: await prepareTurns(await open(home)),
    reference: await prepareTurns(await open(bare)),
  },
  {
    name: "room-first-draw",
    atMost: 1.3,
    ours: () => openOnce(home),
    reference: () => openOnce(bare),
  },
] satisfies Measurement[];

export async function close(): Promise<void> {
  await site.close();
  await rm(folder, { recursive: true });
}
