/** Puts the people's files where the page asks for them. */
import { createHash } from "node:crypto";
import { readdir, rm } from "node:fs/promises";
import { basename, join } from "node:path";
import { localCatalogModels } from "../../src/distribution/local-characters.ts";
import { updateFile } from "../kept-files.ts";
import { personFiles } from "./person-cache.ts";
import { locomotionFile } from "./person-files.ts";
import { assetId, PERSON_KEYS, type PersonKey } from "./roster.ts";

const FOLDER = "/qmt/AICharacter";

/** Paths in the model store. A local person is listed under `model` and fetched as `mobileModel`. */
export function personPaths(key: PersonKey) {
  const id = assetId(key);
  const local = localCatalogModels.find((row) => row.id === id);
  const revision = (folder: string) => `${FOLDER}/local-catalog/${id}/${folder}/${id}.glb`;
  return {
    model: local ? revision(`v1/${local.old}`) : `${FOLDER}/RiggedModel/${id}.glb`,
    mobileModel: local && revision(`v2/${local.mobile}`),
    portrait: `${FOLDER}/portraits/${id}.webp`,
    fullbody: `${FOLDER}/portraits/${id}-fullbody.webp`,
  };
}

/** Who lives in the catalogue's first room: the model that a first visit needs. */
const FIRST_RUN: PersonKey = PERSON_KEYS[0]!;

/** The site holds a copy of that model, by which a release pins the one in the store. */
async function publishFirstRun(worldDir: string, model: Uint8Array) {
  const folder = join(worldDir, "site/mobile-assets/first-run");
  const digest = createHash("sha256").update(model).digest("hex").slice(0, 12);
  const name = `${basename(personPaths(FIRST_RUN).model, ".glb")}-${digest}.glb`;
  await updateFile(join(folder, name), model);
  const others = (await readdir(folder)).filter((other) => other !== name);
  await Promise.all(others.map((other) => rm(join(folder, other))));
}

export async function publishPeople(worldDir: string): Promise<void> {
  const inStore = (path: string, bytes: Uint8Array) =>
    updateFile(join(worldDir, "store", path), bytes);
  const people = PERSON_KEYS.map(async (key) => {
    const [files, paths] = [await personFiles(key), personPaths(key)];
    await inStore(paths.model, files.model);
    if (key === FIRST_RUN) await publishFirstRun(worldDir, files.model);
    if (paths.mobileModel) await inStore(paths.mobileModel, files.model);
    await inStore(paths.portrait, files.portrait);
    await inStore(paths.fullbody, files.fullbody);
  });
  const clips = (["boy", "girl"] as const).map(async (family) => {
    const path = `site/marquil-roam/assets/characters/${family}-locomotion.glb`;
    await updateFile(join(worldDir, path), await locomotionFile(family));
  });
  await Promise.all([...people, ...clips]);
}
