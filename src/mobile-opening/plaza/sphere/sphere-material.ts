import { DoubleSide, ShaderMaterial, type Texture } from "three";

/** How long a photograph takes to fade in, in seconds. */
export const ARRIVAL_SECONDS = 0.45;

/** What is the same all over a photograph, halo or speck is worked out once for each vertex. */
const SHARED = /* glsl */ `
uniform float uFlatten;
varying vec2 vUv; // in the atlas, or in a speck
varying vec3 vTint;
varying vec4 vShape; // kind, edge weight, cosine towards the eye, light
// The tint's gain, the opacity on the near and the far side, and that on the map (negative: not bound for it).
varying vec4 vLook;
`;

const VERTEX = /* glsl */ `
${SHARED}
uniform float uTime, uMotion, uReveal, uCollapse, uMapActive;
attribute vec3 aCenter, aTint, aMap;
attribute vec4 aMeta;
attribute vec2 aLocal, aMapUv;
attribute float aReady, aLife;

const float TURN = 6.28318530718;
const vec3 TO_LIGHT = normalize(vec3(-0.45, 0.62, 0.8));

vec3 photographLook(float heat, float pulse, float arrival) {
  vec2 opacity = vec2(
    (0.96 + 0.035 * heat * sqrt(max(heat, 0.0))) * (0.80 + 0.20 * arrival), 0.36 + 0.04 * heat);
  return vec3(0.78 + 0.16 * pulse, opacity * (1.0 - 0.3 * uCollapse));
}

vec3 haloLook(float heat, float pulse, float arrival) {
  float beacon = smoothstep(0.62, 0.96, heat) * pulse * pulse;
  float opacity = (0.48 + 0.16 * heat) * (0.65 + 0.25 * pulse + 0.10 * beacon) * arrival;
  return vec3(0.78 + 0.18 * pulse + 0.08 * beacon, opacity * (1.0 - 0.55 * uCollapse), 0.0);
}

vec3 dustLook(float phase, float pulse) {
  float twinkle = pow(max(sin(0.39 * uTime + 1.7 * TURN * phase), 0.0), 20.0) * 0.14 * uMotion;
  float opacity = (0.32 + 0.40 * pulse + 0.20 * twinkle) * (1.0 - 0.5 * uCollapse);
  return vec3(1.0, opacity, 0.12 * opacity);
}

void main() {
  float kind = aMeta.x, heat = aMeta.y, phase = aMeta.z;
  vec3 centre = mat3(modelMatrix) * aCenter;
  vec3 toEye = cameraPosition - centre;
  // Halos show on the near side only. Those well behind the edge are put outside the view.
  if (kind > 1.5 && kind < 2.5 && dot(centre, normalize(toEye)) < -0.2) {
    gl_Position = vec4(2.0, 2.0, 2.0, 1.0);
    return;
  }

  float wave = 0.5 + 0.5 * sin(TURN * (uTime / (3.0 + 2.0 * phase) + phase));
  float pulse = mix(0.5, wave, uMotion);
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

  vUv = kind < 2.5 ? uv : aLocal;
  float mapOpacity = uMapActive > 0.5 ? aMap.z : -1.0;
  if (mapOpacity >= 0.0) {
    float w = mix(gl_Position.w, 1.0, uFlatten);
    gl_Position = vec4(mix(gl_Position.xy / gl_Position.w, aMap.xy, uFlatten) * w, 0.0, w);
    vUv = mix(uv, aMapUv, uFlatten);
  }
  // One draw call paints in cell order, which would lay far islands over near ones. So depth has
  // two layers: whole photographs in front, and all that is seen through at exactly zero.
  bool near = dot(centre, toEye) > 0.0 && uFlatten * uMapActive < 0.35;
  bool solid = mapOpacity >= 0.0 || (kind < 1.5 && near && reveal * aLife > 0.6);
  float layer = mapOpacity >= 0.0 ? 0.5 : 0.1;
  gl_Position.z = solid ? -(layer + 0.3 * phase) * gl_Position.w : 0.0;

  vec3 outward = normalize(mat3(modelMatrix) * normal);
  float cosine = dot(outward, normalize(cameraPosition - world.xyz)), facing = abs(cosine);
  vec3 look = kind < 1.5
    ? photographLook(heat, pulse, arrival)
    : kind < 2.5 ? haloLook(heat, pulse, arrival) : dustLook(phase, pulse);
  if (kind < 1.5) look.z *= 0.86 + 0.14 * facing;
  look.yz *= kind < 2.5 ? reveal * aLife : sqrt(facing);
  if (mapOpacity < 0.0) look.yz *= 1.0 - uMapActive * smoothstep(0.0, 0.7, uFlatten);
  vTint = kind < 2.5 ? aTint : vec3(0.45, 0.72, 0.62);
  vShape = vec4(kind, aMeta.w, cosine, 1.10 + 0.20 * max(dot(outward, TO_LIGHT), 0.0));
  vLook = vec4(look, mapOpacity);
}`;

const FRAGMENT = /* glsl */ `
${SHARED}
uniform sampler2D uAtlas;
uniform float uMapHandoff;

void main() {
  float kind = vShape.x, edge = vShape.y;
  bool front = vShape.z > 0.0;
  vec3 photo = vec3(0.0);
  vec4 color = vec4(vTint * vLook.x, front ? vLook.y : vLook.z);
  if (kind > 2.5) {
    color.a *= 1.0 - smoothstep(0.0, 1.0, length(vUv));
  } else if (kind > 1.5) {
    color.a *= pow(clamp(edge, 0.0, 1.0), 1.6);
  } else {
    // Reading the atlas is the dearest part, so halos and dust don't. It has no other level.
    photo = textureLod(uAtlas, vUv, 0.0).rgb;
    color.rgb = front
      ? mix(photo * vShape.w, color.rgb, 0.78 * (1.0 - smoothstep(0.0, 0.045, edge)))
      : 0.55 * photo + 0.018 * vTint;
  }

  float onMap = vLook.w >= 0.0 ? uFlatten : 0.0;
  if (vLook.w >= 0.0) {
    color.rgb = mix(color.rgb, photo, onMap);
    color.a = mix(color.a, vLook.w, smoothstep(0.65, 1.0, onMap)) * (1.0 - uMapHandoff);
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
