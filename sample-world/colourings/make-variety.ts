import { once } from "node:events";
import { readdir, readFile, rm, writeFile } from "node:fs/promises";
import { join } from "node:path";
import { fileURLToPath } from "node:url";
import { Worker } from "node:worker_threads";
import { sha256 } from "../export/room-files.ts";
import type { ColouringOrder } from "./colour-room.ts";
import type { Variety } from "./variety.ts";

const HERE = fileURLToPath(new URL(".", import.meta.url));

type KeptVariety = Variety & { stamp: string };

const foldersOf = ({ revisions, coversRoot }: Variety) => [
  coversRoot,
  ...revisions.slice(1).map(({ root }) => root),
];

/** Colours a room of full size, unless the same sources have already done so for this bake. */
export async function makeVariety(order: ColouringOrder): Promise<Variety> {
  const { made, outDir } = order;
  const names = (await readdir(HERE)).filter((name) => !name.includes(".test.")).sort();
  const sources = await Promise.all(names.map((name) => readFile(join(HERE, name), "utf8")));
  const stamp = sha256(JSON.stringify([made, sources]));
  const record = join(outDir, `${made.room.key}-colourings.json`);
  const previous: KeptVariety | undefined = await readFile(record, "utf8")
    .then(JSON.parse)
    .catch(() => undefined);
  if (previous?.stamp === stamp) return previous;

  const worker = new Worker(join(HERE, "start-worker.mjs"), { workerData: order });
  const [variety] = (await once(worker, "message")) as [Variety];
  await writeFile(record, JSON.stringify({ ...variety, stamp }));
  for (const folder of previous ? foldersOf(previous) : []) {
    if (foldersOf(variety).includes(folder)) continue;
    await rm(join(outDir, "store", folder), { recursive: true, force: true });
  }
  return variety;
}
