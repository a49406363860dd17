import { mkdtemp, rm, writeFile } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join, resolve } from "node:path";
import { buildSite } from "../build/build-site.ts";
import { bundleInlineModule, repository } from "../build/bundle.ts";
import { generateWorld } from "../sample-world/generate.ts";
import { openBuiltSite } from "../tests/harness/built-site.ts";
import type { Measurement } from "./compare.ts";

/** From an empty browser to a drawn room, beside a bare viewer that shows the same files. */
const folder = await mkdtemp(join(tmpdir(), "bench-"));
const worldDir = resolve(repository, ".cache/world");
const siteDir = join(folder, "site");
const world = await generateWorld({ outDir: worldDir });
await buildSite({ outDir: siteDir });
const viewer = await bundleInlineModule("bench/plain-viewer.ts", "", {});
await writeFile(
  join(siteDir, "plain-viewer.html"),
  `<!doctype html><body><script type="module">${viewer}</script></body>`,
);
const site = await openBuiltSite({ siteDir, worldDir });

async function untilReady(path: string): Promise<void> {
  const page = await site.visit(path);
  await page.locator('[data-load-state="ready"]').waitFor();
  await page.context().close();
}

const root = site.origins.cnModelStore + world.rooms[0].root;
export default [
  {
    name: "first room, over a bare viewer of the same files",
    ours: () => untilReady("/app/"),
    reference: () => untilReady(`/plain-viewer.html?root=${root}`),
  },
] satisfies Measurement[];

export async function close(): Promise<void> {
  await site.close();
  await rm(folder, { recursive: true });
}
