import { resolve } from "node:path";
import { buildSite } from "./build-site.ts";
import { repository } from "./bundle.ts";

const outDir = resolve(repository, "dist");
const site = await buildSite({ outDir });
for (const source of site.missing) console.warn(`left out, not there yet: ${source}`);
console.log(`built ${site.files.size} files into ${outDir}`);
