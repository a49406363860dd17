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
import type {} from "./room-files.page.ts";

/** A phone's line: 20 Mbit/s, 50 ms there and back. */
const MOBILE = { downloadThroughput: 2_500_000, uploadThroughput: 1_250_000, latency: 50 };
const LOCAL = { downloadThroughput: -1, uploadThroughput: -1, latency: 0 };

const worldDir = resolve(repository, ".cache/world");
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
await page.goto(`${server.origins.productWeb}/index.html`);
const network = await page.context().newCDPSession(page);
await network.send("Network.enable");
// The browser's own cache would help every visit after the first.
await network.send("Network.setCacheDisabled", { cacheDisabled: true });

const [room] = Object.values(server.world.results);

/** Reads and parses all that the room needs for its first frame. */
function visit(kind: string): Promise<void> {
  return page.evaluate(([kind, room]) => roomFiles[kind!]!(room!), [kind, room] as const);
}

async function visitOver(line: typeof LOCAL, kind: string): Promise<void> {
  await network.send("Network.emulateNetworkConditions", { offline: false, ...line });
  await visit(kind);
}

/** Ends everything that this file has started. */
export async function close(): Promise<void> {
  await browser.close();
  await server.close();
  await rm(siteDir, { recursive: true });
}

const settle = () => visit("settle");
await visit("again");
await settle();

export default [
  {
    name: "room-files-first",
    atMost: 1.1,
    // Fifteen rounds are off by as much as this line is to notice.
    rounds: 31,
    ours: () => visitOver(LOCAL, "first"),
    reference: () => visitOver(LOCAL, "bare"),
    settle,
  },
  {
    name: "room-files-again",
    atMost: 0.5,
    ours: () => visitOver(MOBILE, "again"),
    reference: () => visitOver(MOBILE, "first"),
    settle,
  },
] satisfies Measurement[];
