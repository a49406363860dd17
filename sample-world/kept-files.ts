/** What takes seconds to make is shared by all worlds and tests of a checkout. */
import { randomUUID } from "node:crypto";
import { mkdir, readdir, readFile, rename, rm, writeFile } from "node:fs/promises";
import { dirname, join } from "node:path";
import { fileURLToPath } from "node:url";
import { deserialize, serialize } from "node:v8";
import { digestSources } from "./source-digest.ts";

const CACHE = join(dirname(fileURLToPath(import.meta.url)), "../.cache");

/** The result of `make`, kept as `key` in a folder of the cache until one of the sources changes. */
export async function keptResult<Result>(
  folder: string,
  sources: readonly string[],
  key: string,
  make: () => Promise<Result>,
): Promise<Result> {
  const stamp = await digestSources(sources);
  const path = join(CACHE, folder, stamp, key);
  const kept = await readFile(path).catch(() => undefined);
  if (kept) return deserialize(kept);
  const result = await make();
  await mkdir(dirname(path), { recursive: true });
  // Another process may be reading or making the same result.
  const draft = `${path}.${randomUUID()}`;
  await writeFile(draft, serialize(result));
  await rename(draft, path);
  for (const other of await readdir(join(CACHE, folder))) {
    if (other !== stamp) await rm(join(CACHE, folder, other), { recursive: true, force: true });
  }
  return result;
}

/** Leaves an unchanged file alone: a server may be sending it. */
export async function updateFile(path: string, bytes: Uint8Array) {
  const before = await readFile(path).catch(() => undefined);
  if (before?.equals(bytes)) return;
  await mkdir(dirname(path), { recursive: true });
  await writeFile(path, bytes);
}
