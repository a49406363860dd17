import { bend, type Patch, place, type Vec3 } from "../mesh/patch.ts";
import { box, cushion, pillow } from "../mesh/solids.ts";
import { tube } from "../mesh/turned.ts";
import type { Paint } from "../paint/paint.ts";

export interface SofaPlan {
  width: number;
  depth: number;
  seats: number;
  fabric: Paint;
  legs: Paint;
  /** Pillows from left to right: place along the seat (−1…1), size and cover. */
  pillows?: { at: number; size: number; fabric: Paint }[];
}

const SEAT_TOP = 0.44;
const ARM = 0.17;

/** A low sofa on short legs, its front towards +z. */
export function sofa({ width, depth, seats, fabric, legs, pillows = [] }: SofaPlan): Patch[] {
  const inner = width - 2 * ARM;
  const seat = inner / seats;
  const back = 0.2;
  const parts: Patch[] = [
    ...place(
      box({ size: [width - 0.02, 0.16, depth - 0.03], round: 0.035, roundSteps: 2, paint: fabric }),
      { y: 0.12 },
    ),
    ...place(
      cushion({
        size: [inner + 0.1, 0.62, back],
        power: [14, 9, 4.5],
        cells: 8,
        paint: fabric,
        hidden: ["back"],
      }),
      { y: 0.2, z: -depth / 2 + back / 2 },
    ),
    ...[-1, 1].flatMap((side) => [
      ...place(
        cushion({
          size: [ARM, 0.46, depth],
          power: [4.5, 7, 10],
          cells: 8,
          paint: fabric,
          seed: side,
        }),
        { x: side * (width / 2 - ARM / 2), y: 0.14 },
      ),
      ...[-1, 1].flatMap((end) =>
        place(taperedLeg(0.13, 0.02, legs), {
          x: side * (width / 2 - 0.09),
          z: end * (depth / 2 - 0.09),
        }),
      ),
    ]),
  ];
  // One cushion: through a seam in the middle, a sitter's probe would find the frame.
  const seatDepth = depth - back + 0.02;
  parts.push(
    ...place(
      cushion({
        size: [inner - 0.006, 0.18, seatDepth],
        power: [22, 4.2, 11],
        cells: 14,
        paint: fabric,
      }),
      { y: SEAT_TOP - 0.18, z: depth / 2 - seatDepth / 2 },
    ),
  );
  for (let i = 0; i < seats; i++) {
    const x = -inner / 2 + seat * (i + 0.5);
    parts.push(
      ...place(
        cushion({
          size: [seat - 0.01, 0.43, 0.19],
          power: [7, 5, 3],
          cells: 8,
          paint: fabric,
          seed: i + 9,
        }),
        { x, y: SEAT_TOP - 0.015, z: -depth / 2 + back + 0.075, pitch: -0.17 },
      ),
    );
  }
  for (const { at, size, fabric: cover } of pillows) {
    parts.push(
      ...place(pillow({ size: [size, size, 0.17], paint: cover, cells: 10 }), {
        x: (at * (inner - size)) / 2,
        y: SEAT_TOP + size / 2 - 0.025,
        z: -depth / 2 + back + 0.21,
        pitch: -0.3,
        turn: -at * 0.22,
        roll: at * 0.06,
      }),
    );
  }
  return parts;
}

export function taperedLeg(height: number, radius: number, paint: Paint, splay = 0): Patch[] {
  return tube({
    path: [
      [splay, 0, splay],
      [0, height, 0],
    ],
    radius: [radius * 0.65, radius],
    paint,
    detail: 0.6,
  });
}

/** A round armchair: one soft shell bent around the seat. */
export function tubChair(fabric: Paint, legs: Paint): Patch[] {
  const radius = 0.34;
  const arc = Math.PI * 1.25;
  const shell = cushion({
    size: [arc * radius, 0.5, 0.15],
    power: [16, 5, 3.5],
    cells: 18,
    paint: fabric,
  });
  const curve = ([x, y, z]: Vec3): Vec3 => {
    const angle = x / radius;
    const front = Math.abs(x / (arc * radius)) * 2;
    // The back rises well above the arms, or nobody could measure which way the chair faces.
    const height = y * (1.18 - 0.68 * front ** 1.4);
    const r = radius + z * -1;
    return [Math.sin(angle) * r, height, -Math.cos(angle) * r];
  };
  return [
    ...place(bend(shell, curve), { y: 0.36 }),
    ...place(
      cushion({ size: [0.66, 0.2, 0.66], power: [2.6, 4, 2.6], cells: 10, paint: fabric, seed: 3 }),
      { y: 0.25, z: 0.02 },
    ),
    ...place(
      cushion({ size: [0.72, 0.16, 0.72], power: [2.4, 5, 2.4], cells: 8, paint: fabric, seed: 5 }),
      { y: 0.14 },
    ),
    ...[0.25, 0.75, 1.25, 1.75].flatMap((turn) =>
      place(taperedLeg(0.16, 0.022, legs), {
        x: Math.cos(turn * Math.PI) * 0.25,
        z: Math.sin(turn * Math.PI) * 0.25,
      }),
    ),
  ];
}

/** A wooden chair with a curved rest and a thin pad. */
export function chair(frame: Paint, seat: Paint): Patch[] {
  const height = 0.45;
  const rest = (y: number, tall: number) =>
    place(
      bend(
        box({ size: [0.44, tall, 0.022], round: 0.01, cells: 6, paint: frame }),
        ([x, py, z]) => [x, py, z + 0.55 * x * x],
      ),
      { y, z: -0.235, pitch: -0.1 },
    );
  return [
    ...place(box({ size: [0.46, 0.03, 0.45], round: 0.012, paint: frame }), { y: height - 0.05 }),
    ...place(cushion({ size: [0.44, 0.05, 0.43], power: [7, 3, 7], cells: 6, paint: seat }), {
      y: height - 0.03,
    }),
    ...rest(0.7, 0.17),
    ...[-1, 1].flatMap((side) => [
      ...tube({
        path: [
          [side * 0.2, 0, 0.2],
          [side * 0.185, height - 0.03, 0.17],
        ],
        radius: [0.012, 0.018],
        paint: frame,
      }),
      ...tube({
        path: [
          [side * 0.2, 0, -0.23],
          [side * 0.185, height - 0.03, -0.185],
          [side * 0.185, 0.9, -0.26],
        ],
        radius: [0.012, 0.018, 0.012],
        paint: frame,
      }),
    ]),
  ];
}

/** A round stuffed stool. */
export function pouf(fabric: Paint, size = 0.5, height = 0.38): Patch[] {
  return cushion({ size: [size, height, size], power: [2.3, 3.4, 2.3], cells: 10, paint: fabric });
}
