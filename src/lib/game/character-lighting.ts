import { Color, ShaderChunk, Vector3 } from "three";
import { blendAt, type PerLight } from "../lights.ts";
import { finiteOr } from "../numbers.ts";

/** The light on a character: linear colours times power, unit directions towards the lights in world space. */
export interface CharacterLightingSample {
  /** Seen by normals that point up, and down. */
  sky: Color;
  ground: Color;
  key: Color;
  fill: Color;
  direction: Vector3;
  fillDirection: Vector3;
  shadowOpacity: number;
}

/** The uniform cells that a rewritten program reads; the host writes them before each draw. */
export interface CharacterLightUniforms {
  characterSky: { value: Color };
  characterGround: { value: Color };
  characterKey: { value: Color };
  characterFill: { value: Color };
  characterKeyDirection: { value: Vector3 };
  characterFillDirection: { value: Vector3 };
}

interface AuthoredStop {
  sky: string;
  ground: string;
  ambient: number;
  key: string;
  keyPower: number;
  fill: string;
  fillPower: number;
  direction: [number, number, number];
  shadow: number;
}

function lightingStop(stop: AuthoredStop): CharacterLightingSample {
  return {
    sky: new Color(stop.sky).multiplyScalar(stop.ambient),
    ground: new Color(stop.ground).multiplyScalar(stop.ambient * 0.55),
    key: new Color(stop.key).multiplyScalar(stop.keyPower),
    fill: new Color(stop.fill).multiplyScalar(stop.fillPower),
    direction: new Vector3(...stop.direction).normalize(),
    fillDirection: new Vector3(0.7, 0.45, 0.65).normalize(),
    shadowOpacity: stop.shadow,
  };
}

/** Night keeps a warm ambient floor, because baked rooms keep their lamps on. */
const STOPS: PerLight<CharacterLightingSample> = [
  lightingStop({
    ...{ sky: "#e9f1ff", ground: "#c9bfae", ambient: 0.46, shadow: 0.25 },
    ...{ key: "#fff0d9", keyPower: 1.65, fill: "#dce8ff", fillPower: 0.3 },
    direction: [-0.65, 1, -0.45],
  }),
  lightingStop({
    ...{ sky: "#c0c8e6", ground: "#b38a6d", ambient: 0.29, shadow: 0.23 },
    ...{ key: "#ffbb79", keyPower: 1.24, fill: "#c0ccff", fillPower: 0.22 },
    direction: [-0.85, 0.85, -0.4],
  }),
  lightingStop({
    ...{ sky: "#e8dacc", ground: "#a98d75", ambient: 0.29, shadow: 0.17 },
    ...{ key: "#ffd2a1", keyPower: 0.82, fill: "#c9d2e2", fillPower: 0.3 },
    direction: [-0.4, 1, 0.2],
  }),
];

export function createCharacterLightingSample(): CharacterLightingSample {
  return {
    sky: new Color(),
    ground: new Color(),
    key: new Color(),
    fill: new Color(),
    direction: new Vector3(),
    fillDirection: new Vector3(),
    shadowOpacity: 0,
  };
}

/** The light at a position between day and night, written into `out`. */
export function sampleCharacterLighting(
  position: number | undefined,
  out: CharacterLightingSample = createCharacterLightingSample(),
): CharacterLightingSample {
  const { from, to, mix } = blendAt(STOPS, finiteOr(position, 0));
  for (const colour of ["sky", "ground", "key", "fill"] as const) {
    out[colour].lerpColors(from[colour], to[colour], mix);
  }
  for (const direction of ["direction", "fillDirection"] as const) {
    out[direction].lerpVectors(from[direction], to[direction], mix).normalize();
  }
  out.shadowOpacity = from.shadowOpacity + (to.shadowOpacity - from.shadowOpacity) * mix;
  return out;
}

export function createCharacterLightUniforms(
  sample: CharacterLightingSample,
): CharacterLightUniforms {
  return {
    characterSky: { value: sample.sky.clone() },
    characterGround: { value: sample.ground.clone() },
    characterKey: { value: sample.key.clone() },
    characterFill: { value: sample.fill.clone() },
    characterKeyDirection: { value: sample.direction.clone() },
    characterFillDirection: { value: sample.fillDirection.clone() },
  };
}

export function writeCharacterLight(
  uniforms: CharacterLightUniforms,
  sample: CharacterLightingSample,
) {
  uniforms.characterSky.value.copy(sample.sky);
  uniforms.characterGround.value.copy(sample.ground);
  uniforms.characterKey.value.copy(sample.key);
  uniforms.characterFill.value.copy(sample.fill);
  uniforms.characterKeyDirection.value.copy(sample.direction);
  uniforms.characterFillDirection.value.copy(sample.fillDirection);
}

const DECLARATIONS = `
uniform vec3 characterSky;
uniform vec3 characterGround;
uniform vec3 characterKey;
uniform vec3 characterFill;
uniform vec3 characterKeyDirection;
uniform vec3 characterFillDirection;
`;

/**
 * What the renderer's own first lighting stage prepares before it visits the scene's lights: position,
 * normals, view direction and the material's reflectance tables. It leaves part of the latter out
 * of a scene without lights, which would turn these characters almost black.
 */
const SURFACE = ShaderChunk.lights_fragment_begin
  .split("IncidentLight directLight;")[0]
  .replace(/#if \( NUM_\w+_LIGHTS > 0 .*/, "#if 1");

const directLight = (colour: string, direction: string) => `
directLight.color = ${colour};
directLight.direction = normalize( ( viewMatrix * vec4( ${direction}, 0.0 ) ).xyz );
RE_Direct( directLight, geometryPosition, geometryNormal, geometryViewDir, geometryClearcoatNormal, material, reflectedLight );
`;

const LIGHTS = `${SURFACE}
IncidentLight directLight;
directLight.visible = true;
${directLight("characterKey", "characterKeyDirection")}
${directLight("characterFill", "characterFillDirection")}
float characterUp = transformNormalByInverseViewMatrix( geometryNormal, viewMatrix ).y * 0.5 + 0.5;
vec3 characterIrradiance = PI * mix( characterGround, characterSky, characterUp );
RE_IndirectDiffuse( characterIrradiance, geometryPosition, geometryNormal, geometryViewDir, geometryClearcoatNormal, material, reflectedLight );
`;

const [BEGIN, MAPS, END] = ["begin", "maps", "end"].map(
  (stage) => `#include <lights_fragment_${stage}>`,
);

/**
 * Rewrites a physical material's fragment program so that only the character's key light, fill light
 * and sky reach it: no light of the scene, no environment map.
 */
export function injectCharacterLighting(fragmentShader: string): string {
  if (![BEGIN, MAPS, END].every((stage) => fragmentShader.includes(stage))) {
    throw new Error("Unsupported character material: it lacks the physical lighting stages");
  }
  return DECLARATIONS + fragmentShader.replace(BEGIN, LIGHTS).replace(MAPS, "").replace(END, "");
}
