import { createPatch, type Patch, place, type Vec3 } from "../mesh/patch.ts";
import { box } from "../mesh/solids.ts";
import { type Bounds, fitTo } from "../mesh/triangles.ts";
import type { Paint } from "../paint/paint.ts";

const COLUMNS = 4;

/**
 * A window from floor to head in a wall of constant x, with the room on its −x side. It is built
 * from exactly 24 plain boxes and two panes, 665 vertices in all: props that hang on this window
 * recognise it by its counts and its bounds.
 */
export function tallWindow(bounds: Bounds, frame: Paint, view: Paint): Patch[] {
  const [, height, length] = bounds.max.map((value, axis) => value - bounds.min[axis]!) as Vec3;
  const bar = (size: Vec3, y: number, z: number, x = 0) =>
    place(box({ size, paint: frame, detail: 0.7 }), { x, y, z });
  const [deep, rail] = [0.05, 0.05];
  const clear = length / COLUMNS;
  const parts = [
    ...bar([deep, rail, length], 0, 0),
    ...bar([deep, rail, length], height - rail, 0),
    ...bar([deep, height - 2 * rail, rail], rail, -(length - rail) / 2),
    ...bar([deep, height - 2 * rail, rail], rail, (length - rail) / 2),
    ...bar([0.0625, 0.012, length - 0.1], rail, 0),
  ];
  for (let i = 1; i < COLUMNS; i++) {
    parts.push(...bar([deep * 0.8, height - 2 * rail, 0.04], rail, clear * i - length / 2));
  }
  for (let i = 0; i < COLUMNS; i++) {
    const middle = clear * (i + 0.5) - length / 2;
    for (const y of [0.42, 0.86, 1.96]) parts.push(...bar([0.03, 0.028, clear - 0.05], y, middle));
    parts.push(...bar([0.014, 0.12, 0.014], 1.06, middle + clear / 2 - 0.045, -0.022));
  }
  return fitTo(
    [...parts, pane(length, height, view, true), pane(length, height, view, false)],
    bounds,
  );
}

/** One side of the glass; the room's side carries the view. */
function pane(length: number, height: number, view: Paint, inner: boolean): Patch {
  const sign = inner ? 1 : -1;
  const [w, h] = [length - 0.04, height - 0.04];
  return createPatch({
    paint: view,
    detail: inner ? 0.8 : 0.05,
    us: inner ? 12 : 3,
    vs: inner ? 4 : 5,
    normal: () => [-sign, 0, 0],
    at: (u, v) => [0, 0.02 + v * h, (u - 0.5) * w * sign],
  });
}
