import { resolve } from "node:path";
import { buildSite } from "../build-site.ts";
import { repository } from "../bundle.ts";

/** `npm run build`: the site as it is published, into `dist/`. */
export async function run(): Promise<void> {
  const outDir = resolve(repository, "dist");
  const site = await buildSite({ outDir });
  console.log(`Built ${site.files.size} files into ${outDir}`);
}
