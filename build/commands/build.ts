import { resolve } from "node:path";
import { buildSite, type SiteOptions } from "../build-site.ts";
import { repository } from "../bundle.ts";
import { missingServices } from "../reserved-origins.ts";

/** What a deployment knows; see "Building for real services" in `docs/architecture.md`. */
const settings: SiteOptions = {
  outDir: resolve(repository, "dist"),
};

/** `npm run build`: the site as it is published, into `dist/`. */
export async function run(): Promise<void> {
  const { files } = await buildSite(settings);
  console.log(`Built ${files.size} files into ${settings.outDir}`);
  const missing = missingServices(settings.origins);
  if (missing.length) console.log(["Missing for want of an origin:", ...missing].join("\n- "));
}
