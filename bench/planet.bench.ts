import { mkdtemp, rm, writeFile } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join, resolve } from "node:path";
import { bundleClassic, repository } from "../build/bundle.ts";
import { generateWorld } from "../sample-world/generate.ts";
import { openBuiltSite } from "../tests/harness/built-site.ts";
import type { Measurement } from "./compare.ts";
import type {} from "./planet.page.ts";

/** How fast the planet spins: beside one bare textured sphere of its size, and as it fills up. */
const worldDir = process.env.BENCH_WORLD ?? resolve(repository, ".cache/world");
await generateWorld({ outDir: worldDir });
const siteDir = await mkdtemp(join(tmpdir(), "bench-"));
await writeFile(join(siteDir, "planet.js"), await bundleClassic("bench/planet.page.ts", {}));
await writeFile(
  join(siteDir, "planet.html"),
  `<!doctype html><meta charset="utf-8"><meta name="viewport" content="width=device-width">
  <body style="position:fixed;inset:0;margin:0"><script src="planet.js"></script></body>`,
);
const site = await openBuiltSite({ siteDir, worldDir, rows: 300 });
const covers = site.world.rows.map(({ cover_url }) => cover_url!.replace("{{light}}", "day"));

async function spinning(kind: "planet" | "bare", rooms: number) {
  const page = await site.visit("/planet.html", { onPlanet: true });
  const order = [kind, covers.slice(0, rooms)] as const;
  await page.evaluate(([kind, covers]) => planetBench.open(kind, covers), order);
  return () => page.evaluate(() => planetBench.spin(10));
}

const full = await spinning("planet", 300);

export default [
  { name: "planet-frame", atMost: 1.5, ours: full, reference: await spinning("bare", 300) },
  { name: "planet-rooms", atMost: 1.1, ours: full, reference: await spinning("planet", 60) },
] satisfies Measurement[];

export async function close(): Promise<void> {
  await site.close();
  await rm(siteDir, { recursive: true });
}
