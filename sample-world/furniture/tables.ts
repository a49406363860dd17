import { type Patch, place, type Vec3 } from "../mesh/patch.ts";
import { box, cushion } from "../mesh/solids.ts";
import { lathe } from "../mesh/turned.ts";
import type { Paint } from "../paint/paint.ts";
import { taperedLeg } from "./seating.ts";

/** A round low table with a soft edge on three thick legs. */
export function roundTable(top: Paint, legs: Paint, radius: number, height: number): Patch[] {
  const plate = 0.045;
  return [
    ...place(
      cushion({
        size: [radius * 2, plate, radius * 2],
        power: [2, 7, 2],
        cells: [14, 3, 14],
        paint: top,
      }),
      { y: height - plate },
    ),
    ...[0, 1, 2].flatMap((leg) => {
      const angle = (leg / 3) * Math.PI * 2 + 0.5;
      return place(
        lathe({
          profile: [
            [0.045, 0],
            [0.052, height - plate],
          ],
          capped: true,
          paint: legs,
          segments: 14,
        }),
        { x: Math.cos(angle) * radius * 0.6, z: Math.sin(angle) * radius * 0.6 },
      );
    }),
  ];
}

/** A table with a flat top on four tapered legs; the top's surface lies at `size[1]`. */
export function legTable(size: Vec3, top: Paint, legs: Paint, plate = 0.028): Patch[] {
  const [width, height, depth] = size;
  return [
    ...place(box({ size: [width, plate, depth], round: 0.009, roundSteps: 2, paint: top }), {
      y: height - plate,
    }),
    ...place(
      box({ size: [width - 0.16, 0.06, depth - 0.14], round: 0.004, paint: legs, detail: 0.6 }),
      {
        y: height - plate - 0.06,
      },
    ),
    ...[-1, 1].flatMap((x) =>
      [-1, 1].flatMap((z) =>
        place(taperedLeg(height - plate, 0.024, legs), {
          x: x * (width / 2 - 0.07),
          z: z * (depth / 2 - 0.07),
        }),
      ),
    ),
  ];
}

/** A chest with drawers or doors: `columns` × `rows` fronts with a shadow gap and small knobs. */
export function chest(
  size: Vec3,
  body: Paint,
  fronts: Paint,
  knobs: Paint,
  grid: { columns: number; rows: number; legs?: number },
): Patch[] {
  const [width, height, depth] = size;
  const legs = grid.legs ?? 0.12;
  const tall = height - legs;
  const gap = 0.006;
  const cellWidth = (width - 0.04) / grid.columns;
  const cellHeight = (tall - 0.04) / grid.rows;
  const parts = place(
    box({ size: [width, tall, depth - 0.015], round: 0.008, paint: body, hidden: ["back"] }),
    { y: legs, z: -0.0075 },
  );
  for (let column = 0; column < grid.columns; column++) {
    for (let row = 0; row < grid.rows; row++) {
      const x = -width / 2 + 0.02 + cellWidth * (column + 0.5);
      const y = legs + 0.02 + cellHeight * row;
      parts.push(
        ...place(
          box({
            size: [cellWidth - gap, cellHeight - gap, 0.018],
            round: 0.004,
            paint: fronts,
            hidden: ["back"],
            seed: column * 7 + row,
          }),
          { x, y: y + gap / 2, z: depth / 2 - 0.012 },
        ),
        ...place(cushion({ size: [0.026, 0.026, 0.026], power: 2, cells: 3, paint: knobs }), {
          x: grid.rows > 1 ? x : x + (column % 2 ? -1 : 1) * (cellWidth / 2 - 0.05),
          y: y + cellHeight / 2 - 0.013 + (grid.rows > 1 ? 0 : cellHeight * 0.1),
          z: depth / 2 + 0.014,
        }),
      );
    }
  }
  for (const x of [-1, 1]) {
    for (const z of [-1, 1]) {
      parts.push(
        ...place(taperedLeg(legs + 0.005, 0.018, body), {
          x: x * (width / 2 - 0.06),
          z: z * (depth / 2 - 0.06),
        }),
      );
    }
  }
  return parts;
}

/** Open shelves between two sides; answers the heights on which things can stand. */
export function shelves(size: Vec3, paint: Paint, boardsCount: number) {
  const [width, height, depth] = size;
  const thick = 0.022;
  const levels = Array.from(
    { length: boardsCount },
    (_, i) => 0.06 + ((height - 0.06 - thick) * i) / (boardsCount - 1),
  );
  const patches = [
    ...[-1, 1].flatMap((side) =>
      place(box({ size: [thick, height, depth], round: 0.004, paint, seed: side }), {
        x: side * (width / 2 - thick / 2),
      }),
    ),
    ...levels.flatMap((y, i) =>
      place(box({ size: [width - 2 * thick, thick, depth - 0.01], paint, seed: i }), { y }),
    ),
    ...place(
      box({ size: [width - 2 * thick, height - 0.06, 0.008], paint, seed: 5, hidden: ["back"] }),
      {
        y: 0.06,
        z: -depth / 2 + 0.006,
      },
    ),
  ];
  return { patches, levels: levels.map((y) => y + thick) };
}
