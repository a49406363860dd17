import type { Material } from "three";
import type { BonePalette } from "./bone-palette.ts";

/** Components by name: some phones' drivers misread `weights[k]` where `k` is no constant. */
const DECLARATIONS = /* glsl */ `
uniform highp sampler2D limbPalette;
uniform float limbPaletteHeight;
uniform float limbStrength;
attribute float limbPreserve;

vec4 limbTexel(float bone, float u) {
  return texture2D(limbPalette, vec2(u, (bone + 0.5) / limbPaletteHeight));
}

vec3 limbRotate(vec4 r, vec3 v) {
  return v + 2.0 * cross(r.xyz, cross(r.xyz, v) + r.w * v);
}

vec3 limbDirection(vec4 r, vec3 v) {
  return (bindMatrixInverse * vec4(limbRotate(r, (bindMatrix * vec4(v, 0.0)).xyz), 0.0)).xyz;
}

void limbAdd(float bone, float weight, vec4 reference, inout vec4 r, inout vec4 d, inout float scale) {
  vec4 rotation = limbTexel(bone, 0.125);
  float share = dot(rotation, reference) < 0.0 ? -weight : weight;
  r += share * rotation;
  d += share * limbTexel(bone, 0.375);
  scale += weight * limbTexel(bone, 0.625).x;
}

void limbBlend(vec4 bones, vec4 weights, out vec4 r, out vec4 d, out float scale) {
  float most = max(max(weights.x, weights.y), max(weights.z, weights.w));
  float heaviest =
    weights.x == most ? bones.x : weights.y == most ? bones.y : weights.z == most ? bones.z : bones.w;
  vec4 reference = limbTexel(heaviest, 0.125);
  r = vec4(0.0);
  d = vec4(0.0);
  scale = 0.0;
  limbAdd(bones.x, weights.x, reference, r, d, scale);
  limbAdd(bones.y, weights.y, reference, r, d, scale);
  limbAdd(bones.z, weights.z, reference, r, d, scale);
  limbAdd(bones.w, weights.w, reference, r, d, scale);
  float size = max(length(r), 0.00001);
  r /= size;
  d /= size;
  d -= r * dot(r, d);
}`;

const BLEND = /* glsl */ `
vec4 limbReal = vec4(0.0, 0.0, 0.0, 1.0);
vec4 limbDual = vec4(0.0);
float limbScale = 1.0;
float limbAmount = limbPreserve * limbStrength;
if (limbAmount > 0.0001) limbBlend(skinIndex, skinWeight, limbReal, limbDual, limbScale);`;

const KEEP_POSITION = "vec3 limbPosition = transformed;";

const MIX_POSITION = /* glsl */ `
if (limbAmount > 0.0001) {
  vec3 limbShift = limbReal.w * limbDual.xyz - limbDual.w * limbReal.xyz + cross(limbReal.xyz, limbDual.xyz);
  vec3 limbRigid = limbRotate(limbReal, (bindMatrix * vec4(limbPosition, 1.0)).xyz * limbScale) + 2.0 * limbShift;
  transformed = mix(transformed, (bindMatrixInverse * vec4(limbRigid, 1.0)).xyz, limbAmount);
}`;

const KEEP_NORMAL = /* glsl */ `
vec3 limbNormal = objectNormal;
#ifdef USE_TANGENT
vec3 limbTangent = objectTangent;
#endif`;

// The inverse bind matrix undoes the model's scale, so the rigid direction must carry that scale as
// the linear one does, or a model in centimetres would mix directions of very different lengths.
const MIX_NORMAL = /* glsl */ `
if (limbAmount > 0.0001) {
  objectNormal = mix(objectNormal, limbDirection(limbReal, limbNormal) * limbScale, limbAmount);
  #ifdef USE_TANGENT
  objectTangent = mix(objectTangent, limbDirection(limbReal, limbTangent) * limbScale, limbAmount);
  #endif
}`;

const whenSkinned = (code: string) => `\n#ifdef USE_SKINNING\n${code}\n#endif\n`;

/** Makes a lit or a shadow material keep the volume of limbs, after whatever patch it has. */
export function patch(material: Material, palette: BonePalette): void {
  const previous = material.onBeforeCompile;
  const key = `${material.customProgramCacheKey()}-limb-volume-v1`;
  material.onBeforeCompile = function (this: Material, shader, renderer) {
    previous.call(this, shader, renderer);
    shader.uniforms.limbPalette = { value: palette.texture };
    shader.uniforms.limbPaletteHeight = { value: palette.height };
    shader.uniforms.limbStrength = palette.strength;
    shader.vertexShader = shader.vertexShader
      .replace("#include <skinning_pars_vertex>", `$&${whenSkinned(DECLARATIONS)}`)
      .replace("#include <skinbase_vertex>", `$&${whenSkinned(BLEND)}`)
      .replace(
        "#include <skinning_vertex>",
        `${whenSkinned(KEEP_POSITION)}$&${whenSkinned(MIX_POSITION)}`,
      )
      .replace(
        "#include <skinnormal_vertex>",
        `${whenSkinned(KEEP_NORMAL)}$&${whenSkinned(MIX_NORMAL)}`,
      );
  };
  material.customProgramCacheKey = () => key;
  material.needsUpdate = true;
}
