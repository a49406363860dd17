import { mkdtemp, rm, writeFile } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join, resolve } from "node:path";
import { bundleClassic, repository } from "../build/bundle.ts";
import { generateWorld } from "../sample-world/generate.ts";
import { openBuiltSite } from "../tests/harness/built-site.ts";
import { type BenchLine, median } from "./compare.ts";
import { phoneStopwatch } from "./phone-time.ts";
import type {} from "./planet.page.ts";

/** What the spinning planet asks of the main thread as it fills up. */
const worldDir = resolve(repository, ".cache/world");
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

/** What answers tells how long forty frames take. */
async function spinning(rooms: number) {
  const page = await site.visit("/planet.html", { onPlanet: true });
  await page.evaluate((covers) => planetBench.open(covers), covers.slice(0, rooms));
  const time = await phoneStopwatch(page);
  return () => time(() => page.evaluate(() => planetBench.spin(40)));
}

async function roomsRatio(): Promise<number> {
  const [full, small] = [await spinning(300), await spinning(60)];
  const [most, least]: [number[], number[]] = [[], []];
  for (let round = 0; round < 7; round++) {
    most.push(await full());
    least.push(await small());
  }
  await site.endVisits();
  return median(most) / median(least);
}

export default [
  { name: "planet-rooms", atMost: 1.3, rounds: 5, ratio: roomsRatio },
] satisfies BenchLine[];

export async function close(): Promise<void> {
  await site.close();
  await rm(siteDir, { recursive: true });
}
