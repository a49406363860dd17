/**
 * Makes the films, photographs, thumbnails and brand marks that ship with the page, out of the rooms
 * of the sample world: `tsx sample-world/media/make.ts [part …] [world=folder]` writes them to
 * `public/`. Parts: brand, dice, cutout, photographs, thumbnails, entry, return; all of them by default. Films are
 * quicker with `size=0.5`.
 */
import { copyFile, mkdir, readFile, writeFile } from "node:fs/promises";
import { join, resolve } from "node:path";
import sharp from "sharp";
import { officialRooms } from "../../src/mobile-opening/feed/official-rooms.ts";
import { personFiles } from "../people/person-cache.ts";
import type { WorldIndex } from "../world-format.ts";
import { chineseWordmark, latinWordmark, logo } from "./brand.ts";
import { type Cover, coverPicture, passedRooms } from "./covers.ts";
import { openDarkroom } from "./darkroom.ts";
import { dice } from "./dice.ts";
import { writeImageFilm, writeVideo, writeWebp } from "./encode.ts";
import { ENTRY_SECONDS, entryPicture, type FilmCast } from "./entry-film.ts";
import { landingPicture, solveLanding } from "./landing.ts";
import { HOME_FILLED, RETURN_SECONDS, returnPicture } from "./return-film.ts";

const REPOSITORY = resolve(import.meta.dirname, "../..");
const HOME = "bedroom";
/** The page gives the animated image of the way back less time than the video. */
const IMAGE_RETURN_SECONDS = 0.93;

const at = (path: string) => join(REPOSITORY, "public", path);
const words = process.argv.slice(2);
const setting = (name: string) =>
  words.find((word) => word.startsWith(`${name}=`))?.slice(name.length + 1);
const wanted = words.filter((word) => !word.includes("="));

const world = setting("world") ?? join(REPOSITORY, ".cache/world");
const darkroom = await openDarkroom(world);
const filmSize = Number(setting("size") ?? 1);
const landing = solveLanding(darkroom.bounds[HOME]!, { yaw: 0.92, cornerX: 235, size: 2450 });

const parts: Record<string, () => Promise<void>> = {
  brand: makeBrand,
  dice: makeDice,
  cutout: makeCutout,
  photographs: makePhotographs,
  thumbnails: makeThumbnails,
  entry: makeEntryFilm,
  return: makeReturnFilm,
};
try {
  for (const [name, make] of Object.entries(parts)) {
    if (wanted.length > 0 && !wanted.includes(name)) continue;
    console.log(`Making ${name}`);
    await make();
  }
} finally {
  await darkroom.close();
}

async function makeBrand() {
  const folder = at("mobile-assets/brand");
  const icons = join(folder, "zul-lime-20260930");
  await mkdir(icons, { recursive: true });
  for (const side of [64, 180]) {
    const density = (72 * side) / 180;
    const icon = sharp(Buffer.from(logo()), { density: density * 4 }).resize(side);
    await icon.png({ palette: true, quality: 90 }).toFile(join(icons, `icon-${side}.png`));
  }
  await writeFile(join(folder, "tolvane-wordmark-cn-yaoting-20261016.svg"), chineseWordmark());
  await writeFile(join(folder, "tolvane-wordmark.svg"), latinWordmark());
}

async function makeDice() {
  await mkdir(at("mobile-opening/assets"), { recursive: true });
  await sharp(Buffer.from(dice())).toFile(at("mobile-opening/assets/discovery-dice-v2.png"));
}

/** The one full figure that may stand free: its background is known to be clear. */
async function makeCutout() {
  const folder = at("mobile-opening/assets/character-cutouts");
  await mkdir(folder, { recursive: true });
  const { fullbody } = await personFiles("xiaoman");
  await sharp(fullbody).png({ palette: true, dither: 0.5 }).toFile(join(folder, "tio-v1.png"));
}

async function makePhotographs() {
  const photographs = { "home-day-bed-landing-v5": 0, "home-night-rest-soft-v4": 2 } as const;
  for (const [name, light] of Object.entries(photographs)) {
    const picture = landingPicture(HOME, landing, light);
    await writeWebp(at(`mobile-assets/auth/${name}.webp`), await darkroom.picture(picture), 84);
  }
}

/** The rooms' covers by day, for when no catalogue tells better ones. */
async function makeThumbnails() {
  const { rows, results }: WorldIndex = JSON.parse(
    await readFile(join(world, "index.json"), "utf8"),
  );
  for (const { id } of officialRooms) {
    const row = rows.find(({ public_share_id }) => public_share_id === id)!;
    const cover = results[row.publication_id]!.preview_image_url!.replace("{{models}}", "");
    await copyFile(join(world, "store", cover), at(`mobile-opening/thumbnails/${id}.webp`));
  }
}

async function makeEntryFilm() {
  const cast: FilmCast = { home: { room: HOME, landing }, neighbours: passedRooms };
  const frames = (side: number) => (seconds: number) =>
    darkroom.picture(entryPicture(seconds, cast, side * filmSize));
  const folder = at("mobile-opening/motion");
  await writeWebp(`${folder}/tolvane-entry-v38-poster.webp`, await frames(1080)(0), 60);
  await writeVideo(`${folder}/tolvane-entry-v42.mp4`, ENTRY_SECONDS, frames(1080));
  await writeImageFilm(`${folder}/opening-film-v42.webp`, ENTRY_SECONDS, frames(800), 30);
}

async function makeReturnFilm() {
  const home: Cover = { room: HOME, light: 0, view: landing.view };
  await darkroom.settle(coverPicture(home, 1600, HOME_FILLED));
  const frames = (side: number) => (seconds: number) =>
    darkroom.planet(returnPicture(seconds, landing, side * filmSize));
  const folder = at("mobile-opening/motion");
  const end = await frames(1440)(RETURN_SECONDS);
  await writeWebp(`${folder}/tolvane-return-v42-sphere.webp`, end, 70);
  await writeVideo(`${folder}/tolvane-return-v42.mp4`, RETURN_SECONDS, frames(1080));
  const quick = (seconds: number) => frames(800)(seconds * (RETURN_SECONDS / IMAGE_RETURN_SECONDS));
  await writeImageFilm(`${folder}/tolvane-return-v42.webp`, IMAGE_RETURN_SECONDS, quick, 40);
}
