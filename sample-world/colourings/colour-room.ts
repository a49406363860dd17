/** A baked room in further colourings, and its covers from further angles. Runs in a worker. */
import { mkdir, readFile, writeFile } from "node:fs/promises";
import { join } from "node:path";
import sharp from "sharp";
import { type Chart, layOutAtlases } from "../bake/atlas-layout.ts";
import { sideOf } from "../bake/bake-plan.ts";
import { buildViewScene, createLightMaps } from "../bake/light-scene.ts";
import { createCoverPainter } from "../covers/cover-painter.ts";
import { homeCamera } from "../covers/cover-view.ts";
import { atlasFile } from "../export/documents.ts";
import { coverFile, revisionRoot } from "../export/room-files.ts";
import type { MadeRoom } from "../make-room.ts";
import { place } from "../mesh/patch.ts";
import { buildRoom, type RoomKey } from "../rooms/index.ts";
import { lightOf, type Room, STATES } from "../rooms/room.ts";
import { colourings } from "./colourings.ts";
import { recolour } from "./recolour.ts";
import { ANGLES, angledCoverFile, type Variety } from "./variety.ts";

export interface ColouringOrder {
  made: MadeRoom;
  outDir: string;
  seed: number;
}

type Files = Map<string, Uint8Array>;
/** `[state][atlas]` */
type Atlases = Uint8Array[][];

const COVER_SIZE = 512;

/** Quick settings: there are many of these pictures, and the first start waits for them. */
function webp(pixels: Uint8Array, channels: 3 | 4, quality: number) {
  const side = sideOf(pixels, channels);
  const picture = sharp(pixels, { raw: { width: side, height: side, channels } });
  return picture.webp({ quality, effort: 1 }).toBuffer();
}

function readAtlases(room: Room, files: Files): Promise<Atlases> {
  const decode = async (file: Uint8Array | undefined) =>
    file ? await sharp(file).removeAlpha().raw().toBuffer() : new Uint8Array(0);
  return Promise.all(
    STATES.map((state) =>
      Promise.all(room.atlases.map(({ id }) => decode(files.get(atlasFile(state, id))))),
    ),
  );
}

/** Covers by colouring and state of the room turned before the home screen's camera. */
function paintCovers(room: Room, charts: Chart[], looks: Atlases[], turn: number) {
  const maps = createLightMaps(room, charts);
  const turned = maps.map((map) => ({ ...map, patch: place([map.patch], { turn })[0] }));
  const covers = looks.map(() => STATES.map(() => new Uint8Array(4 * COVER_SIZE ** 2)));
  createCoverPainter({
    room,
    maps,
    charts: new Map(charts.map((chart) => [chart.patch, chart])),
    scene: buildViewScene(turned, room, homeCamera(room).seen),
    images: looks.flat(),
    covers: covers.flat(),
  })(0, COVER_SIZE);
  return covers.map((states) => Promise.all(states.map((cover) => webp(cover, 4, 84))));
}

async function encodeAtlases(room: Room, look: Atlases) {
  const files = STATES.flatMap((state, at) =>
    room.atlases
      .map(({ id }, atlas) => ({ name: atlasFile(state, id), pixels: look[at][atlas] }))
      .filter(({ pixels }) => pixels.length > 0),
  );
  return Promise.all(files.map(async (f) => [f.name, await webp(f.pixels, 3, 92)] as const));
}

async function store(outDir: string, root: string, files: Files) {
  const folder = join(outDir, "store", root);
  await mkdir(folder, { recursive: true });
  for (const [name, bytes] of files) await writeFile(join(folder, name), bytes);
}

/** A revision with other pictures. Its model is the same, and so is all that is pinned to that. */
async function publish({ made, outDir }: ColouringOrder, files: Files) {
  const root = revisionRoot(made.room.key, files);
  const moved = (text: string) => text.replaceAll(made.room.root, root);
  const index = moved(new TextDecoder().decode(files.get("results.json")));
  await store(outDir, root, files.set("results.json", new TextEncoder().encode(index)));
  return { root, result: JSON.parse(moved(JSON.stringify(made.result))) };
}

export async function colourRoom(order: ColouringOrder): Promise<Variety> {
  const { made, outDir, seed } = order;
  const key = made.room.key as RoomKey;
  const room = buildRoom(key, seed);
  const charts = layOutAtlases(room, 1);
  const files: Files = new Map();
  for (const name of made.room.files) {
    files.set(name, await readFile(join(outDir, "store", made.room.root, name)));
  }
  const asBuilt = await readAtlases(room, files);
  const looks = colourings[key].map((colouring) => recolour(room, charts, asBuilt, colouring));
  // The encoder's threads work on these while this one paints the covers.
  const atlases = looks.map((look) => encodeAtlases(room, look));
  const homeCovers = paintCovers(room, charts, looks, 0);
  const angled = ANGLES.map((turn) => paintCovers(room, charts, [asBuilt, ...looks], turn));

  const revisions = [{ root: made.room.root, result: made.result }];
  for (const at of looks.keys()) {
    const covers = (await homeCovers[at]).map(
      (cover, state) => [coverFile(lightOf(STATES[state])), cover] as const,
    );
    const own = new Map([...files, ...(await atlases[at]), ...covers]);
    revisions.push(await publish(order, own));
  }

  const covers: Files = new Map();
  for (const [angle, byColouring] of angled.entries()) {
    for (const [colouring, states] of (await Promise.all(byColouring)).entries()) {
      for (const [state, cover] of states.entries()) {
        covers.set(angledCoverFile(colouring, angle, lightOf(STATES[state])), cover);
      }
    }
  }
  const coversRoot = revisionRoot(`${key} covers`, covers);
  await store(outDir, coversRoot, covers);
  return { revisions, coversRoot };
}
