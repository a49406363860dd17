import { gzipSync } from "node:zlib";
import { buildSite } from "../build-site.ts";
import { inlineScripts } from "../content-security-policy.ts";

/** `npm run size`: kilobytes, gzipped, of each script that a first picture needs. */
export async function run(): Promise<void> {
  const { files, openingScripts, planetScripts } = await buildSite();
  const measure = (name: string) => ({ name, size: gzippedKilobytes(files.get(name)!) });
  const sizes = [
    {
      name: "inside the page",
      size: gzippedKilobytes(inlineScripts(String(files.get("app/index.html"))).join("\n")),
    },
    ...["mobile-opening/runtime-config.js", ...openingScripts].map(measure),
  ];
  const planet = planetScripts.map(measure);
  for (const { name, size } of [...sizes, ...planet]) console.log(`${name}: ${size.toFixed(1)}`);
  console.log(`after a link to a room: ${total(sizes)}`);
  console.log(`all: ${total([...sizes, ...planet])}`);
}

const total = (sizes: { size: number }[]) =>
  sizes.reduce((sum, { size }) => sum + size, 0).toFixed(1);

export const gzippedKilobytes = (content: string | Uint8Array) => gzipSync(content).length / 1000;
