import type { IUniform, Material } from "three";

/**
 * Lights an actor's own material from `uniforms`, after the hooks that the material already has.
 * `variant` tells its program from those of other lightings. Once a material: a second rewriting fails.
 */
export function bindMaterialLighting(
  material: Material,
  uniforms: Record<string, IUniform>,
  injectLighting: (fragmentShader: string) => string,
  variant: string,
) {
  const previous = material.onBeforeCompile;
  // The default key is the hook's source, so it is read before the hook changes.
  const key = `${material.customProgramCacheKey()}|${variant}`;
  material.onBeforeCompile = (shader, renderer) => {
    previous.call(material, shader, renderer);
    Object.assign(shader.uniforms, uniforms);
    shader.fragmentShader = injectLighting(shader.fragmentShader);
  };
  material.customProgramCacheKey = () => key;
  material.needsUpdate = true;
}
