import type { Plugin } from "vite";

/**
 * Takes the 3D library from its single source files, of which a bundle leaves out what it doesn't
 * use; of the library's own built file it could leave out much less. What the renderer holds for
 * features that no page has is left out as well.
 */
export const threeSources: Plugin = {
  name: "three-sources",
  enforce: "pre",
  resolveId(id, importer) {
    if (id !== "three") return undefined;
    return this.resolve("three/src/Three.js", importer, { skipSelf: true });
  },
  load: (id) => (UNUSED_SHADERS.test(id) ? noShader : leftOut[id.split("/three/src/")[1]]),
  transform: (code, id) =>
    id.endsWith(".glsl.js") ? { code: likeBuilt(code), map: null } : undefined,
};

/** Of materials that nothing is made of here; a first one would fail to compile. */
const UNUSED_SHADERS =
  /\/ShaderLib\/(background|backgroundCube|cube|equirect|meshlambert|meshmatcap|meshnormal|meshphong|meshtoon|shadow|sprite|vsm)\.glsl/;
const noShader = 'export const vertex = "", fragment = "";';

/** Path in the library → what the renderer asks of that file while the feature isn't used. */
const leftOut: Record<string, string> = {
  /** Headsets. */
  "renderers/webxr/WebXRManager.js": `
import { EventDispatcher } from "../../core/EventDispatcher.js";
export class WebXRManager extends EventDispatcher {
  enabled = false;
  isPresenting = false;
  setAnimationLoop() {}
  getEnvironmentBlendMode() {}
  dispose() {}
}`,
  /** Shadows that are cast while a frame is drawn: the rooms' own are baked. */
  "renderers/webgl/WebGLShadowMap.js": `
export class WebGLShadowMap {
  enabled = false;
  render() {}
}`,
  /** Surroundings that things mirror, and that stand behind a scene. */
  "renderers/webgl/WebGLEnvironments.js": `
export class WebGLEnvironments {
  get() { return null; }
  dispose() {}
}`,
  "extras/BackgroundBlurGenerator.js": "export class BackgroundBlurGenerator {}",
  /** Pictures of more than eight bits a channel, and effects over the whole picture. */
  "renderers/webgl/WebGLOutput.js": "export class WebGLOutput {}",
  /** Settings that several programs share in one buffer. */
  "renderers/webgl/WebGLUniformsGroups.js": `
export class WebGLUniformsGroups {
  dispose() {}
}`,
};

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
