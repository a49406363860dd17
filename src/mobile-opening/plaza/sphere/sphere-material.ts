import { DoubleSide, ShaderMaterial, type Texture } from "three";

/** How long a photograph takes to fade in, in seconds. */
export const ARRIVAL_SECONDS = 0.45;

const SHARED = /* glsl */ `
uniform float uCollapse, uFlatten, uMapActive;
varying vec2 vUv, vLocal;
varying vec3 vNormal, vToEye, vTint;
varying vec3 vMeta; // kind, heat, edge weight
varying vec4 vGlow; // pulse, beacon, twinkle, arrival
varying float vReveal, vMapOpacity; // a negative opacity: not on its way to the map
`;

const VERTEX = /* glsl */ `
${SHARED}
uniform float uTime, uMotion, uReveal;
attribute vec3 aCenter, aTint, aMap;
attribute vec4 aMeta;
attribute vec2 aLocal, aMapUv;
attribute float aReady, aLife;

const float TURN = 6.28318530718;

void main() {
  float kind = aMeta.x, heat = aMeta.y, phase = aMeta.z;
  float wave = 0.5 + 0.5 * sin(TURN * (uTime / (3.0 + 2.0 * phase) + phase));
  float pulse = mix(0.5, wave, uMotion);
  float beacon = smoothstep(0.62, 0.96, heat) * pulse * pulse;
  float twinkle = pow(max(sin(0.39 * uTime + 1.7 * TURN * phase), 0.0), 20.0) * 0.14 * uMotion;
  // A photograph that is to show at once arrived a fade ago, which at the start is before zero.
  float arrival = aReady < -0.5
    ? 0.32
    : mix(1.0, smoothstep(0.0, ${ARRIVAL_SECONDS}, uTime - aReady), uMotion);
  float reveal = smoothstep(0.34 * phase, 0.34 * phase + 0.66, uReveal);
  float breath = 1.0 + (wave - 0.5) * 0.10 * uMotion * (1.0 - uFlatten);

  float size = breath * (0.3 + 0.7 * reveal) * (0.22 + 0.78 * aLife) * (1.0 - 0.25 * uCollapse);
  vec3 point = kind < 2.5 ? aCenter + (position - aCenter) * size : position;
  vec4 world = modelMatrix * vec4(point * (1.0 - 0.14 * uCollapse), 1.0);
  gl_Position = projectionMatrix * viewMatrix * world;

  vUv = uv;
  vMapOpacity = uMapActive > 0.5 ? aMap.z : -1.0;
  if (vMapOpacity >= 0.0) {
    float w = mix(gl_Position.w, 1.0, uFlatten);
    gl_Position = vec4(mix(gl_Position.xy / gl_Position.w, aMap.xy, uFlatten) * w, 0.0, w);
    vUv = mix(uv, aMapUv, uFlatten);
  }
  // One draw call paints in cell order, which would lay far islands over near ones. So depth has
  // two layers: whole photographs in front, and all that is seen through at exactly zero.
  vec3 centre = mat3(modelMatrix) * aCenter;
  bool near = dot(centre, cameraPosition - centre) > 0.0 && uFlatten * uMapActive < 0.35;
  bool solid = vMapOpacity >= 0.0 || (kind < 1.5 && near && reveal * aLife > 0.6);
  float layer = vMapOpacity >= 0.0 ? 0.5 : 0.1;
  gl_Position.z = solid ? -(layer + 0.3 * phase) * gl_Position.w : 0.0;

  vLocal = aLocal;
  vNormal = mat3(modelMatrix) * normal;
  vToEye = cameraPosition - world.xyz;
  vTint = aTint;
  vMeta = vec3(kind, heat, aMeta.w);
  vGlow = vec4(pulse, beacon, twinkle, arrival);
  vReveal = reveal * aLife;
}`;

