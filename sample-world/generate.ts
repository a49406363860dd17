import { mkdir, readFile, writeFile } from "node:fs/promises";
import { availableParallelism } from "node:os";
import { dirname, join, resolve } from "node:path";
import { fileURLToPath } from "node:url";
import { PLANNED_ROW, withActionPlan } from "./action-plan/publish-action-plan.ts";
import { hireCrew } from "./bake/crew.ts";
import { buildRows } from "./catalogue/rows.ts";
import { makeVariety } from "./colourings/make-variety.ts";
import type { Variety } from "./colourings/variety.ts";
import { type MadeRoom, makeRoom } from "./make-room.ts";
import { publishMotions } from "./motions/publish-motions.ts";
import { castRooms, characterPackage } from "./people/casts.ts";
import { publishPeople } from "./people/publish-people.ts";
import { PERSON_KEYS } from "./people/roster.ts";
import { publishPets } from "./pets/publish-pets.ts";
import { ROOM_KEYS, type RoomKey } from "./rooms/index.ts";
import { publishRoutineRoom } from "./routine-room/publish-routine-room.ts";
import { ROUTINE_ROOM_ID } from "./routine-room/routine-room.ts";
import { makeSidecar } from "./sidecars/make-sidecar.ts";
import type { WorldIndex } from "./world-format.ts";

export interface WorldOptions {
  outDir: string;
  seed?: number;
  /** Catalogue rows; many rows share a room. */
  rows?: number;
  /** Picture size relative to the full bake: small for tests and trials. */
  scale?: number;
  /** Share of the full bake's rays; a smaller bake takes fewer by itself. */
  quality?: number;
  workers?: number;
  /** Only these rooms, while working on them. */
  only?: readonly RoomKey[];
  onProgress?(message: string): void;
}

/** A world of full size fills the planet; a small one has just more than the list's first page. */
const defaultRows = (scale: number) => (scale === 1 ? 252 : 66);

/**
 * Makes the sample world. Rooms that the same sources have already made are kept, so that a second
 * call returns at once and a broken-off one goes on where it stopped.
 */
export async function generateWorld(options: WorldOptions): Promise<WorldIndex> {
  const { outDir, seed = 1, scale = 1, onProgress = () => {} } = options;
  const { quality = Math.min(1, scale) } = options;
  await mkdir(outDir, { recursive: true });
  // A small bake would be over before all workers have warmed up.
  const crew = hireCrew(
    options.workers ?? Math.ceil(availableParallelism() * Math.min(1, 2 * scale)),
  );
  const made: MadeRoom[] = [];
  const varieties: (Promise<Variety> | undefined)[] = [];
  const sidecars: (Promise<object> | undefined)[] = [];
  try {
    for (const key of options.only ?? ROOM_KEYS) {
      const room = await makeRoom(key, { outDir, seed, scale, quality, crew, onProgress });
      made.push(room);
      // The study's lamp switch divides a baked mesh, after which no sidecar would match the model.
      sidecars.push(key === "study" ? undefined : makeSidecar(room, outDir));
      // Beside the next room's bake. Small worlds are for tests, and keep to the rooms as built.
      varieties.push(scale === 1 ? makeVariety({ made: room, outDir, seed }) : undefined);
    }
  } finally {
    await crew.dismiss();
  }
  // Those that are there already take a moment, new ones minutes.
  const telling = setTimeout(onProgress, 3_000, "People, pets and dances");
  await Promise.all([publishPeople(outDir), publishPets(outDir), publishMotions(outDir)]);
  clearTimeout(telling);
  const rows = buildRows(
    made,
    options.rows ?? defaultRows(scale),
    await Promise.all(varieties),
    await Promise.all(sidecars),
  );
  if (rows[PLANNED_ROW]) rows[PLANNED_ROW] = await withActionPlan(outDir, rows[PLANNED_ROW]);
  const routine = rows.find(({ row }) => row.public_share_id === ROUTINE_ROOM_ID);
  const bedroom = made.find(({ room }) => room.key === "bedroom");
  if (routine && bedroom) routine.result = await publishRoutineRoom(outDir, bedroom);
  const index: WorldIndex = {
    schema: 1,
    seed,
    rooms: made.map(({ room }) => room),
    rows: rows.map(({ row }) => row),
    results: Object.fromEntries(rows.map(({ row, result }) => [row.publication_id, result])),
    characterPackages: PERSON_KEYS.map(characterPackage),
    casts: castRooms(rows.map(({ row }) => row.public_share_id)),
  };
  await writeChanged(join(outDir, "index.json"), JSON.stringify(index));
  return index;
}

async function writeChanged(path: string, text: string) {
  const before = await readFile(path, "utf8").catch(() => undefined);
  if (before !== text) await writeFile(path, text);
}

if (process.argv[1] && resolve(process.argv[1]) === fileURLToPath(import.meta.url)) {
  await runFromCommandLine(process.argv.slice(2));
}

/** `out=<folder> seed=1 rows=66 scale=1 quality=1 workers=8 only=living,studio`, all optional. */
async function runFromCommandLine(words: string[]) {
  const set = Object.fromEntries(words.map((word) => word.split("=") as [string, string]));
  const number = (name: string) => (set[name] ? Number(set[name]) : undefined);
  const started = performance.now();
  const outDir = resolve(
    set.out ?? join(dirname(fileURLToPath(import.meta.url)), "../.cache/world"),
  );
  const index = await generateWorld({
    outDir,
    seed: number("seed"),
    rows: number("rows"),
    scale: number("scale"),
    quality: number("quality"),
    workers: number("workers"),
    only: set.only?.split(",") as RoomKey[] | undefined,
    onProgress: console.log,
  });
  const seconds = ((performance.now() - started) / 1000).toFixed(1);
  console.log(`${index.rows.length} rooms to visit in ${outDir} (${seconds} s)`);
}
