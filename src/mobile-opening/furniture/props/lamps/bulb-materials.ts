import { Color, type IUniform, type MeshBasicMaterial } from "three";
import { FINAL_COLOR } from "./bulb-partition.ts";

const WARM = new Color(1, 0.52, 0.16);

/** A copy that still blends the room's lights, and then changes `outgoingLight` by `statement`. */
function withFinalColor(
  source: MeshBasicMaterial,
  tag: string,
  uniforms: Record<string, IUniform>,
  statement: string,
) {
  // A clone has neither the hook nor the program key of its source.
  const material = source.clone();
  const key = `${source.customProgramCacheKey() || "basic"}|${tag}`;
  const declarations = Object.entries(uniforms).map(
    ([name, { value }]) => `uniform ${value instanceof Color ? "vec3" : "float"} ${name};\n`,
  );
  material.customProgramCacheKey = () => key;
  material.onBeforeCompile = (shader, renderer) => {
    source.onBeforeCompile(shader, renderer);
    if (!shader.fragmentShader.includes(FINAL_COLOR))
      throw new Error("Unsupported original bulb shader");
    Object.assign(shader.uniforms, uniforms);
    shader.fragmentShader =
      declarations.join("") +
      shader.fragmentShader.replace(FINAL_COLOR, `${statement}\n${FINAL_COLOR}`);
  };
  return material;
}

/** The baked colour is always dimmed: a bulb that was baked white would look the same on and off. */
export function bulbMaterial(source: MeshBasicMaterial, level: IUniform<number>) {
  const material = withFinalColor(
    source,
    "original-source6-surface-v1",
    { uOriginalBulbLevel: level, uOriginalBulbWarm: { value: WARM } },
    "outgoingLight = 0.18 * outgoingLight + uOriginalBulbWarm * uOriginalBulbLevel;",
  );
  material.name = "greyblue-original-bulb-emission";
  return material;
}

/** The lamp's body catches its bulb's light, the more the lighter it is. */
export const shadeMaterial = (source: MeshBasicMaterial, level: IUniform<number>) =>
  withFinalColor(
    source,
    "source6-original-shade-transmission",
    { uOriginalShadeLevel: level, uOriginalShadeWarm: { value: WARM } },
    "outgoingLight *= 1.0 + 1.6 * uOriginalShadeWarm * uOriginalShadeLevel;",
  );
