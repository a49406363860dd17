/** Pictograms of posed figures. Only their shape counts: the page fills it with a text's colour. */
import type { Vector3 } from "three";

/** A line through points as the viewer sees them, +x right and +y up. A single point is a dot. */
export interface Stroke {
  through: readonly Vector3[];
  /** Of 24, which is the picture's size. */
  width: number;
}

const ROOM = 20;

/** `perMetre` gives the size, of 24, at which figures are drawn that don't need more room. */
export function pictogram(strokes: readonly Stroke[], perMetre: number): string {
  const points = strokes.flatMap(({ through }) => through);
  const [x, y] = (["x", "y"] as const).map((axis) => {
    const values = points.map((point) => point[axis]);
    const [least, most] = [Math.min(...values), Math.max(...values)];
    return { middle: (least + most) / 2, span: most - least };
  });
  const scale = Math.min(perMetre, ROOM / Math.max(x.span, y.span));
  const place = (point: Vector3) =>
    `${(12 + scale * (point.x - x.middle)).toFixed(1)} ${(12 - scale * (point.y - y.middle)).toFixed(1)}`;
  const paths = strokes.map(({ through, width }) => {
    const [first, ...others] = through.map(place);
    return `<path stroke-width="${width}" d="M${first}L${others.join(" ") || first}"/>`;
  });
  return `<svg xmlns="http://www.w3.org/2000/svg" viewBox="0 0 24 24" fill="none" stroke="#000" stroke-linecap="round" stroke-linejoin="round">${paths.join("")}</svg>\n`;
}
