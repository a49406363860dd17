/*
 * Produces the recoloured versions of one baked room in a worker thread and keeps the result in a
 * JSON record beside the output. A stamp over the bake and the digest of the sources decides
 * whether that record is returned as it is. After a new run the record is replaced first, and only
 * then are folders deleted that the new variety no longer names.
 */
import { once } from "node:events";
import { readFile, rm, writeFile } from "node:fs/promises";
import { join } from "node:path";
import { Worker } from "node:worker_threads";
import { sha256 } from "../export/room-files.ts";
import { digestSources } from "../source-digest.ts";
import type { ColouringOrder } from "./colour-room.ts";
import type { Variety } from "./variety.ts";

type KeptVariety = Variety & { stamp: string };

/**
 * Skips the first revision, the room as it was built, so the clean-up does not delete its folder
 * on that account.
 */
const foldersOf = ({ revisions, coversRoot }: Variety) => [
  coversRoot,
  ...revisions.slice(1).map(({ root }) => root),
];

/** Colours a room of full size, unless the same sources have already done so for this bake. */
export async function makeVariety(order: ColouringOrder): Promise<Variety> {
  const { made, outDir } = order;
  const stamp = sha256(JSON.stringify([made, await digestSources(["colourings"])]));
  const record = join(outDir, `${made.room.key}-colourings.json`);
  // A missing or unreadable record counts as none, which leads to a fresh run.
  const previous: KeptVariety | undefined = await readFile(record, "utf8")
    .then(JSON.parse)
    .catch(() => undefined);
  if (previous?.stamp === stamp) return previous;

  const worker = new Worker(new URL("./start-worker.mjs", import.meta.url), { workerData: order });
  const [variety] = (await once(worker, "message")) as [Variety];
  await writeFile(record, JSON.stringify({ ...variety, stamp }));
  for (const folder of previous ? foldersOf(previous) : []) {
    if (foldersOf(variety).includes(folder)) continue;
    await rm(join(outDir, "store", folder), { recursive: true, force: true });
  }
  return variety;
}
