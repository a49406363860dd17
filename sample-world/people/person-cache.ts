/** A person takes seconds to sculpt, so all worlds and tests of a checkout share the results. */
import { randomUUID } from "node:crypto";
import { mkdir, readdir, readFile, rename, rm, writeFile } from "node:fs/promises";
import { dirname, join } from "node:path";
import { fileURLToPath } from "node:url";
import { deserialize, serialize } from "node:v8";
import { digestSources } from "../source-digest.ts";
import { callInWorker } from "../worker-call.ts";
import type { PersonFiles } from "./person-files.ts";
import type { PersonKey } from "./roster.ts";

const HERE = dirname(fileURLToPath(import.meta.url));
const CACHE = join(HERE, "../../.cache/people");
/** Sources that shape a person's files. */
const SOURCES = [
  "figures",
  "people/sculpt",
  ...["clips", "local-rigging", "looks", "person-files", "roster", "skeleton"].map(
    (name) => `people/${name}.ts`,
  ),
  "random.ts",
  "../src/distribution/local-characters.ts",
];

/** Sculpts the person in a thread of its own, unless the same sources have already done so. */
export async function personFiles(key: PersonKey): Promise<PersonFiles> {
  const stamp = await digestSources(SOURCES);
  const path = join(CACHE, stamp, key);
  const kept = await readFile(path).catch(() => undefined);
  if (kept) return deserialize(kept);
  const files = await callInWorker<PersonFiles>("people/person-files.ts", "makePersonFiles", key);
  await mkdir(dirname(path), { recursive: true });
  // Another process may be reading or making the same person.
  const draft = `${path}.${randomUUID()}`;
  await writeFile(draft, serialize(files));
  await rename(draft, path);
  for (const other of await readdir(CACHE)) {
    if (other !== stamp) await rm(join(CACHE, other), { recursive: true, force: true });
  }
  return files;
}
