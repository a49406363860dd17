/*
 * Composes square pictures of a planet with one detailed room in front, layered over a painted
 * night sky. The globe, the close-up island, the stars and the camera are built once and shared. A
 * draw call first sets them from its picture, then renders them with a transparent background,
 * then copies that result over a new 2D canvas holding the sky and glows. The same picture values
 * drive both layers, so the painted air stays around the rendered planet.
 */
import * as THREE from "three";
import { COVER_CROP } from "../../src/mobile-opening/plaza/gallery/cover-framing.ts";
import { markColonyLife } from "../../src/mobile-opening/plaza/sphere/sphere-colony.ts";
import { FIELD_OF_VIEW } from "../../src/mobile-opening/plaza/sphere/sphere-framing.ts";
import { Globe } from "../../src/mobile-opening/plaza/sphere/sphere-globe.ts";
import { motionFacing } from "../../src/mobile-opening/plaza/sphere/sphere-motion.ts";
import { SPHERE_LIMITS } from "../../src/mobile-opening/plaza/sphere/sphere-sample.ts";
import { createSphereStars } from "../../src/mobile-opening/plaza/sphere/sphere-stars.ts";
import type { SphereRoom } from "../../src/mobile-opening/plaza/sphere/sphere-types.ts";
import { hexagon } from "./hexagon.ts";
import { ISLAND, type PlanetPicture, widthAt } from "./planet-view.ts";
import { cssColor } from "./sky.ts";

/** The first room's hexagon in the square of its texture. */
const HEXAGON = 0.74;
/** Shares of its reach, and their colours. */
type Glow = readonly (readonly [share: number, color: string])[];
/** The air around the planet as the page's styles have it: its light side, then the whole of it. */
const LIGHT: Glow = [
  [0, "rgb(126 208 200 / 0.13)"],
  [1, "rgb(126 208 200 / 0)"],
];
/**
 * The glow reaches 1.6 planet radii, so its strongest stop, at 0.625, falls on the planet's rim:
 * 1.6 × 0.625 = 1.
 */
const AIR: Glow = [
  [0.3, "rgb(38 84 104 / 0.1)"],
  [0.52, "rgb(58 128 146 / 0.15)"],
  [0.625, "rgb(104 190 196 / 0.24)"],
  [0.68, "rgb(66 132 164 / 0.13)"],
  [0.82, "rgb(56 88 150 / 0.05)"],
  [1, "rgb(56 88 150 / 0)"],
];
/** The night's lighter middle behind it. */
const NIGHT: Glow = [
  [0, "rgb(48 84 104 / 0.3)"],
  [1, "rgb(48 84 104 / 0)"],
];

/** The page's own globe as it first stands there, without covers, and with an empty cell in front. */
function newGlobe() {
  const globe = new Globe({
    getImageUrl: ({ id }) => id,
    getCrop: () => COVER_CROP,
    // Ids are numeric strings, compared as numbers because as text "10" would come before "2".
    rankRooms: (rooms) => rooms.sort((a, b) => Number(a.id) - Number(b.id)),
  });
  const rooms = Array.from({ length: SPHERE_LIMITS.maxRooms }, (_, at) => ({
    id: String(at),
    title: " ",
    community: { favorites: SPHERE_LIMITS.maxRooms - at },
  }));
  globe.setCatalogue(rooms as SphereRoom[]);
  globe.drawBatch("0");
  const { cell } = globe.islandOf("0")!;
  markColonyLife(globe.colony, cell.index, 0);
  // Turns room 0's cell towards the camera on the z axis, where the island's own mesh lies flat at
  // z = 1.
  globe.mesh.quaternion.fromArray(motionFacing(cell.normal).quaternion);
  return globe;
}

