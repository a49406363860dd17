import { mkdtemp, rm, writeFile } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join, resolve } from "node:path";
import { chromium } from "playwright";
import { bundleClassic, repository } from "../build/bundle.ts";
import { findChromium } from "../build/chromium.ts";
import { generateWorld } from "../sample-world/generate.ts";
import { localOrigins } from "../sample-world/server/origins.ts";
import { startServer } from "../sample-world/server/server.ts";
import type { Measurement } from "./compare.ts";
import type { roomFiles } from "./room-files.page.ts";

/** A phone's line: 20 Mbit/s, 50 ms there and back. */
const MOBILE = { downloadThroughput: 2_500_000, uploadThroughput: 1_250_000, latency: 50 };
const LOCAL = { downloadThroughput: -1, uploadThroughput: -1, latency: 0 };

const worldDir = process.env.BENCH_WORLD ?? resolve(repository, ".cache/world");
await generateWorld({ outDir: worldDir });
const siteDir = await mkdtemp(join(tmpdir(), "bench-"));
const server = await startServer({ siteDir, worldDir });
const script = await bundleClassic("bench/room-files.page.ts", {
  origins: localOrigins(server.port),
});
await writeFile(join(siteDir, "room-files.js"), script);
await writeFile(join(siteDir, "index.html"), '<script src="room-files.js"></script>');

const browser = await chromium.launch({ executablePath: findChromium() });
const page = await browser.newPage();
page.on("pageerror", console.error);

await page.goto(`${server.origins.productWeb}/index.html`);
const network = await page.context().newCDPSession(page);
// The browser's own cache would help every visit after the first.
await network.send("Network.enable");
await network.send("Network.setCacheDisabled", { cacheDisabled: true });

const [room] = Object.values(server.world.results);

async function visit(kind: keyof typeof roomFiles, line = LOCAL): Promise<void> {
  await network.send("Network.emulateNetworkConditions", { offline: false, ...line });
  await page.evaluate(
    ([kind, room]) =>
      (
        globalThis as unknown as { roomFiles: typeof import("./room-files.page.ts").roomFiles }
      ).roomFiles[kind](room),
    [kind, room!] as const,
  );
}

/** Everything that this file has started. */
export async function close(): Promise<void> {
  await browser.close();
  await server.close();
  await rm(siteDir, { recursive: true });
}

await visit("again");

export default [
  {
    name: "room-files-first",
    ours: () => visit("first"),
    reference: () => visit("bare"),
  },
  {
    name: "room-files-again",
    ours: () => visit("again", MOBILE),
    reference: () => visit("first", MOBILE),
  },
] satisfies Measurement[];
