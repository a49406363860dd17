import { createHash } from "node:crypto";
import { readdir, readFile } from "node:fs/promises";
import { dirname, join } from "node:path";
import { fileURLToPath } from "node:url";

const HERE = dirname(fileURLToPath(import.meta.url));

async function modulesOf(source: string): Promise<string[]> {
  if (source.endsWith(".ts")) return [source];
  const names = await readdir(join(HERE, source));
  return names
    .filter((name) => /\.(ts|mjs)$/.test(name) && !name.includes(".test."))
    .sort()
    .map((name) => `${source}/${name}`);
}

/**
 * Tells whether what was made from some code is out of date. `sources` are modules, and folders
 * without their subfolders and tests, from this folder.
 */
export async function digestSources(sources: readonly string[]): Promise<string> {
  const hash = createHash("sha256");
  for (const path of (await Promise.all(sources.map(modulesOf))).flat()) {
    hash.update(path).update(await readFile(join(HERE, path)));
  }
  return hash.digest("hex");
}