/** The first room is seen from close by, so it has a large picture of its own. */
function homeIsland(cover: HTMLCanvasElement) {
  const side = 2048;
  const canvas = Object.assign(document.createElement("canvas"), { width: side, height: side });
  const context = canvas.getContext("2d")!;
  const map = new THREE.CanvasTexture(canvas);
  map.colorSpace = THREE.SRGBColorSpace;
  map.anisotropy = 8;
  // Without the depth test the globe can't cover the flat picture, which the render order puts
  // after it. Tone mapping is off so that the cover keeps its colours.
  const look = { map, transparent: true, depthTest: false, toneMapped: false };
  const shape = new THREE.PlaneGeometry(ISLAND / HEXAGON, ISLAND / HEXAGON).translate(0, 0, 1);
  const mesh = new THREE.Mesh(shape, new THREE.MeshBasicMaterial(look));
  mesh.renderOrder = 1;

  function paint(closer: number) {
    // The canvas is used again for each picture. The reset drops the previous clip, which would
    // otherwise confine the fill below to the hexagon.
    context.reset();
    // Clear black beyond the clip would draw a dark line around it.
    context.fillStyle = "rgb(255 255 255 / 0.01)";
    context.fillRect(0, 0, side, side);
    context.clip(hexagon(side / 2, side / 2, side * HEXAGON));
    // A hexagon of width w is 2w / √3 from corner to corner. At `closer` 1 the cover is that
    // large, about 1750 of 2048 pixels, and larger values crop it.
    const extent = (closer * side * HEXAGON * 2) / Math.sqrt(3);
    context.drawImage(cover, (side - extent) / 2, (side - extent) / 2, extent, extent);
    map.needsUpdate = true;
  }
  return { mesh, paint };
}

function backdrop({ side, height, x, y, background, others }: PlanetPicture) {
  const canvas = Object.assign(document.createElement("canvas"), { width: side, height: side });
  const context = canvas.getContext("2d")!;
  context.fillStyle = cssColor(background);
  context.fillRect(0, 0, side, side);
  // Radius of a unit sphere's outline in perspective, seen from 1 + height: at height 1 the
  // divisor is √3. The height must stay above 0, where the outline has no finite size.
  const radius = (side * widthAt(1)) / Math.sqrt((1 + height) ** 2 - 1);
  const shine = (glow: Glow, across: number, down: number, width: number, tall = width) => {
    // One unit circle serves every glow: the transform stretches it into place, as an ellipse if
    // `tall` differs. Each glow ends transparent, so the corners of the filled square stay clear.
    const light = context.createRadialGradient(0, 0, 0, 0, 0, 1);
    for (const [at, color] of glow) light.addColorStop(at, color);
    context.setTransform(width, 0, 0, tall, across, down);
    context.fillStyle = light;
    context.fillRect(-1, -1, 2, 2);
  };
  const [middle, level] = [(0.5 + x) * side, (0.5 + y) * side];
  context.globalAlpha = others;
  shine(NIGHT, side / 2, 0.48 * side, 0.323 * side, 0.277 * side);
  shine(AIR, middle, level, 1.6 * radius);
  shine(LIGHT, middle - 0.35 * radius, level - 0.45 * radius, 1.3 * radius);
  // The caller copies the rendering onto this context, which needs pixel coordinates and full
  // opacity again.
  context.resetTransform();
  context.globalAlpha = 1;
  return context;
}

/** The planet before a night sky. `home` is a square that fills the first room's hexagon. */
export function createPlanet(home: HTMLCanvasElement) {
  const renderer = new THREE.WebGLRenderer({ antialias: true, alpha: true });
  renderer.toneMapping = THREE.ACESFilmicToneMapping;
  renderer.toneMappingExposure = 1.12;
  const globe = newGlobe();
  globe.atlas!.uploadIfDue(renderer, 0, false);
  const island = homeIsland(home);
  const planet = new THREE.Group().add(globe.mesh, island.mesh);
  const stars = createSphereStars(2);
  const scene = new THREE.Scene().add(planet, stars.points);
  const camera = new THREE.PerspectiveCamera(FIELD_OF_VIEW, 1, 0.01, 100);

  return {
    draw(picture: PlanetPicture): HTMLCanvasElement {
      const { side, height, x, y, others } = picture;
      renderer.setSize(side, side, false);
      island.paint(picture.closer);
      globe.material.uniforms.uReveal.value = others;
      stars.fade(1 - others);
      // The stars move along with the camera, so they keep their distance while the planet
      // shrinks.
      camera.position.z = stars.points.position.z = 1 + height;
      // Shifting the view moves the middle without turning the camera. With x = 0.1 and side 1000
      // the offset is -100 and the planet stands at 600, just where `backdrop` puts its air.
      camera.setViewOffset(side, side, -x * side, -y * side, side, side);
      renderer.render(scene, camera);
      const context = backdrop(picture);
      // Has to follow the rendering without an await, since this renderer doesn't preserve its
      // drawing buffer.
      context.drawImage(renderer.domElement, 0, 0);
      return context.canvas;
    },
  };
}
