import { gzipSync } from "node:zlib";
import { buildSite } from "../build-site.ts";
import { inlineScripts } from "../content-security-policy.ts";

/** `npm run size`: kilobytes, gzipped, of each script that a first room needs. */
export async function run(): Promise<void> {
  const { files, openingScripts } = await buildSite();
  const sizes = [
    {
      name: "inside the page",
      size: gzippedKilobytes(inlineScripts(String(files.get("app/index.html"))).join("\n")),
    },
    ...["mobile-opening/runtime-config.js", ...openingScripts].map((name) => ({
      name,
      size: gzippedKilobytes(files.get(name)!),
    })),
  ];
  for (const { name, size } of sizes) console.log(`${name}: ${size.toFixed(1)}`);
  console.log(`all: ${sizes.reduce((sum, { size }) => sum + size, 0).toFixed(1)}`);
}

export const gzippedKilobytes = (content: string | Uint8Array) => gzipSync(content).length / 1000;
