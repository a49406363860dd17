import type { Plugin } from "vite";

/**
 * Takes the 3D library from its single source files, of which a bundle leaves out what it doesn't
 * use; of the library's own built file it could leave out much less. Headsets are left out as well.
 */
export const threeSources: Plugin = {
  name: "three-sources",
  enforce: "pre",
  resolveId(id, importer) {
    if (id !== "three") return undefined;
    return this.resolve("three/src/Three.js", importer, { skipSelf: true });
  },
  load: (id) => (id.endsWith("/three/src/renderers/webxr/WebXRManager.js") ? noHeadset : undefined),
  transform: (code, id) =>
    id.endsWith(".glsl.js") ? { code: likeBuilt(code), map: null } : undefined,
};

/** What the renderer asks of its headset manager while there is none. */
const noHeadset = `
import { EventDispatcher } from "../../core/EventDispatcher.js";
export class WebXRManager extends EventDispatcher {
  enabled = false;
  isPresenting = false;
  setAnimationLoop() {}
  getEnvironmentBlendMode() {}
  dispose() {}
}`;

/**
 * The text of a shader as it stands in the library's built file, which tests run with: without
 * comments and blank lines. Patches of shaders find the same text in both.
 */
function likeBuilt(code: string): string {
  return code.replace(/\/\* glsl \*\/\s*`(.*?)`/gs, (_, shader: string) =>
    JSON.stringify(
      shader
        .trim()
        .replace(/[ \t]*\/\/.*\n/g, "")
        .replace(/[ \t]*\/\*.*?\*\//gs, "")
        .replace(/\n{2,}/g, "\n"),
    ),
  );
}