const FRAGMENT = /* glsl */ `
${SHARED}
uniform sampler2D uAtlas;
uniform float uMapHandoff;

vec4 frontPhotograph(vec3 photo, vec3 outward) {
  float light = 1.10 + 0.20 * max(dot(outward, normalize(vec3(-0.45, 0.62, 0.8))), 0.0);
  float rim = 1.0 - smoothstep(0.0, 0.045, vMeta.z);
  return vec4(
    mix(photo * light, vTint * (0.78 + 0.16 * vGlow.x), 0.78 * rim),
    (0.96 + 0.035 * vMeta.y * sqrt(max(vMeta.y, 0.0))) * (0.80 + 0.20 * vGlow.w));
}

vec4 rearPhotograph(vec3 photo, float facing) {
  return vec4(0.55 * photo + 0.018 * vTint, (0.36 + 0.04 * vMeta.y) * (0.86 + 0.14 * facing));
}

vec4 halo() {
  return vec4(
    vTint * (0.78 + 0.18 * vGlow.x + 0.08 * vGlow.y),
    pow(clamp(vMeta.z, 0.0, 1.0), 1.6) * (0.48 + 0.16 * vMeta.y)
      * (0.65 + 0.25 * vGlow.x + 0.10 * vGlow.y) * vGlow.w);
}

vec4 dust(float facing) {
  float speck = 1.0 - smoothstep(0.0, 1.0, length(vLocal));
  return vec4(0.45, 0.72, 0.62, speck * (0.32 + 0.40 * vGlow.x + 0.20 * vGlow.z) * sqrt(facing));
}

void main() {
  vec3 outward = normalize(vNormal);
  float cosine = dot(outward, normalize(vToEye));
  bool front = cosine > 0.0;
  vec3 photo = texture2D(uAtlas, vUv).rgb;

  vec4 color;
  if (vMeta.x < 1.5) {
    color = front ? frontPhotograph(photo, outward) : rearPhotograph(photo, -cosine);
    color.a *= vReveal * (1.0 - 0.3 * uCollapse);
  } else if (vMeta.x < 2.5) {
    color = halo();
    color.a *= front ? vReveal * (1.0 - 0.55 * uCollapse) : 0.0;
  } else {
    color = dust(abs(cosine));
    color.a *= (1.0 - 0.5 * uCollapse) * (front ? 1.0 : 0.12);
  }

  float onMap = vMapOpacity >= 0.0 ? uFlatten : 0.0;
  if (vMapOpacity >= 0.0) {
    color.rgb = mix(color.rgb, photo, onMap);
    color.a = mix(color.a, vMapOpacity, smoothstep(0.65, 1.0, onMap)) * (1.0 - uMapHandoff);
  } else {
    color.a *= 1.0 - uMapActive * smoothstep(0.0, 0.7, uFlatten);
  }
  if (color.a < 0.002) discard;

  gl_FragColor = color;
  #include <tonemapping_fragment>
  // The page shows its images untoned, and the map's end must not be told from them.
  gl_FragColor.rgb = mix(gl_FragColor.rgb, photo, onMap);
  #include <colorspace_fragment>
}`;

/** Animates the whole colony from a few uniforms, and flattens mapped photographs onto the map. */
export function createSphereColonyMaterial(atlas: Texture | null = null) {
  const uniforms = {
    uAtlas: { value: atlas },
    /** Seconds. */
    uTime: { value: 0 },
    /** 0 freezes all that moves by itself. */
    uMotion: { value: 1 },
    uReveal: { value: 1 },
    uCollapse: { value: 0 },
    uFlatten: { value: 0 },
    uMapActive: { value: 0 },
    uMapHandoff: { value: 0 },
  };
  const material = new ShaderMaterial({
    vertexShader: VERTEX,
    fragmentShader: FRAGMENT,
    transparent: true,
    side: DoubleSide,
    forceSinglePass: true,
  });
  Object.assign(material.defaultAttributeValues, { aMap: [0, 0, -1], aMapUv: [0, 0] });
  return Object.assign(material, { uniforms });
}
