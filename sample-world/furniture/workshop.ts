/*
 * Builds pieces of furniture as lists of patches, from boxes, tubes and one free sheet, each
 * around its own origin so that the caller can place the result in a room. Pieces with a wall side
 * turn it towards -z and leave out faces nobody sees. Fine detail such as holes and keys is not
 * modelled: a small paint wraps another one and changes or chooses the colour per point. The
 * functions share no state.
 */
import { createPatch, type Patch, place, type Vec3 } from "../mesh/patch.ts";
import { box, cushion } from "../mesh/solids.ts";
import { tube } from "../mesh/turned.ts";
import type { Paint } from "../paint/paint.ts";
import { canvasInProgress, screenFace } from "../paint/pictures.ts";

/** A cloth that hangs from a rod, its lower edge slightly drawn in. Stands on y = 0. */
export function tapestry(width: number, height: number, cloth: Paint, rod: Paint): Patch[] {
  return [
    createPatch({
      paint: cloth,
      sheet: 0.004,
      us: 16,
      vs: 10,
      // The ripple is scaled by 1 - v: it moves the lower edge by up to 6 mm and fades to nothing
      // at the top, so the cloth stays straight where it meets the rod.
      at: (u, v) => [
        (u - 0.5) * (width - 0.05),
        v * (height - 0.02),
        Math.sin(u * 14) * 0.006 * (1 - v),
      ],
    }),
    ...tube({
      paint: rod,
      radius: 0.011,
      path: [
        [-width / 2, height - 0.012, 0],
        [width / 2, height - 0.012, 0],
      ],
    }),
    ...[-1, 1].flatMap((side) =>
      place(box({ size: [0.02, 0.03, 0.115], paint: rod }), {
        x: side * width * 0.42,
        y: height - 0.035,
        z: -0.018,
      }),
    ),
  ];
}

/** Upright slats on a wall, with shade between them and a rail along the top; `cut` ends them. */
export function slatPanel(width: number, height: number, paint: Paint, cut: Paint): Patch[] {
  const step = 0.05;
  // Slats are laid out from the left edge in steps of 0.05, so widths that are multiples of it
  // come out even: a width of 1 gives 20 slats, with middles from -0.475 to 0.475.
  const count = Math.round(width / step);
  return [
    ...place(box({ size: [width, 0.03, 0.05], paint, paints: { top: cut }, hidden: ["back"] }), {
      y: height - 0.03,
      z: 0.019,
    }),
    ...place(box({ size: [width, height - 0.03, 0.012], paint, hidden: ["back"], detail: 0.4 }), {
      z: 0.006,
    }),
    ...Array.from({ length: count }, (_, i) =>
      place(
        box({
          size: [0.03, height - 0.03, 0.028],
          paint,
          hidden: ["back"],
          seed: i * 3,
          detail: 0.7,
        }),
        { x: -width / 2 + step * (i + 0.5), z: 0.026 },
      ),
    ).flat(),
  ];
}

/** A perforated board; its holes are painted. */
export function pegboard(width: number, height: number, paint: Paint): Patch[] {
  // The remainder finds the place within a cell of 0.05, measured from its middle. A point closer
  // than about 0.0067, the root of 0.000045, is in a hole. The board's own colour is written first
  // and then darkened, so that holes keep its tint.
  const holes: Paint = {
    color(point, out) {
      paint.color(point, out);
      const [x, y] = [(point.u % 0.05) - 0.025, (point.v % 0.05) - 0.025];
      if (x * x + y * y < 0.000045) for (let c = 0; c < 3; c++) out[c]! *= 0.3;
    },
  };
  return place(
    box({
      size: [width, height, 0.018],
      round: 0.005,
      paint,
      paints: { front: holes },
      hidden: ["back"],
    }),
    { z: 0.012 },
  );
}

/** A painter's easel with a canvas on it, facing +z. */
export function easel(timber: Paint, linen: Paint): Patch[] {
  const stick = (path: Vec3[]) => tube({ paint: timber, radius: 0.013, segments: 6, path });
  const canvas = box({
    size: [0.62, 0.78, 0.025],
    round: 0.003,
    paint: linen,
    paints: { front: canvasInProgress() },
  });
  // The front legs go back 0.28 over a height of 1.62, a lean of about 0.17, which the canvas
  // repeats as its pitch. Change them together. The ledge starts at 0.68 and is 0.03 thick, hence
  // the canvas at 0.71.
  return [
    ...stick([
      [-0.3, 0, 0.18],
      [-0.04, 1.62, -0.1],
    ]),
    ...stick([
      [0.3, 0, 0.18],
      [0.04, 1.62, -0.1],
    ]),
    ...stick([
      [0, 0, -0.42],
      [0, 1.5, -0.09],
    ]),
    ...place(box({ size: [0.56, 0.03, 0.06], round: 0.004, paint: timber }), { y: 0.68, z: 0.095 }),
    ...place(canvas, { y: 0.71, z: 0.085, pitch: -0.17 }),
  ];
}

/** A screen on a foot; its face looks towards +z. */
export function monitor(shell: Paint): Patch[] {
  const face = { front: screenFace() };
  // The case reaches z = 0.011 and the screen 0.0125, so the picture lies in front of the case and
  // not in the same plane.
  return [
    ...place(box({ size: [0.2, 0.01, 0.16], round: 0.004, paint: shell }), {}),
    ...place(box({ size: [0.035, 0.16, 0.02], paint: shell }), { y: 0.01, z: -0.03 }),
    ...place(box({ size: [0.56, 0.335, 0.022], round: 0.006, paint: shell }), { y: 0.12 }),
    ...place(box({ size: [0.54, 0.312, 0.002], paint: shell, paints: face }), {
      y: 0.132,
      z: 0.0115,
    }),
  ];
}

/** Rows of keys are painted, one low box carries them. */
export function keyboard(shell: Paint, keys: Paint): Patch[] {
  const top: Paint = {
    color(point, out) {
      // The remainders repeat a key 15 times along s and 5 times along t. At s = 0.1 the first is
      // 0.5, inside a key; at s = 0.07 it is 0.05, in the gap that shows the shell.
      const [x, y] = [(point.s * 15) % 1, (point.t * 5) % 1];
      (x > 0.12 && x < 0.9 && y > 0.14 && y < 0.88 ? keys : shell).color(point, out);
    },
  };
  return box({ size: [0.29, 0.016, 0.11], round: 0.004, paint: shell, paints: { top } });
}

export function mouse(paint: Paint): Patch[] {
  return cushion({ size: [0.058, 0.03, 0.1], power: [2.4, 2.4, 2.6], cells: 5, paint });
}

/** A jar of brushes and pencils. */
export function brushes(colors: readonly Paint[], height: number): Patch[] {
  return colors.flatMap((paint, i) => {
    // Steps of 2.4 radians, about 137 degrees, keep neighbours in the list on different sides of
    // the jar.
    const angle = i * 2.4;
    return tube({
      paint,
      radius: 0.0045,
      segments: 5,
      path: [
        [Math.cos(angle) * 0.012, 0.02, Math.sin(angle) * 0.012],
        [Math.cos(angle) * 0.04, height * (0.85 + (i % 3) * 0.1), Math.sin(angle) * 0.04],
      ],
    });
  });
}
