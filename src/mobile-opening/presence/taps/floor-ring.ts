import { Color, DoubleSide, Mesh, PlaneGeometry, ShaderMaterial } from "three";

const VERTEX = /* glsl */ `
varying vec2 place;
void main() {
  place = position.xz;
  gl_Position = projectionMatrix * modelViewMatrix * vec4(position, 1.0);
}`;

const FRAGMENT = /* glsl */ `
uniform float age;
uniform float opacity;
uniform float still;
uniform vec3 tint;
varying vec2 place;

float ring(float d, float radius, float halfWidth) {
  return 1.0 - smoothstep(halfWidth, halfWidth + 0.012, abs(d - radius));
}

float ripple(float d, float start) {
  float left = 1.0 - clamp((age - start) / 1.3, 0.0, 1.0);
  return step(start, age) * left * ring(d, 0.12 + 0.34 * (1.0 - left * left), 0.006);
}

void main() {
  float d = length(place);
  float halo = (1.0 - smoothstep(0.025, 0.19, d)) * 0.2;
  float moving = ripple(d, 0.0) + ripple(d, 0.24) + halo;
  float strength = ring(d, 0.105, 0.008) * 0.68 + mix(moving, ring(d, 0.24, 0.009) * 0.65, still);
  gl_FragColor = vec4(tint, min(strength, 1.0) * opacity);
  #include <colorspace_fragment>
}`;

/** A square metre of floor with rings on it, hidden at first. `age` is in seconds. */
export function createFloorRing() {
  const uniforms = {
    age: { value: 0 },
    opacity: { value: 1 },
    still: { value: 0 },
    tint: { value: new Color("#adbfec") },
  };
  const material = new ShaderMaterial({
    uniforms,
    vertexShader: VERTEX,
    fragmentShader: FRAGMENT,
    transparent: true,
    depthWrite: false,
    side: DoubleSide,
    toneMapped: false,
  });
  const mesh = new Mesh(new PlaneGeometry(1, 1).rotateX(-Math.PI / 2), material);
  mesh.visible = false;
  return {
    mesh,
    uniforms,
    dispose() {
      mesh.removeFromParent();
      mesh.geometry.dispose();
      material.dispose();
    },
  };
}
