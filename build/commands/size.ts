import { mkdtemp, rm } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { gzipSync } from "node:zlib";
import { buildSite } from "../build-site.ts";

/** `npm run size`: kilobytes, gzipped, of each script that a first room needs. */
export async function run(): Promise<void> {
  const folder = await mkdtemp(join(tmpdir(), "site-"));
  try {
    const { files, openingScripts } = await buildSite({ outDir: join(folder, "site") });
    const page = "mobile-opening/index.html";
    const sizes = [page, "mobile-opening/runtime-config.js", ...openingScripts]
      .filter((path) => files.has(path))
      .map((path) => ({ path, size: gzipSync(files.get(path)!).length / 1000 }));
    for (const { path, size } of sizes) console.log(`${path}: ${size.toFixed(1)}`);
    const total = sizes.reduce((sum, { size }) => sum + size, 0);
    console.log(`all: ${total.toFixed(1)}`);
  } finally {
    await rm(folder, { recursive: true, force: true });
  }
}
