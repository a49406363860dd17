/**
 * Makes the rooms' music and every sound that ships with the page:
 * `tsx sample-world/sound/make.ts [music] [sounds] [planet]`. What it writes is committed. The footsteps are
 * AAC, for which it needs ffmpeg.
 */
import { execFileSync } from "node:child_process";
import { mkdirSync, writeFileSync } from "node:fs";
import { dirname, join } from "node:path";
import { APPROVED_AUDIO } from "../../src/mobile-opening/ambience/sound/approved-audio.ts";
import { discoveryDiceSamples } from "../../src/mobile-opening/ambience/sound/discovery-dice-audio.ts";
import { DISCOVERY_DICE_AUDIO } from "../../src/mobile-opening/ambience/sound/discovery-dice-recording.ts";
import { createRandom, seedOf } from "../random.ts";
import { beds } from "./beds.ts";
import { cues, floors, foley, footstep, meow, spaceEntry } from "./effects.ts";
import { mp3, wav } from "./encode.ts";
import { loudness, peak } from "./loudness.ts";
import { perform } from "./perform.ts";
import { planetCarpet, planetChimes, planetFold, planetWind } from "./planet.ts";
import { RATE, type Signal } from "./signal.ts";
import { songs } from "./songs.ts";

const MUSIC = join(import.meta.dirname, "store/music");
const ROOM = join(import.meta.dirname, "../../public/mobile-opening/audio");
const SHARED = join(import.meta.dirname, "../../public/mobile-assets/audio");
const CUES = join(SHARED, "approved-v1");
const CREDITS = "Synthesised by sample-world/sound/make.ts. No recording of others is used.\n";

const randomFor = (name: string) => createRandom(seedOf(name));

function write(path: string, content: Buffer | string) {
  mkdirSync(dirname(path), { recursive: true });
  writeFileSync(path, content);
}

function save(folder: string, file: string, ...channels: Signal[]) {
  const path = join(folder, file);
  if (file.endsWith(".m4a")) {
    mkdirSync(dirname(path), { recursive: true });
    const options = "-v error -y -i - -c:a aac -b:a 64k -bitexact".split(" ");
    execFileSync("ffmpeg", [...options, path], { input: wav(channels[0]) });
  } else write(path, file.endsWith(".wav") ? wav(channels[0]) : mp3(channels));
  console.log(`${file}: ${loudness(channels).toFixed(1)} LUFS, peak ${peak(channels).toFixed(2)}`);
}

function music() {
  for (const song of songs) save(MUSIC, `${song.key}.mp3`, ...perform(song));
}

function sounds() {
  for (const [name, make] of Object.entries(cues)) save(CUES, `${name}.wav`, make(randomFor(name)));
  save(CUES, "space-entry.mp3", spaceEntry());
  write(join(CUES, "manifest.json"), `${JSON.stringify(APPROVED_AUDIO, null, 2)}\n`);
  for (const [name, make] of Object.entries(beds))
    save(ROOM, `beds/${name}.mp3`, make(randomFor(name)));
  for (const [name, make] of Object.entries(foley))
    save(ROOM, `foley/${name}.mp3`, make(randomFor(name)));
  for (const floor of floors)
    for (let n = 0; n < 5; n++)
      save(ROOM, `footsteps/${floor}-${n}.m4a`, footstep(floor, randomFor(floor + n)));
  save(ROOM, "pets/cat-meow.mp3", meow());
  for (const folder of [CUES, join(ROOM, "footsteps")]) write(join(folder, "CREDITS.txt"), CREDITS);
}

function planet() {
  save(SHARED, "planet-mix-v1/heavenly-loop.mp3", ...planetCarpet());
  save(SHARED, "planet-mix-v1/persistence.mp3", ...planetChimes(randomFor("chimes")));
  save(SHARED, "planet-v1/wind-phone-v2.wav", planetWind(randomFor("wind")));
  for (const way of ["to-planet", "to-gallery"]) {
    save(
      SHARED,
      `planet-transitions-v1/${way}.mp3`,
      ...planetFold(randomFor(way), way === "to-gallery"),
    );
  }
  save(
    ROOM,
    DISCOVERY_DICE_AUDIO.file,
    discoveryDiceSamples(RATE).map((sample) => 1.7 * sample),
  );
  for (const folder of [SHARED, join(ROOM, "dice")]) write(join(folder, "CREDITS.txt"), CREDITS);
}

const wanted = process.argv.slice(2);
for (const [name, make] of Object.entries({ music, sounds, planet }))
  if (wanted.length === 0 || wanted.includes(name)) make();
