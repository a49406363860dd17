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
/** The air around the planet, as the page's styles have it: shares of 1.6 radii, and colours. */
const AIR = [
  [0.3, "rgb(44 84 104 / 0.28)"],
  [0.52, "rgb(58 128 146 / 0.25)"],
  [0.625, "rgb(104 190 196 / 0.29)"],
  [0.68, "rgb(66 132 164 / 0.19)"],
  [0.82, "rgb(56 88 150 / 0.09)"],
  [1, "rgb(56 88 150 / 0)"],
] as const;

/** The page's own globe, full of these covers, with an empty cell in front. */
function settledGlobe(covers: readonly ImageBitmap[]) {
  const globe = new Globe({
    getImageUrl: ({ id }) => id,
    getCrop: () => COVER_CROP,
    rankRooms: (rooms) => rooms.sort((a, b) => Number(a.id) - Number(b.id)),
  });
  const room = (_: unknown, at: number) => ({ id: String(at), title: "-" }) as SphereRoom;
  globe.setCatalogue(Array.from({ length: SPHERE_LIMITS.maxRooms }, room));
  globe.drawBatch();
  for (const island of globe.islands()) {
    globe.paintPhoto(island, covers[Number(island.id) % covers.length]!);
    globe.showAtOnce(island);
  }
  const off = (normal: number[]) => Math.abs(normal[1]!);
  const front = globe.topology!.cells.reduce((best, cell) =>
    cell.sides === 6 && off(cell.normal) < off(best.normal) ? cell : best,
  );
  markColonyLife(globe.colony, front.index, 0);
  globe.mesh.quaternion.fromArray(motionFacing(front.normal).quaternion);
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
  const look = { map, transparent: true, depthTest: false, toneMapped: false };
  const shape = new THREE.PlaneGeometry(ISLAND / HEXAGON, ISLAND / HEXAGON).translate(0, 0, 1);
  const mesh = new THREE.Mesh(shape, new THREE.MeshBasicMaterial(look));
  mesh.renderOrder = 1;

  function paint(closer: number) {
    context.reset();
    // Clear black beyond the clip would draw a dark line around it.
    context.fillStyle = "rgb(255 255 255 / 0.01)";
    context.fillRect(0, 0, side, side);
    context.clip(hexagon(side / 2, side / 2, side * HEXAGON));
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
  const radius = (side * widthAt(1)) / Math.sqrt((1 + height) ** 2 - 1);
  const middle = [(0.5 + x) * side, (0.5 + y) * side] as const;
  const air = context.createRadialGradient(...middle, 0, ...middle, 1.6 * radius);
  for (const [at, color] of AIR) air.addColorStop(at, color);
  context.fillStyle = air;
  context.globalAlpha = others;
  context.fillRect(0, 0, side, side);
  context.globalAlpha = 1;
  return context;
}

/** The planet before a night sky. `home` is a square that fills the first room's hexagon. */
export function createPlanet(home: HTMLCanvasElement, covers: readonly ImageBitmap[]) {
  const renderer = new THREE.WebGLRenderer({ antialias: true, alpha: true });
  renderer.toneMapping = THREE.ACESFilmicToneMapping;
  renderer.toneMappingExposure = 1.12;
  const globe = settledGlobe(covers);
  globe.atlas!.uploadIfDue(renderer, 0, false);
  const island = homeIsland(home);
  const planet = new THREE.Group().add(globe.mesh, island.mesh);
  const stars = createSphereStars(2);
  const scene = new THREE.Scene().add(planet, stars.points);
  const camera = new THREE.PerspectiveCamera(FIELD_OF_VIEW, 1, 0.01, 100);

  return {
    draw(picture: PlanetPicture): HTMLCanvasElement {
      const { side, height, x, y, turn, others } = picture;
      renderer.setSize(side, side, false);
      island.paint(picture.closer);
      planet.rotation.set(turn * 0.35, turn, 0);
      globe.material.uniforms.uReveal.value = others;
      stars.fade(1 - others);
      camera.position.z = stars.points.position.z = 1 + height;
      camera.setViewOffset(side, side, -x * side, -y * side, side, side);
      renderer.render(scene, camera);
      const context = backdrop(picture);
      context.drawImage(renderer.domElement, 0, 0);
      return context.canvas;
    },
  };
}
