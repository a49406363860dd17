import * as THREE from "three";
import { hexagon } from "./hexagon.ts";
import { FIELD_OF_VIEW, ISLAND, type PlanetPicture } from "./planet-view.ts";
import { cssColor } from "./sky.ts";

/** The islands lie on the corners of an icosahedron whose edges are divided by this and one more. */
const DETAIL = 4;
/** An island's hexagon in the square of its texture, which also holds its glow. */
const HEXAGON = 0.74;
const RIMS = ["#eabb62", "#dba36c", "#bd8ce4", "#e994bb", "#88c1da", "#70cbc8", "#6ac692"];

/** A globe of rooms before a night sky. Pictures are squares that fill the islands' hexagons. */
export function createPlanet(renderer: THREE.WebGLRenderer, covers: HTMLCanvasElement[]) {
  const [home, ...rooms] = covers.map((cover, at) =>
    at === 0 ? islandTexture(cover, 2048) : islandTexture(cover, 256, RIMS[at % RIMS.length]),
  );
  const globe = new THREE.Group();
  const others: { material: THREE.Material; opacity: number }[] = [];
  evenPlaces().forEach((place, at) => {
    const map = at === 0 ? home! : rooms[Math.floor(noise(at + 0.5) * rooms.length)]!;
    const width = at === 0 ? ISLAND : ISLAND * (0.66 + 0.32 * noise(at));
    // The far side shows through, faintly.
    for (const [side, opacity] of [
      [THREE.BackSide, 0.2],
      [THREE.FrontSide, 1],
    ] as const) {
      const settings = { map, side, opacity, transparent: true, depthWrite: false };
      const material = new THREE.MeshBasicMaterial(settings);
      const island = new THREE.Mesh(new THREE.PlaneGeometry(1, 1), material);
      island.scale.setScalar(width / HEXAGON);
      island.position.copy(place);
      island.lookAt(place.clone().multiplyScalar(2));
      globe.add(island);
      if (at > 0) others.push({ material, opacity });
    }
  });
  const sky = stars();
  others.push({ material: sky.material, opacity: 0.8 });
  const scene = new THREE.Scene();
  scene.add(globe, sky);
  const background = new THREE.Color();
  scene.background = background;
  const camera = new THREE.PerspectiveCamera(FIELD_OF_VIEW, 1, 0.01, 100);

  return {
    draw(picture: PlanetPicture): HTMLCanvasElement {
      const { side, height, x, y, turn } = picture;
      renderer.setSize(side, side, false);
      globe.rotation.set(turn * 0.35, turn, 0);
      background.setStyle(cssColor(picture.background));
      for (const { material, opacity } of others) material.opacity = opacity * picture.others;
      camera.position.z = 1 + height;
      camera.setViewOffset(side, side, -x * side, -y * side, side, side);
      renderer.render(scene, camera);
      return renderer.domElement;
    },
  };
}

/** Evenly over the globe, the first one in front. */
function evenPlaces(): THREE.Vector3[] {
  const corners = new THREE.IcosahedronGeometry(1, DETAIL).getAttribute("position");
  const places = new Map<string, THREE.Vector3>();
  for (let at = 0; at < corners.count; at++) {
    const place = new THREE.Vector3().fromBufferAttribute(corners, at).normalize();
    places.set(
      place
        .toArray()
        .map((value) => value.toFixed(4))
        .join(),
      place,
    );
  }
  const [first, ...rest] = places.values();
  const toFront = new THREE.Quaternion().setFromUnitVectors(first!, new THREE.Vector3(0, 0, 1));
  return [first!, ...rest].map((place) => place.clone().applyQuaternion(toFront));
}

/** From 0 to 1, scattered, and the same in every run. */
const noise = (seed: number) => Math.abs(Math.sin(seed * 12.9898 + 4.1) * 43758.5453) % 1;

/** The cover in its hexagon, in a soft light of the rim's colour if there is one. */
function islandTexture(cover: HTMLCanvasElement, side: number, rim?: string): THREE.Texture {
  const canvas = Object.assign(document.createElement("canvas"), { width: side, height: side });
  const context = canvas.getContext("2d")!;
  const shape = hexagon(side / 2, side / 2, side * HEXAGON);
  if (rim) {
    context.shadowColor = context.fillStyle = rim;
    context.shadowBlur = side * 0.06;
    context.fill(shape);
    context.shadowBlur = 0;
  }
  context.clip(shape);
  const extent = (side * HEXAGON * 2) / Math.sqrt(3);
  context.drawImage(cover, (side - extent) / 2, (side - extent) / 2, extent, extent);
  const texture = new THREE.CanvasTexture(canvas);
  texture.colorSpace = THREE.SRGBColorSpace;
  texture.anisotropy = 8;
  return texture;
}

function stars() {
  const positions = Array.from({ length: 900 }, (_, at) => {
    const direction = new THREE.Vector3(noise(at) - 0.5, noise(at + 0.3) - 0.5, -0.6);
    return direction.normalize().multiplyScalar(50).toArray();
  });
  const geometry = new THREE.BufferGeometry();
  geometry.setAttribute("position", new THREE.Float32BufferAttribute(positions.flat(), 3));
  const look = { color: 0xc9c6bf, size: 2.2, sizeAttenuation: false, transparent: true };
  return new THREE.Points(geometry, new THREE.PointsMaterial(look));
}
