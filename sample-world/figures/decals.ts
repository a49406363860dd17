/** Flat drawings, such as eyes and lips, laid onto the front of a shape as thin sheets. */
import { SplineCurve, Vector2 } from "three";
import { type Field, frontOf, mix, normalAt } from "./fields.ts";
import type { Sheet, Vertex } from "./figure.ts";
import type { Ramp } from "./palette.ts";
import type { Weights } from "./skin.ts";

export type Spot = readonly [x: number, y: number];
/** Columns of equally many spots: from left to right, each from the bottom up. */
export type Drawing = Spot[][];

const COLUMNS = 14;

/** All that lies between two curves; `bounds` gives the lower and the upper y at an x. */
export function area(left: number, right: number, bounds: (x: number) => Spot, rows = 3): Drawing {
  return Array.from({ length: COLUMNS + 1 }, (_, column) => {
    // Round ends need their columns closer together.
    const x = mix(left, right, (1 - Math.cos((Math.PI * column) / COLUMNS)) / 2);
    const [low, high] = bounds(x);
    return Array.from({ length: rows }, (_, row): Spot => [x, mix(low, high, row / (rows - 1))]);
  });
}

/** Half the height of an ellipse of this width and the height 2, at a distance from its middle. */
export const roundness = (offset: number, halfWidth: number) =>
  Math.sqrt(Math.max(0, 1 - (offset / halfWidth) ** 2));

export function oval([cx, cy]: Spot, halfWidth: number, halfHeight = halfWidth): Drawing {
  return area(cx - halfWidth, cx + halfWidth, (x) => {
    const half = halfHeight * roundness(x - cx, halfWidth);
    return [cy - half, cy + half];
  });
}

/** A brush stroke from left to right through the spots, thinner towards its ends. */
export function stroke(through: Spot[], halfWidth: number): Drawing {
  const curve = new SplineCurve(through.map(([x, y]) => new Vector2(x, y)));
  return Array.from({ length: COLUMNS + 1 }, (_, column) => {
    const t = (1 - Math.cos((Math.PI * column) / COLUMNS)) / 2;
    const [at, along] = [curve.getPoint(t), curve.getTangent(t)];
    const half = halfWidth * (0.15 + 0.85 * Math.sqrt(Math.abs(Math.sin(Math.PI * t))));
    return [-half, half].map((off): Spot => [at.x - along.y * off, at.y + along.x * off]);
  });
}

/** The same drawing on the other side of the middle plane. */
export function flipped(drawing: Drawing): Drawing {
  return drawing.map((column) => column.map(([x, y]): Spot => [-x, y])).reverse();
}

export interface Decal {
  drawing: Drawing;
  ramp: Ramp;
  /** Metres before the surface: what has more lies on top. */
  lift: number;
  /** `height` runs from 0 at the bottom of a column to 1 at its top; it also drives the ramp. */
  weights(spot: Spot, height: number): Weights;
  /** Where each morph target moves a spot. */
  morphs?: Record<string, (spot: Spot, height: number) => Spot>;
  material?: string;
}

export function layDecal(shape: Field, decal: Decal): Sheet {
  const { drawing, ramp, lift, material, morphs = {} } = decal;
  const rows = drawing[0]!.length;
  const vertices = drawing.flat().map((spot, index): Vertex => {
    const height = (index % rows) / (rows - 1);
    const point = frontOf(shape, ...spot, lift);
    const targets = Object.entries(morphs).map(([name, move]) => [
      name,
      frontOf(shape, ...move(spot, height), lift),
    ]);
    return {
      point,
      normal: normalAt(shape, point, 0.002),
      weights: decal.weights(spot, height),
      paint: height,
      morphs: Object.fromEntries(targets),
    };
  });
  const indices: number[] = [];
  for (let at = 0; at < vertices.length - rows; at++) {
    if (at % rows < rows - 1) indices.push(at, at + rows, at + 1, at + 1, at + rows, at + rows + 1);
  }
  return { vertices, indices, ramp, material };
}
