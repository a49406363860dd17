import {
  BufferAttribute,
  BufferGeometry,
  Euler,
  Points,
  Quaternion,
  ShaderMaterial,
  Vector3,
} from "three";
import { linearCongruence } from "../../../lib/linear-congruence.ts";
import { clamp } from "../../../lib/numbers.ts";
import type { Orientation } from "./sphere-motion.ts";

const STAR_COUNT = 3200;
const SKY_RADIUS = 40;
const WARM = [0.62, 0.52, 0.35];
const COLD = [0.36, 0.49, 0.57];
/** Shares of the planet's turning that the stars follow. */
const NEAR_PARALLAX = 0.26;
const FAR_PARALLAX = 0.16;

const VERTEX = /* glsl */ `
uniform vec4 uNear, uFar;
uniform float uDpr, uOpacity;
attribute vec3 aStyle; // size, alpha, near
attribute vec3 aColor;
varying vec4 vColor;

void main() {
  vec4 q = aStyle.z > 0.5 ? uNear : uFar;
  vec3 turned = position + 2.0 * cross(q.xyz, cross(q.xyz, position) + q.w * position);
  gl_Position = projectionMatrix * modelViewMatrix * vec4(turned, 1.0);
  gl_PointSize = aStyle.x * uDpr;
  vColor = vec4(aColor, aStyle.y * uOpacity);
}`;

const FRAGMENT = /* glsl */ `
varying vec4 vColor;

void main() {
  float alpha = vColor.a * (1.0 - smoothstep(0.12, 1.0, 2.0 * length(gl_PointCoord - 0.5)));
  if (alpha < 0.003) discard;
  gl_FragColor = vec4(vColor.rgb, alpha);
  #include <colorspace_fragment>
}`;

/** Half of the stars lie evenly over the sky, half in a tilted band. The same at every start. */
function starGeometry(): BufferGeometry {
  const draw = linearCongruence(92741);
  const tilt = new Quaternion().setFromEuler(new Euler(0.32, 0, 0.55));
  const point = new Vector3();
  const [positions, styles, colors] = [0, 1, 2].map(() => new Float32Array(3 * STAR_COUNT));
  for (let i = 0; i < STAR_COUNT; i++) {
    const longitude = draw() * 2 * Math.PI;
    const latitude =
      i < STAR_COUNT / 2 ? Math.asin(2 * draw() - 1) : (draw() + draw() + draw() - 1.5) * 0.2;
    const ring = Math.cos(latitude);
    point.set(Math.cos(longitude) * ring, Math.sin(latitude), Math.sin(longitude) * ring);
    point
      .applyQuaternion(tilt)
      .multiplyScalar(SKY_RADIUS)
      .toArray(positions, 3 * i);
    const near = i % 4 === 0;
    styles.set([(near ? 1.3 : 0.7) + draw() * 0.9, 0.22 + draw() * 0.43, Number(near)], 3 * i);
    colors.set(draw() > 0.82 ? WARM : COLD, 3 * i);
  }
  return new BufferGeometry()
    .setAttribute("position", new BufferAttribute(positions, 3))
    .setAttribute("aStyle", new BufferAttribute(styles, 3))
    .setAttribute("aColor", new BufferAttribute(colors, 3));
}

/** The sky behind the planet. The caller keeps `points` at the camera. */
export function createSphereStars(pixelRatio = 1) {
  const uniforms = {
    uNear: { value: new Quaternion() },
    uFar: { value: new Quaternion() },
    uOpacity: { value: 1 },
    uDpr: { value: clamp(pixelRatio || 1, 1, 2) },
  };
  const material = new ShaderMaterial({
    uniforms,
    vertexShader: VERTEX,
    fragmentShader: FRAGMENT,
    transparent: true,
    depthWrite: false,
    depthTest: false,
    toneMapped: false,
  });
  const points = new Points(starGeometry(), material);
  points.name = "sphere-background-stars";
  points.renderOrder = -1;
  points.frustumCulled = false;

  const [previous, current, delta, share] = Array.from({ length: 4 }, () => new Quaternion());
  const turn = (layer: Quaternion, parallax: number) =>
    layer.premultiply(share.identity().slerp(delta, parallax)).normalize();

  return {
    points,
    /** The planet was set to this orientation without turning. */
    anchor(orientation: Orientation) {
      previous.fromArray(orientation).normalize();
    },
    /** Follows turns and not angles, which would snap after a full revolution. */
    follow(orientation: Orientation) {
      current.fromArray(orientation).normalize();
      delta.multiplyQuaternions(current, previous.invert());
      turn(uniforms.uNear.value, NEAR_PARALLAX);
      turn(uniforms.uFar.value, FAR_PARALLAX);
      previous.copy(current);
    },
    fade(amount: number) {
      uniforms.uOpacity.value = clamp(1 - amount, 0, 1);
      points.visible = uniforms.uOpacity.value > 0.001;
    },
    dispose() {
      points.geometry.dispose();
      material.dispose();
    },
  };
}
