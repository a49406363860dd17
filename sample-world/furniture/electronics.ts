import { type Patch, place } from "../mesh/patch.ts";
import { box } from "../mesh/solids.ts";
import { lathe, tube } from "../mesh/turned.ts";
import type { Paint } from "../paint/paint.ts";
import { screenFace } from "../paint/pictures.ts";
import { cloth, lacquer } from "../paint/surfaces.ts";
import { keyboard } from "./workshop.ts";

const plate = (radius: number, from: number, to: number, paint: Paint) =>
  lathe({ paint, segments: 28, capped: true, profile: [from, to].map((y) => [radius, y]) });

/** A record with its label, lying on y = 0. */
export const record = (radius: number, label: string): Patch[] => [
  ...plate(radius, 0, 0.004, lacquer("#232122", 0.12)),
  ...plate(radius * 0.34, 0.004, 0.005, lacquer(label)),
];

/** A record player in a case with its lid up, facing +z. The visitor comes very close to it. */
export function recordPlayer(timber: Paint, metal: Paint): Patch[] {
  const grille = cloth("#d9c7a4", { thread: 0.004, depth: 2 });
  const knob = (x: number) =>
    tube({
      paint: metal,
      radius: 0.011,
      segments: 10,
      path: [0.12, 0.134].map((z) => [x, 0.04, z]),
    });
  return [
    ...box({ size: [0.343, 0.075, 0.24], round: 0.01, roundSteps: 2, paint: timber }),
    ...place(box({ size: [0.2, 0.045, 0.004], paint: grille }), { x: -0.05, y: 0.016, z: 0.12 }),
    ...[0.09, 0.13].flatMap(knob),
    ...place([...plate(0.104, 0, 0.008, metal), ...place(record(0.1, "#d9663f"), { y: 0.008 })], {
      x: -0.04,
      y: 0.075,
      z: 0.008,
    }),
    ...place(plate(0.016, 0.075, 0.1, metal), { x: 0.125, z: -0.065 }),
    ...tube({
      paint: metal,
      radius: 0.0035,
      path: [
        [0.13, 0.102, -0.09],
        [0.1, 0.102, 0.03],
        [0.035, 0.094, 0.065],
      ],
    }),
    ...place(
      box({ size: [0.343, 0.118, 0.014], round: 0.005, paint: timber, paints: { front: grille } }),
      {
        y: 0.072,
        z: -0.113,
      },
    ),
  ].map((patch) => ({ ...patch, detail: 3 }));
}

/** An open laptop, facing +z. */
export function laptop(shell: Paint, keys: Paint): Patch[] {
  const lid = [
    ...box({ size: [0.36, 0.235, 0.008], round: 0.003, paint: shell }),
    ...place(box({ size: [0.34, 0.21, 0.002], paint: keys, paints: { front: screenFace() } }), {
      y: 0.015,
      z: 0.004,
    }),
  ];
  return [
    ...box({ size: [0.36, 0.014, 0.25], round: 0.005, paint: shell }),
    ...place(keyboard(shell, keys), { y: 0.001, z: -0.035 }),
    ...place(lid, { y: 0.01, z: -0.122, pitch: -0.26 }),
  ];
}

/** A loudspeaker with two cones, facing +z. */
export function speaker(timber: Paint, height: number): Patch[] {
  const cone = (radius: number, y: number) =>
    place(record(radius * height, "#b99a62"), {
      pitch: Math.PI / 2,
      y: y * height,
      z: height * 0.3,
    });
  const front = cloth("#e4d8c2", { thread: 0.005 });
  return [
    ...box({
      size: [height * 0.6, height, height * 0.6],
      round: 0.008,
      paint: timber,
      paints: { front },
    }),
    ...cone(0.21, 0.33),
    ...cone(0.1, 0.76),
  ];
}

/** A desk on two columns, along x: its top, and its frame. */
export function liftDesk(
  width: number,
  height: number,
  top: Paint,
  steel: Paint,
): [Patch[], Patch[]] {
  const column = (x: number) =>
    place(
      [
        ...box({ size: [0.07, 0.03, 0.62], round: 0.01, paint: steel }),
        ...box({ size: [0.06, 0.42, 0.085], round: 0.006, paint: steel }),
        ...box({ size: [0.048, height - 0.03, 0.07], round: 0.006, paint: steel }),
      ],
      { x },
    );
  const plate = box({ size: [width, 0.03, 0.7], round: 0.009, paint: top, detail: 1.5 });
  const beam = box({ size: [width - 0.3, 0.04, 0.06], paint: steel });
  return [
    place(plate, { y: height - 0.03 }),
    [
      ...column(0.14 - width / 2),
      ...column(width / 2 - 0.14),
      ...place(beam, { y: height - 0.07 }),
    ],
  ];
}
