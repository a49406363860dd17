/*
 * Builds a small table lamp from simple shapes and returns its parts with functions to light and
 * release it. Its underside lies at y = 0, so the group's position is the point on the table where
 * it stands. The exported measures let placement and camera framing agree with the shapes.
 */
import {
  AdditiveBlending,
  Color,
  CylinderGeometry,
  DataTexture,
  Group,
  LinearFilter,
  Mesh,
  MeshBasicMaterial,
  PlaneGeometry,
  SphereGeometry,
} from "three";
import { disposeProp, shadedMesh } from "../prop-scene.ts";

export const BASE = { radius: 0.07, height: 0.009 };
export const SHADE = { radius: 0.125, y: 0.24 };

const DARK = new Color("#e8dcc4");
/** Beyond white, to outshine the shading of the dome. */
const LIT = new Color(2.6, 1.75, 0.8);
const GLOW_SIZE = 32;

function glowTexture(): DataTexture {
  const pixels = new Uint8Array(4 * GLOW_SIZE ** 2).fill(255);
  // Maps pixel 0 to -1 and pixel 31 to 1.
  const fromMiddle = (at: number) => (2 * at) / (GLOW_SIZE - 1) - 1;
  for (let at = 0; at < GLOW_SIZE ** 2; at++) {
    const out = fromMiddle(at % GLOW_SIZE) ** 2 + fromMiddle(Math.floor(at / GLOW_SIZE)) ** 2;
    // Halfway to the edge `out` is 0.25, so alpha is 255 × 0.75², stored as 143. In a corner `out`
    // is 2; without the clamp, squaring -1 would make it fully bright.
    pixels[4 * at + 3] = 255 * Math.max(0, 1 - out) ** 2;
  }
  const texture = new DataTexture(pixels, GLOW_SIZE, GLOW_SIZE);
  return Object.assign(texture, { magFilter: LinearFilter, needsUpdate: true });
}

/** A mushroom lamp that stands on its origin, with a pool of light below it. */
export function buildPilotLamp() {
  const { radius, height } = BASE;
  const base = shadedMesh(new CylinderGeometry(radius, radius, height, 32), "#c9a05a", [
    0,
    height / 2,
    0,
  ]);
  const stem = shadedMesh(new CylinderGeometry(0.008, 0.011, SHADE.y, 12), "#c9a05a", [
    0,
    SHADE.y / 2,
    0,
  ]);
  // Only the upper half of a sphere, flattened to a height of 0.125 × 0.85 = 0.10625.
  const dome = new SphereGeometry(SHADE.radius, 32, 12, 0, 2 * Math.PI, 0, Math.PI / 2).scale(
    1,
    0.85,
    1,
  );
  const shade = shadedMesh(dome, DARK, [0, SHADE.y, 0]);
  const lip = new CylinderGeometry(SHADE.radius, SHADE.radius * 0.94, 0.008, 32);
  const rim = shadedMesh(lip, "#c9a05a", [0, SHADE.y - 0.004, 0]);
  const map = glowTexture();
  const pool = new Mesh(
    new PlaneGeometry(0.6, 0.36).rotateX(-Math.PI / 2).translate(0, 0.002, 0),
    new MeshBasicMaterial({
      map,
      color: "#ffb866",
      transparent: true,
      depthWrite: false,
      blending: AdditiveBlending,
    }),
  );
  const group = new Group().add(base, stem, shade, rim, pool);
  return {
    group,
    base,
    shade,
    solids: [base, stem, shade, rim],
    glow(level: number) {
      // `lerpColors` doesn't clamp, so the level has to be within 0 to 1 already.
      shade.material.color.lerpColors(DARK, LIT, level);
      pool.material.opacity = 0.7 * level;
    },
    dispose() {
      disposeProp(group);
      // Disposing a material doesn't release its texture, so the map is released here.
      map.dispose();
    },
  };
}
