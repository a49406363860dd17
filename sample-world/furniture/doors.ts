import { type Patch, place } from "../mesh/patch.ts";
import { box, cushion } from "../mesh/solids.ts";
import type { Paint } from "../paint/paint.ts";

/** A closed door in front of a wall, with its frame and two recessed fields. */
export function door(at: number, paint: Paint, knob: Paint): Patch[] {
  const [width, height] = [0.86, 2.08];
  const piece = (w: number, h: number, depth: number, x: number, y: number) =>
    place(box({ size: [w, h, depth], round: 0.005, paint, hidden: ["back"] }), {
      x: at + x,
      y,
      z: depth / 2,
    });
  return [
    ...piece(0.07, height + 0.07, 0.03, -(width + 0.07) / 2, 0),
    ...piece(0.07, height + 0.07, 0.03, (width + 0.07) / 2, 0),
    ...piece(width, 0.07, 0.03, 0, height),
    ...piece(width, height, 0.012, 0, 0),
    ...piece(width - 0.26, 0.72, 0.02, 0, 0.16),
    ...piece(width - 0.26, 0.94, 0.02, 0, 1.02),
    ...place(cushion({ size: [0.05, 0.05, 0.05], power: 2, cells: 5, paint: knob }), {
      x: at + width / 2 - 0.09,
      y: 0.98,
      z: 0.05,
    }),
  ];
}
