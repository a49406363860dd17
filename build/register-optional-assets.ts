/**
 * Pins the optional files of a release: run it with `npx tsx`, naming the folders that hold public
 * files, whenever one of these files has changed. It writes the registry's data and the policy that
 * must name the same version.
 */
import { existsSync, writeFileSync } from "node:fs";
import { join, resolve } from "node:path";
import { repository } from "./bundle.ts";
import { optionalAssetPolicy, pinOptionalAssets } from "./optional-assets.ts";

const folders = process.argv.slice(2).map((folder) => resolve(folder));
// Finding nothing in a misspelt folder would empty the registry.
if (folders.length === 0 || !folders.every(existsSync)) {
  console.error("Name the existing folders that hold the public files, such as public.");
  process.exit(1);
}

const release = pinOptionalAssets(folders);
const write = (path: string, value: unknown) =>
  writeFileSync(join(repository, path), `${JSON.stringify(value, null, 2)}\n`);
write("src/optional-assets/optional-asset-release.json", release);
write("public/optional-asset-policy.json", optionalAssetPolicy(release));
const { assets, firstRun } = release;
console.log(`Registered ${assets.length} optional files and ${firstRun.length} first-run models.`);
