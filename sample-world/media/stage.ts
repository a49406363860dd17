/** Runs in the browser and draws the pictures: rooms side by side, or on their planet. */
import * as THREE from "three";
import { hexagon } from "./hexagon.ts";
import type { View } from "./lens.ts";
import { createPlanet } from "./planet.ts";
import type { PlanetPicture } from "./planet-view.ts";
import { loadRoom, renderRoom, type StageRoom } from "./stage-room.ts";

/** One room in a picture. */
export interface Pane {
  room: string;
  view: View;
  /** Time of the day's light: 0 day, 1 evening, 2 night, and all between. */
  light: number;
  /** Middle and side of the lens's square, in pixels of the picture. */
  x: number;
  y: number;
  size: number;
  /** The hexagon that the room is seen through. */
  window?: { x: number; y: number; width: number; fill: string };
  opacity?: number;
}

export interface Picture {
  width: number;
  height: number;
  background: string;
  panes: Pane[];
}

const renderer = new THREE.WebGLRenderer({
  antialias: true,
  alpha: true,
  preserveDrawingBuffer: true,
});
const rooms = new Map<string, StageRoom>();
let planet: ReturnType<typeof createPlanet> | undefined;

function draw({ width, height, background, panes }: Picture): HTMLCanvasElement {
  const canvas = Object.assign(document.createElement("canvas"), { width, height });
  const context = canvas.getContext("2d")!;
  renderer.setSize(width, height, false);
  context.fillStyle = background;
  context.fillRect(0, 0, width, height);
  for (const pane of panes) {
    renderRoom(renderer, rooms.get(pane.room)!, pane, width, height);
    context.save();
    context.globalAlpha = pane.opacity ?? 1;
    if (pane.window) {
      context.clip(hexagon(pane.window.x, pane.window.y, pane.window.width));
      context.fillStyle = pane.window.fill;
      context.fillRect(0, 0, width, height);
    }
    context.drawImage(renderer.domElement, 0, 0);
    context.restore();
  }
  return canvas;
}

const asFile = (canvas: HTMLCanvasElement) => canvas.toDataURL("image/png").replace(/^.*,/, "");

const stage = {
  async load(key: string) {
    const room = await loadRoom(`/${key}/`);
    rooms.set(key, room);
    return { min: room.bounds.min.toArray(), max: room.bounds.max.toArray() };
  },
  /** A drawn picture as a PNG file in base64. */
  picture: (picture: Picture) => asFile(draw(picture)),
  /** Makes the planet around this picture of its first room. */
  settle(home: Picture) {
    planet = createPlanet(draw(home));
  },
  planet: (picture: PlanetPicture) => asFile(planet!.draw(picture)),
};

export type Stage = typeof stage;
Object.assign(globalThis, { stage });
