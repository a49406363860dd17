/**
 * Pins the optional files of a release: run it with `npx tsx`, naming the folders that hold public
 * files, whenever one of these files has changed. It writes the registry's data and the policy that
 * must name the same version. The policy is off until a deployment whose store holds the files
 * turns it on.
 */
import { createHash } from "node:crypto";
import { existsSync, readdirSync, readFileSync, writeFileSync } from "node:fs";
import { basename, join, posix, resolve } from "node:path";
import { allPetChoices, type PetChoice } from "../src/lib/game/pets/catalog/pet-catalog.ts";
import { motionsForPet, petMotionUrl } from "../src/lib/game/pets/catalog/pet-motions.ts";
import { repository } from "./bundle.ts";

/** A pet's model, coat and motion packs. Portraits are not pinned. */
function filesOf({ id, url, coat }: PetChoice): string[] {
  const packed = motionsForPet(id).filter(({ baseAlias }) => !baseAlias);
  return [url, ...(coat ? [coat] : []), ...packed.map(({ group }) => petMotionUrl(group, id))];
}

const petFiles = [...new Set(allPetChoices.flatMap(filesOf))].map((address) =>
  posix.join("marquil-roam", address.split("?")[0]),
);

const folders = process.argv.slice(2).map((folder) => resolve(folder));
// Finding nothing in a misspelt folder would empty the registry.
if (folders.length === 0 || !folders.every(existsSync)) {
  console.error("Name the existing folders that hold the public files, such as public.");
  process.exit(1);
}

function modelsIn(folder: string): string[] {
  const found = folders
    .map((root) => join(root, folder))
    .filter(existsSync)
    .flatMap((path) => readdirSync(path));
  return [...new Set(found)]
    .filter((name) => name.endsWith(".glb"))
    .map((name) => `${folder}/${name}`);
}

function pin(path: string) {
  const file = folders.map((root) => join(root, path)).find(existsSync);
  if (!file) return [];
  const content = readFileSync(file);
  const sha256 = createHash("sha256").update(content).digest("hex");
  return [{ path, sha256, bytes: content.length }];
}

const assets = [...modelsIn("mobile-assets/model-fallbacks"), ...petFiles].sort().flatMap(pin);
/** The model store has a first-run model under its short name, without the digest. */
const firstRun = modelsIn("mobile-assets/first-run")
  .flatMap(pin)
  .map((file) => {
    const name = basename(file.path).replace(/-[0-9a-f]{12}\.glb$/, ".glb");
    return { source: `/qmt/AICharacter/RiggedModel/${name}`, ...file };
  });
const content = JSON.stringify({ assets, firstRun });
const version = createHash("sha256").update(content).digest("hex");
const policy = { schema: 1, enabled: false, registryVersion: version, region: "CN" };

const write = (path: string, value: unknown) =>
  writeFileSync(join(repository, path), `${JSON.stringify(value, null, 2)}\n`);
write("src/optional-assets/optional-asset-release.json", { version, assets, firstRun });
write("public/optional-asset-policy.json", policy);
console.log(`Registered ${assets.length} optional files and ${firstRun.length} first-run models.`);
