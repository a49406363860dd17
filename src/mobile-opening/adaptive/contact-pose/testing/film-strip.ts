/** Clay pictures of an actor among the furniture, drawn without a browser, on one sheet. */
import { mkdir } from "node:fs/promises";
import { dirname } from "node:path";
import { Matrix4, type Object3D, Triangle, Vector3 } from "three";
import { rawImage } from "../../../../../sample-world/figures/figure-glb.ts";
import { worldTriangles } from "./slow-check.ts";

export interface FilmOptions {
  /** Where the actor faces when it is seen from its side; a quarter turn less shows its front. */
  yaw?: number;
  /** Radians that the viewer looks down. */
  pitch?: number;
  /** Keeps the picture on one place, instead of following the actor's root over the floor. */
  centre?: Vector3;
  /** Metres from the picture's top to its bottom. */
  span?: number;
  /** Pixels of one picture. */
  width?: number;
  height?: number;
  columns?: number;
}

const LIGHT = new Vector3(-0.3, 0.6, 0.74).normalize();
const [SKIN, ROOM] = [
  [236, 150, 110],
  [170, 185, 200],
];
/** The room is left out from this far before the actor, and from this far behind it; metres. */
const [NEAR, FAR] = [0.12, 1.5];

interface Picture {
  width: number;
  height: number;
  pixels: Uint8Array;
  depths: Float32Array;
}

/** The triangle's x and y are pixels; its z grows towards the viewer. */
function fill(picture: Picture, { a, b, c }: Triangle, colour: number[], nearest: number): void {
  const { width, height, pixels, depths } = picture;
  const side = (from: Vector3, to: Vector3, x: number, y: number) =>
    (to.x - from.x) * (y - from.y) - (to.y - from.y) * (x - from.x);
  const area = side(a, b, c.x, c.y);
  const [right, bottom] = [
    Math.min(width - 1, Math.max(a.x, b.x, c.x)),
    Math.min(height - 1, Math.max(a.y, b.y, c.y)),
  ];
  for (let y = Math.max(0, Math.ceil(Math.min(a.y, b.y, c.y))); y <= bottom; y += 1) {
    for (let x = Math.max(0, Math.ceil(Math.min(a.x, b.x, c.x))); x <= right; x += 1) {
      const [u, v, w] = [side(b, c, x, y) / area, side(c, a, x, y) / area, side(a, b, x, y) / area];
      const depth = u * a.z + v * b.z + w * c.z;
      if (!(u >= 0 && v >= 0 && w >= 0) || depth > nearest || depth <= depths[y * width + x])
        continue;
      depths[y * width + x] = depth;
      pixels.set(colour, 4 * (y * width + x));
    }
  }
}

/** `shoot()` after the frames that are to be seen, then `await save("strip.png")`. */
export function createFilmStrip(
  actor: { root: Object3D },
  room: Object3D,
  options: FilmOptions = {},
) {
  const { yaw = 0, pitch = 0.05, span = 2.1, width = 250, height = 360, columns = 6 } = options;
  const furniture = worldTriangles(room).flatMap(({ triangles }) => triangles);
  const turn = new Matrix4()
    .makeRotationX(pitch)
    .multiply(new Matrix4().makeRotationY(Math.PI / 2 - yaw));
  const pictures: Picture[] = [];

  function draw(
    picture: Picture,
    faces: Triangle[],
    middle: Vector3,
    tint: number[],
    nearest: number,
  ) {
    const [seen, normal] = [new Triangle(), new Vector3()];
    const corners = [seen.a, seen.b, seen.c];
    for (const face of faces) {
      seen.copy(face);
      for (const corner of corners) corner.sub(middle).applyMatrix4(turn);
      const light = 0.55 + 0.45 * seen.getNormal(normal).dot(LIGHT);
      for (const corner of corners) {
        corner.x = width / 2 + (corner.x * height) / span;
        corner.y = height / 2 - (corner.y * height) / span;
      }
      fill(picture, seen, [...tint.map((channel) => channel * light), 255], nearest);
    }
  }

  return {
    shoot(): void {
      const pixels = new Uint8Array(4 * width * height).fill(255);
      const picture = {
        width,
        height,
        pixels,
        depths: new Float32Array(width * height).fill(-FAR),
      };
      const middle = options.centre ?? actor.root.position.clone().setY(span / 2 - 0.15);
      const skin = worldTriangles(actor.root).flatMap(({ triangles }) => triangles);
      draw(picture, skin, middle, SKIN, Infinity);
      draw(picture, furniture, middle, ROOM, NEAR);
      pictures.push(picture);
    },
    async save(file: string): Promise<void> {
      const sheet = {
        width: columns * width,
        height: Math.ceil(pictures.length / columns) * height,
      };
      const pixels = new Uint8Array(4 * sheet.width * sheet.height).fill(255);
      pictures.forEach((picture, at) => {
        const corner = Math.floor(at / columns) * height * sheet.width + (at % columns) * width;
        for (let y = 0; y < height - 2; y += 1) {
          const row = picture.pixels.subarray(4 * y * width, 4 * ((y + 1) * width - 2));
          pixels.set(row, 4 * (corner + y * sheet.width));
        }
      });
      await mkdir(dirname(file), { recursive: true });
      await rawImage({ ...sheet, pixels })
        .png()
        .toFile(file);
    },
  };
}
