import { type Patch, place, type Vec3 } from "../mesh/patch.ts";
import { cushion } from "../mesh/solids.ts";
import { lathe, tube } from "../mesh/turned.ts";
import { hex, type Paint } from "../paint/paint.ts";
import { lampShade } from "../paint/surfaces.ts";
import type { Lamp } from "../rooms/room.ts";

/** A light bulb: white by itself, shining while its lamp is on. */
function bulb(power: Lamp["power"]): Paint {
  const warm = hex("#ffe9c4");
  return {
    color: (_, out) => out.fill(0.7),
    glow(_, state, out) {
      if (power[state]! > 0) for (let c = 0; c < 3; c++) out[c] = warm[c]!;
    },
    clear: true,
  };
}

export interface ShadeShape {
  /** Radius at the bottom and at the top, and height. */
  bottom: number;
  top: number;
  height: number;
  color: string;
}

function shade({ bottom, top, height, color }: ShadeShape): Patch[] {
  return lathe({
    paint: lampShade(color),
    sheet: 0.003,
    segments: 28,
    profile: [0, 0.33, 0.66, 1].map((v) => [bottom + (top - bottom) * v, height * v] as const),
  });
}

export interface BuiltLamp {
  patches: Patch[];
  /** Height of the light above the lamp's foot. */
  light: number;
}

/** A floor lamp: heavy foot, thin pole, linen shade. */
export function floorLamp(
  metal: Paint,
  height: number,
  cover: ShadeShape,
  power: Lamp["power"],
): BuiltLamp {
  const shadeAt = height - cover.height;
  const light = shadeAt + cover.height * 0.45;
  return {
    light,
    patches: [
      ...lathe({
        paint: metal,
        segments: 24,
        profile: [
          [0.14, 0],
          [0.14, 0.018],
          [0.13, 0.026],
          [0.02, 0.03],
          [0, 0.032],
        ],
        capped: true,
      }),
      ...tube({
        paint: metal,
        path: [
          [0, 0.02, 0],
          [0, light - 0.05, 0],
        ],
        radius: 0.009,
      }),
      ...place(shade(cover), { y: shadeAt }),
      ...place(cushion({ size: [0.07, 0.09, 0.07], power: 2, cells: 4, paint: bulb(power) }), {
        y: light - 0.045,
      }),
    ],
  };
}

/** A table lamp on a turned body given as [radius, height] points. */
export function tableLamp(
  body: Paint,
  profile: readonly (readonly [number, number])[],
  cover: ShadeShape,
  power: Lamp["power"],
): BuiltLamp {
  const neck = profile.at(-1)![1];
  const light = neck + cover.height * 0.5;
  return {
    light,
    patches: [
      ...lathe({
        paint: body,
        segments: 24,
        profile,
        capped: true,
      }),
      ...tube({
        paint: body,
        path: [
          [0, neck - 0.01, 0],
          [0, light - 0.04, 0],
        ],
        radius: 0.008,
        segments: 6,
      }),
      ...place(shade(cover), { y: neck + 0.015 }),
      ...place(cushion({ size: [0.06, 0.075, 0.06], power: 2, cells: 4, paint: bulb(power) }), {
        y: light - 0.037,
      }),
    ],
  };
}

/** A ball of paper or milk glass on a small foot. */
export function globeLamp(
  foot: Paint,
  radius: number,
  color: string,
  power: Lamp["power"],
): BuiltLamp {
  const count = 10;
  const profile = Array.from({ length: count }, (_, i) => {
    const angle = -Math.PI / 2 + 0.25 + ((Math.PI - 0.25) * i) / (count - 1);
    return [Math.cos(angle) * radius, radius + Math.sin(angle) * radius] as const;
  });
  return {
    light: 0.03 + radius,
    patches: [
      ...lathe({
        paint: foot,
        segments: 20,
        profile: [
          [radius * 0.5, 0],
          [radius * 0.42, 0.035],
        ],
        capped: true,
      }),
      ...place(lathe({ paint: lampShade(color), sheet: 0.003, segments: 28, profile }), {
        y: 0.03,
      }),
      ...place(cushion({ size: [0.05, 0.06, 0.05], power: 2, cells: 4, paint: bulb(power) }), {
        y: radius,
      }),
    ],
  };
}

/** A desk lamp: weighted foot, two arms, a small metal hood over the light. */
export function deskLamp(metal: Paint, power: Lamp["power"]): BuiltLamp & { reach: Vec3 } {
  const elbow: Vec3 = [-0.1, 0.34, 0];
  const head: Vec3 = [0.16, 0.44, 0];
  return {
    light: head[1] - 0.05,
    reach: [head[0] + 0.02, head[1] - 0.05, head[2]],
    patches: [
      ...lathe({
        paint: metal,
        segments: 22,
        profile: [
          [0.085, 0],
          [0.085, 0.014],
          [0.015, 0.022],
          [0, 0.022],
        ],
        capped: true,
      }),
      ...tube({ paint: metal, path: [[0, 0.015, 0], elbow], radius: 0.006 }),
      ...tube({ paint: metal, path: [elbow, head], radius: 0.006 }),
      ...place(
        lathe({
          paint: metal,
          segments: 22,
          sheet: 0.003,
          profile: [
            [0.085, 0],
            [0.07, 0.045],
            [0.03, 0.085],
            [0.012, 0.095],
          ],
        }),
        { x: head[0] + 0.02, y: head[1] - 0.075 },
      ),
      ...place(cushion({ size: [0.04, 0.045, 0.04], power: 2, cells: 3, paint: bulb(power) }), {
        x: head[0] + 0.02,
        y: head[1] - 0.07,
      }),
    ],
  };
}
