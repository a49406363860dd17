import { createServer } from "node:net";
import { resolve } from "node:path";
import { generateWorld } from "../../sample-world/generate.ts";
import { worldConstants } from "../../sample-world/reviewed-bakes.ts";
import { localOrigins } from "../../sample-world/server/origins.ts";
import { startServer } from "../../sample-world/server/server.ts";
import { buildSite } from "../build-site.ts";
import { repository } from "../bundle.ts";

/** `npm start`: makes the sample world if need be, builds the site for this port, serves both. */
export async function run(): Promise<void> {
  const port = Number(process.env.PORT || 4600);
  await failIfTaken(port);
  const worldDir = resolve(repository, ".cache/world");
  const siteDir = resolve(repository, `.cache/site-${port}`);
  const world = await generateWorld({ outDir: worldDir, onProgress: console.log });
  await buildSite({
    outDir: siteDir,
    origins: localOrigins(port),
    constants: worldConstants(world),
  });
  const { origins } = await startServer({ siteDir, worldDir, port });
  console.log(`Open ${origins.productWeb}/app/ (Ctrl-C ends it)`);
}

/** Before minutes go into a world that then couldn't be served. */
function failIfTaken(port: number): Promise<void> {
  return new Promise((free, taken) => {
    const probe = createServer().once("error", taken);
    probe.listen(port, "127.0.0.1", () => probe.close(() => free()));
  });
}
