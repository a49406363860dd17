import { bend, createPatch, type Patch, place } from "../mesh/patch.ts";
import { box, cushion } from "../mesh/solids.ts";
import { lathe, tube } from "../mesh/turned.ts";
import type { Paint } from "../paint/paint.ts";
import { lacquer } from "../paint/surfaces.ts";
import { shaped, vessel } from "./decor.ts";

/** A counter with a fluted front towards +z, a rail for the feet and a thick top. */
export function barCounter(front: Paint, top: Paint, rail: Paint): Patch[] {
  const [width, depth, height, plate] = [2.1, 0.9, 1.04, 0.05];
  const flutes = Array.from({ length: 25 }, (_, i) =>
    tube({
      paint: front,
      radius: 0.038,
      segments: 8,
      seed: i,
      detail: 0.7,
      path: [0.08, height - plate].map((y) => [-0.96 + i * 0.08, y, 0.3]),
    }),
  );
  const brackets = [-0.8, 0, 0.8].map((x) =>
    tube({ paint: rail, radius: 0.008, path: [0.3, 0.41].map((z) => [x, 0.2, z]) }),
  );
  return [
    ...place(box({ size: [2, height - plate, 0.7], paint: front, detail: 0.7 }), { z: -0.05 }),
    ...flutes.flat(),
    ...brackets.flat(),
    ...tube({ paint: rail, radius: 0.014, path: [-0.95, 0.95].map((x) => [x, 0.2, 0.41]) }),
    ...place(box({ size: [width, plate, depth], round: 0.012, paint: top, detail: 1.6 }), {
      y: height - plate,
    }),
  ];
}

/** Two groups over a drip tray, and cups that warm on top. It is worked from +z. */
export function espressoMachine(body: Paint, steel: Paint, china: Paint): Patch[] {
  const group = (x: number) => [
    ...tube({ paint: steel, radius: 0.032, path: [0.15, 0.21].map((y) => [x, y, 0.1]) }),
    ...tube({ paint: body, radius: 0.011, path: [0.12, 0.24].map((z) => [x, 0.16, z]) }),
  ];
  return [
    ...box({ size: [0.5, 0.05, 0.36], round: 0.01, paint: steel }),
    ...place(box({ size: [0.5, 0.2, 0.22], round: 0.02, paint: body }), { y: 0.04, z: -0.07 }),
    ...place(box({ size: [0.5, 0.13, 0.34], round: 0.035, roundSteps: 2, paint: body }), {
      y: 0.2,
      z: -0.01,
    }),
    ...[-0.11, 0.11].flatMap(group),
    ...[-0.15, -0.05, 0.05, 0.15].flatMap((x) =>
      place(vessel(shaped("cup", 0.035, 0.055), china, 12), { x, y: 0.33, z: x * 0.2 }),
    ),
  ];
}

/** A layer cake with berries, on a plate with a foot. */
export function cakeStand(china: Paint): Patch[] {
  const layer = (color: string, y: number, height: number) =>
    lathe({
      paint: lacquer(color, 0.05),
      segments: 20,
      capped: true,
      profile: [y, y + height].map((at) => [0.1, at]),
    });
  const berry = cushion({
    size: [0.026, 0.028, 0.026],
    power: 2,
    cells: 2,
    paint: lacquer("#b8352f"),
  });
  const stand = [
    [0.06, 0],
    [0.018, 0.03],
    [0.02, 0.07],
    [0.14, 0.085],
  ] as const;
  return [
    ...lathe({ paint: china, segments: 20, capped: true, profile: stand }),
    ...layer("#c98f52", 0.085, 0.05),
    ...layer("#f8efdf", 0.135, 0.025),
    ...[0, 1, 2, 3, 4, 5].flatMap((i) =>
      place(berry, { x: Math.cos(i * 1.047) * 0.068, y: 0.157, z: Math.sin(i * 1.047) * 0.068 }),
    ),
  ];
}

/** A round top on one iron column. */
export function bistroTable(top: Paint, iron: Paint, radius: number): Patch[] {
  const column = [
    [0.19, 0],
    [0.18, 0.015],
    [0.04, 0.05],
    [0.022, 0.12],
    [0.022, 0.66],
    [0.08, 0.7],
  ] as const;
  const size = [radius * 2, 0.03, radius * 2] as [number, number, number];
  return [
    ...lathe({ paint: iron, segments: 18, capped: true, profile: column }),
    ...place(cushion({ size, power: [2, 7, 2], cells: [12, 2, 12], paint: top }), { y: 0.7 }),
  ];
}

/** One moulded shell on splayed legs, facing +z. Its seat is a low, raked scoop, nowhere flat. */
export function shellChair(paint: Paint, legs: Paint): Patch[] {
  const [seat, radius, back, lean] = [0.33, 0.1, 0.42, 1.12];
  const [bottom, rake, rim] = [0.27, 0.33, 0.1];
  const shell = createPatch({
    paint,
    // Padded: the default resident sinks into a seat by as much as this.
    sheet: 0.05,
    us: 12,
    vs: 22,
    at(u, v) {
      const along = v * (seat + radius * lean + back);
      const angle = Math.min(lean, Math.max(0, (along - seat) / radius));
      const up = Math.max(0, along - seat - radius * lean);
      const side = u * 2 - 1;
      const front = Math.max(0, 1 - along / seat);
      const curl = rim * Math.abs(side) ** 1.5 * (1 - 0.85 * front ** 1.5);
      const ends = 1 - 0.3 * Math.abs(v * 2 - 1) ** 6;
      const y =
        radius * (1 - Math.cos(angle)) +
        up * Math.sin(lean) +
        rake * seat * front -
        0.02 * front ** 8;
      const z = 0.23 - Math.min(along, seat) - radius * Math.sin(angle) - up * Math.cos(lean);
      return [side * 0.27 * ends, bottom + y + curl * Math.cos(angle), z + curl * Math.sin(angle)];
    },
  });
  const leg = (x: number, z: number) =>
    tube({
      paint: legs,
      radius: [0.009, 0.015],
      path: [
        [x * 0.2, 0, z * 0.21],
        [x * 0.09, bottom + rake * (0.1 + z * 0.08), z * 0.08],
      ],
    });
  return [shell, ...[-1, 1].flatMap((x) => [-1, 1].flatMap((z) => leg(x, z)))];
}

/** A board on a wall, with its top on y = 0. */
export const wallShelf = (width: number, paint: Paint): Patch[] =>
  place(box({ size: [width, 0.03, 0.2], round: 0.005, paint, hidden: ["back"] }), {
    y: -0.03,
    z: 0.1,
  });

/** An open book, its leaves arching from the spine along z. */
export function openBook(cover: Paint, page: Paint): Patch[] {
  const leaves = (side: number) =>
    bend(
      place(
        box({
          size: [0.15, 0.012, 0.21],
          cells: 6,
          paint: lacquer("#efe6d2"),
          paints: { top: page },
        }),
        {
          x: side * 0.076,
        },
      ),
      ([x, y, z]) => [
        x,
        0.004 + y * (0.5 + 1.7 * Math.sin(Math.sqrt(Math.abs(x) / 0.152) * 2.6)),
        z,
      ],
    );
  return [...box({ size: [0.32, 0.004, 0.22], paint: cover }), ...leaves(-1), ...leaves(1)].map(
    (patch) => ({ ...patch, detail: 2.5 }),
  );
}
