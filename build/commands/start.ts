import { fork } from "node:child_process";
import { once } from "node:events";
import { readFile } from "node:fs/promises";
import { createServer } from "node:net";
import { join, resolve } from "node:path";
import { fileURLToPath } from "node:url";
import { worldSettings } from "../../sample-world/reviewed-bakes.ts";
import { localOrigins } from "../../sample-world/server/origins.ts";
import { startServer } from "../../sample-world/server/server.ts";
import type { WorldIndex } from "../../sample-world/world-format.ts";
import { buildSite } from "../build-site.ts";
import { repository } from "../bundle.ts";

/** `npm start`: makes the sample world if need be, builds the site for this port, serves both. */
export async function run(): Promise<void> {
  const port = Number(process.env.PORT || 4600);
  await failIfTaken(port);
  const worldDir = resolve(repository, ".cache/world");
  const siteDir = resolve(repository, `.cache/site-${port}`);
  const world = await makeWorld(worldDir);
  await buildSite({
    outDir: siteDir,
    origins: localOrigins(port),
    ...worldSettings(world),
  });
  const { origins } = await startServer({ siteDir, worldDir, port, tunedStores: true });
  console.log(`Open ${origins.productWeb}/app/ (Ctrl-C ends it)`);
}

/** A first bake takes gigabytes, which this process would hold for as long as it serves. */
async function makeWorld(worldDir: string): Promise<WorldIndex> {
  const command = fileURLToPath(new URL("run.mjs", import.meta.url));
  const [code] = await once(fork(command, ["world", worldDir]), "exit");
  // It has told why.
  if (code !== 0) process.exit(1);
  return JSON.parse(await readFile(join(worldDir, "index.json"), "utf8"));
}

/** Before minutes go into a world that then couldn't be served. */
function failIfTaken(port: number): Promise<void> {
  return new Promise((free, taken) => {
    const probe = createServer().once("error", taken);
    probe.listen(port, "127.0.0.1", () => probe.close(() => free()));
  });
}
