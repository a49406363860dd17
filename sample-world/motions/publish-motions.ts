/** Puts the motions and the studio dances' music where the page asks for them. */
import { mkdir, readFile, writeFile } from "node:fs/promises";
import { dirname, join } from "node:path";
import { motionCatalog } from "../../src/lib/game/motion/motion-catalog.ts";
import { digestSources } from "../source-digest.ts";
import { motionDocuments } from "./motion-files.ts";
import { recording } from "./recordings.ts";

const SOURCES = [
  "motions",
  "sound",
  "people/skeleton.ts",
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
  for (const definition of motionCatalog) {
    for (const [stem, document] of Object.entries(motionDocuments(definition))) {
      await publish(`assets/motions/${stem}.json`, JSON.stringify(document));
    }
    if (definition.bgm.asset) await publish(definition.bgm.asset, recording(definition));
  }
  await writeFile(stampPath, stamp);
}
