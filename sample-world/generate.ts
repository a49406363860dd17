import { createHash } from "node:crypto";
import { mkdir, readdir, readFile, rm, writeFile } from "node:fs/promises";
import { dirname, join, resolve } from "node:path";
import { fileURLToPath } from "node:url";
import sharp from "sharp";
import { layOutAtlases } from "./bake/atlas-layout.ts";
import { bakeRoom } from "./bake/bake-room.ts";
import { buildRows } from "./catalogue/rows.ts";
import { resultsDocument } from "./export/documents.ts";
import { revisionRoot, sha256, writeRoomFiles } from "./export/room-files.ts";
import { buildRoom, ROOM_KEYS, type RoomKey } from "./rooms/index.ts";
import { STATES } from "./rooms/room.ts";
import type { SceneWireResult, WorldIndex, WorldRoom } from "./world-format.ts";

export interface WorldOptions {
  outDir: string;
  seed?: number;
  /** Catalogue rows; many rows share the three rooms. */
  rows?: number;
  /** Atlas size relative to the full bake, for tests. */
  scale?: number;
  onProgress?(message: string): void;
}

const HERE = dirname(fileURLToPath(import.meta.url));
const MODEL_STORE = "{{models}}";

/** Makes the sample world unless the same sources and options have already made it. */
export async function generateWorld(options: WorldOptions): Promise<WorldIndex> {
  const { outDir, seed = 1, rows = 60, scale = 1, onProgress = () => {} } = options;
  const stamp = sha256(JSON.stringify([await sourceDigest(), seed, rows, scale]));
  const finished = await readFinished(outDir, stamp);
  if (finished) return finished;
  await rm(outDir, { recursive: true, force: true });
  const rooms: WorldRoom[] = [];
  const results: SceneWireResult[] = [];
  for (const key of ROOM_KEYS) {
    onProgress(`Baking ${key}`);
    const made = await makeRoom(key, seed, scale, outDir);
    rooms.push(made.room);
    results.push(made.result);
  }
  const covers = rooms.map((room) => [`${MODEL_STORE}${room.root}cover-01.webp`]);
  const list = buildRows(rooms, rows, covers);
  const index: WorldIndex = {
    schema: 1,
    seed,
    rooms,
    rows: list,
    results: Object.fromEntries(
      list.map((row, at) => [row.publication_id, results[at % results.length]!]),
    ),
    casts: {},
  };
  await writeFile(join(outDir, "stamp"), stamp);
  await writeFile(join(outDir, "index.json"), JSON.stringify(index));
  return index;
}

async function makeRoom(key: RoomKey, seed: number, scale: number, outDir: string) {
  const room = buildRoom(key, seed);
  const charts = layOutAtlases(room, scale);
  const images = await bakeRoom(room, charts, scale);
  const { files, digests } = await writeRoomFiles(room, charts, images, sha256(`${key} ${seed}`));
  files.set(
    "cover-01.webp",
    await sharp({ create: { width: 512, height: 512, channels: 3, background: "#e8dfd0" } })
      .webp()
      .toBuffer(),
  );
  const root = revisionRoot(key, files);
  const address = `${MODEL_STORE}${root}`;
  files.set("results.json", new TextEncoder().encode(JSON.stringify(resultsDocument(address))));
  const folder = join(outDir, "store", root);
  await mkdir(folder, { recursive: true });
  for (const [name, bytes] of files) await writeFile(join(folder, name), bytes);
  const result: SceneWireResult = {
    model_url: `${address}scene.glb`,
    manifest_url: `${address}manifest.json`,
    bindings_url: `${address}bindings.json`,
    objects_url: `${address}objects.json`,
    states: [...STATES],
    model_sha256: digests.model,
    source_digest: digests.source,
    preview_image_url: `${address}cover-01.webp`,
  };
  return { room: { key, title: room.title, root, files: [...files.keys()] }, result };
}

async function readFinished(outDir: string, stamp: string): Promise<WorldIndex | undefined> {
  try {
    if ((await readFile(join(outDir, "stamp"), "utf8")) !== stamp) return undefined;
    return JSON.parse(await readFile(join(outDir, "index.json"), "utf8")) as WorldIndex;
  } catch {
    return undefined;
  }
}

/** Digest of everything that shapes the world; the local server beside it doesn't. */
async function sourceDigest(): Promise<string> {
  const hash = createHash("sha256");
  const names = (await readdir(HERE, { recursive: true }))
    .filter((name) => name.endsWith(".ts") && !/test\.ts$|^(server|account-shell|look)/.test(name))
    .sort();
  for (const name of names) hash.update(name).update(await readFile(join(HERE, name)));
  return hash.digest("hex");
}

if (process.argv[1] && resolve(process.argv[1]) === fileURLToPath(import.meta.url)) {
  const started = performance.now();
  const outDir = resolve(HERE, "../.cache/world");
  const index = await generateWorld({ outDir, onProgress: (message) => console.log(message) });
  const seconds = ((performance.now() - started) / 1000).toFixed(1);
  console.log(`${index.rows.length} rooms to visit in ${outDir} (${seconds} s)`);
}
