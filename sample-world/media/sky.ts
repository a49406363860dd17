/** From the night's ground through the colours of a morning to the page's paper. */
const MORNING = [
  [12, 13, 16],
  [46, 38, 47],
  [140, 99, 92],
  [226, 182, 148],
  [248, 232, 213],
  [250, 248, 243],
];

/** The colour behind the rooms, 0 at night and 1 by day, as sRGB from 0 to 255. */
export function skyColor(day: number): number[] {
  const place = Math.min(1, Math.max(0, day)) * (MORNING.length - 1);
  const from = MORNING[Math.floor(place)]!;
  const to = MORNING[Math.ceil(place)]!;
  return from.map((value, at) => Math.round(value + (to[at]! - value) * (place % 1)));
}

export const cssColor = (color: number[]) => `rgb(${color.join(",")})`;
