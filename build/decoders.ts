import { readFileSync } from "node:fs";
import { join } from "node:path";
import type { Plugin } from "vite";
import { decoderFiles } from "./site.ts";

const LIBRARIES = join(import.meta.dirname, "../node_modules/three/examples/jsm/libs");

/** The mesh and texture decoders that come with the 3D library, by their paths in the site. */
export function readDecoderFiles(): [path: string, content: Uint8Array][] {
  return Object.entries(decoderFiles).map(([path, file]) => [
    path,
    readFileSync(join(LIBRARIES, file)),
  ]);
}

/**
 * The library's loaders name their decoders relative to their own files, which would make the bundle
 * carry them a second time. Our loaders are always told where the decoders lie.
 */
export const decodersByAddress: Plugin = {
  name: "decoders-by-address",
  enforce: "pre",
  transform(code, id) {
    if (!/\/loaders\/(DRACO|KTX2)Loader\.js$/.test(id)) return undefined;
    const own = /new URL\( '\.\.\/libs\/[^']+', import\.meta\.url \)\.toString\(\)/g;
    return { code: code.replace(own, '""'), map: null };
  },
};
