/** Puts the motions, the dances' pictograms and the studio dances' music where the page asks for them. */
import { mkdir, readFile, writeFile } from "node:fs/promises";
import { dirname, join } from "node:path";
import { motionCatalog } from "../../src/lib/game/motion/motion-catalog.ts";
import { digestSources } from "../source-digest.ts";
import { callInWorker } from "../worker-call.ts";
import { danceGlyph } from "./glyphs.ts";
import { motionDocuments } from "./motion-files.ts";

const SOURCES = [
  "motions",
  "sound",
  "people/skeleton.ts",
  "figures/pictogram.ts",
  "figures/rig.ts",
  "random.ts",
  "../src/lib/game/motion",
];

/** Does nothing when the same sources have already made them. */
export async function publishMotions(worldDir: string): Promise<void> {
  const stamp = await digestSources(SOURCES);
  const stampPath = join(worldDir, "motions.stamp");
  if ((await readFile(stampPath, "utf8").catch(() => "")) === stamp) return;
  const publish = async (asset: string, content: string | Uint8Array) => {
    const path = join(worldDir, "site/marquil-roam", asset);
    await mkdir(dirname(path), { recursive: true });
    await writeFile(path, content);
  };
  // Encoding takes seconds for each piece, so they are made side by side.
  const music = motionCatalog.map(async (definition) => {
    const { asset } = definition.bgm;
    if (asset)
      await publish(asset, await callInWorker("motions/recordings.ts", "recording", definition));
  });
  const motions = motionCatalog.flatMap((definition) => {
    const documents = Object.entries(motionDocuments(definition));
    const files = documents.map(([stem, motion]) =>
      publish(`assets/motions/${stem}.json`, JSON.stringify(motion)),
    );
    if (definition.kind !== "dance") return files;
    const [[, motion]] = documents;
    return [...files, publish(`assets/motions/icons/${definition.clip}.svg`, danceGlyph(motion))];
  });
  await Promise.all([...music, ...motions]);
  await writeFile(stampPath, stamp);
}
