/** Pictures of a posed figure in soft studio light, drawn without a browser or a GPU. */
import { Color, Matrix4, SRGBColorSpace, Vector3 } from "three";
import { clamp, ease, mix } from "./fields.ts";
import type { Figure, FigureMesh } from "./figure.ts";
import { rawImage } from "./figure-glb.ts";
import type { Bitmap } from "./palette.ts";
import { boneMatrices, type Point, type Pose, turn } from "./rig.ts";

export interface View {
  width: number;
  height: number;
  /** What stands in the middle of the picture. */
  centre: Point;
  /** Metres from the picture's top to its bottom. */
  span: number;
  /** Degrees that the figure is turned to its left, and that the viewer looks down. */
  yaw?: number;
  pitch?: number;
}

/** A vertex as the viewer sees it: pixels right and down, and nearness. */
interface Corner {
  x: number;
  y: number;
  depth: number;
  u: number;
  v: number;
  light: number;
}

const KEY_LIGHT = new Vector3(-0.4, 0.55, 0.73).normalize();
/** Light is warmer where there is less of it. */
const LIGHT_FALLOFF = [0.9, 1, 1.06];

const OVERSAMPLING = 2;

/** A picture with smooth edges, ready to be encoded. */
export function photograph(figure: Figure, pose: Pose, view: View) {
  const large = { ...view, width: OVERSAMPLING * view.width, height: OVERSAMPLING * view.height };
  return rawImage(drawFigure(figure, pose, large)).resize(view.width);
}

/** Edges are hard and the background is clear: draw it larger than needed and scale it down. */
export function drawFigure(figure: Figure, pose: Pose, view: View): Bitmap {
  const { width, height, centre, yaw = 0, pitch = 0 } = view;
  const toViewer = new Matrix4()
    .makeRotationFromQuaternion(turn(pitch, yaw))
    .multiply(new Matrix4().makeTranslation(new Vector3(...centre).negate()));
  const sculpted = boneMatrices(figure.skeleton, figure.sculpted);
  const moves = boneMatrices(figure.skeleton, pose).map((matrix, bone) =>
    matrix.multiply(sculpted[bone]!.invert()).premultiply(toViewer),
  );
  const picture = { width, height, pixels: new Uint8Array(4 * width * height) };
  const depths = new Float32Array(width * height).fill(Number.NEGATIVE_INFINITY);
  const colour = new Color();
  for (const mesh of figure.meshes) {
    const corners = project(mesh, moves, view);
    for (let at = 0; at < mesh.indices.length; at += 3) {
      const [a, b, c] = mesh.indices.slice(at, at + 3).map((index) => corners[index]!);
      fillTriangle([a!, b!, c!], view, (pixel, between) => {
        if (between("depth") <= depths[pixel]!) return;
        depths[pixel] = between("depth");
        readImage(figure.image, between("u"), between("v"), colour);
        const [r, g, blue] = LIGHT_FALLOFF.map((power) => between("light") ** power);
        const hex = colour.setRGB(colour.r * r!, colour.g * g!, colour.b * blue!).getHex();
        picture.pixels.set([hex >> 16, (hex >> 8) & 255, hex & 255, 255], 4 * pixel);
      });
    }
  }
  return picture;
}

function project(mesh: FigureMesh, moves: Matrix4[], { width, height, span }: View): Corner[] {
  const step = new Vector3();
  return Array.from({ length: mesh.positions.length / 3 }, (_, vertex) => {
    const [point, normal] = [new Vector3(), new Vector3()];
    for (let place = 4 * vertex; place < 4 * vertex + 4; place++) {
      const [move, weight] = [moves[mesh.joints[place]!]!, mesh.weights[place]!];
      point.addScaledVector(step.fromArray(mesh.positions, 3 * vertex).applyMatrix4(move), weight);
      step.fromArray(mesh.normals, 3 * vertex).transformDirection(move);
      normal.addScaledVector(step, weight);
    }
    normal.normalize();
    return {
      x: width / 2 + (point.x * height) / span,
      y: height / 2 - (point.y * height) / span,
      depth: point.z,
      u: mesh.uvs[2 * vertex]!,
      v: mesh.uvs[2 * vertex + 1]!,
      light: 0.5 + 0.08 * normal.y + 0.52 * ease(-0.35, 1.1, normal.dot(KEY_LIGHT)),
    };
  });
}

/** Visits the pixels of a triangle that faces the viewer. */
function fillTriangle(
  [a, b, c]: [Corner, Corner, Corner],
  { width, height }: View,
  visit: (pixel: number, between: (value: keyof Corner) => number) => void,
) {
  const side = (from: Corner, to: Corner, x: number, y: number) =>
    (to.y - from.y) * (x - from.x) - (to.x - from.x) * (y - from.y);
  const area = side(a, b, c.x, c.y);
  if (area <= 0) return;
  const left = Math.max(0, Math.ceil(Math.min(a.x, b.x, c.x)));
  const right = Math.min(width - 1, Math.max(a.x, b.x, c.x));
  const bottom = Math.min(height - 1, Math.max(a.y, b.y, c.y));
  for (let y = Math.max(0, Math.ceil(Math.min(a.y, b.y, c.y))); y <= bottom; y++) {
    for (let x = left; x <= right; x++) {
      const [p, q, r] = [side(b, c, x, y), side(c, a, x, y), side(a, b, x, y)];
      if (p < 0 || q < 0 || r < 0) continue;
      visit(y * width + x, (value) => (p * a[value] + q * b[value] + r * c[value]) / area);
    }
  }
}

/** A channel from 0 to 1, some way from a pixel to the next. */
const along = (pixels: Uint8Array, at: number, share: number) =>
  mix(pixels[at]!, pixels[at + 4]!, share) / 255;

/** The colour at texture coordinates, blended between the four nearest pixels. */
export function readImage({ width, height, pixels }: Bitmap, u: number, v: number, target: Color) {
  const column = clamp(u * width - 0.5, 0, width - 2);
  const row = clamp(v * height - 0.5, 0, height - 2);
  const first = 4 * (Math.floor(row) * width + Math.floor(column));
  const [r, g, b] = [first, first + 1, first + 2].map((at) =>
    mix(along(pixels, at, column % 1), along(pixels, at + 4 * width, column % 1), row % 1),
  );
  return target.setRGB(r!, g!, b!, SRGBColorSpace);
}
