import { readFileSync } from "node:fs";
import { resolve } from "node:path";
import { buildSite, type SiteOptions } from "../build-site.ts";
import { repository } from "../bundle.ts";
import { missingServices } from "../reserved-origins.ts";

/** What a deployment knows; see "Building for real services" in `docs/architecture.md`. */
const settings: SiteOptions = {
  outDir: resolve(repository, "dist"),
};

/**
 * `npm run build`: the site as it is published, into `dist/`. May be given a copy of the last release's
 * `content-security-policy.txt`.
 */
export async function run([last]: string[]): Promise<void> {
  const lastPolicy = last ? readFileSync(last, "utf8") : undefined;
  const { files } = await buildSite({ ...settings, lastPolicy });
  console.log(`Built ${files.size} files into ${settings.outDir}`);
  const missing = missingServices(settings.origins);
  if (missing.length) console.log(["Missing for want of an origin:", ...missing].join("\n- "));
}
