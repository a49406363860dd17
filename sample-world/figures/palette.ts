/**
 * A figure's one image: a strip for each colour ramp. Along a strip runs the ramp, across it the
 * shade of creases. A height or a distance fed into a ramp gives crisp stripes without unwrapping.
 */
import { Color } from "three";
import { clamp } from "./fields.ts";

export type Stop = readonly [position: number, colour: string];
/** One colour, or colours at rising positions from 0 to 1. */
export type Ramp = string | readonly Stop[];

export interface Bitmap {
  width: number;
  height: number;
  /** Red, green, blue and alpha of each pixel, row by row from the top. */
  pixels: Uint8Array;
}

const SIZE = 256;
const STRIP = 8;
/** What full shade leaves of a colour: creases are warm, as they are on skin and wool. */
const SHADE = new Color(0.46, 0.31, 0.3);
const WHITE = new Color(1, 1, 1);

/** A ramp that changes from one colour to the next at once: first colour, then stops. */
export function bands(first: string, ...stops: Stop[]): Ramp {
  const edges = stops.flatMap(([at, colour], index): Stop[] => [
    [at - 0.004, stops[index - 1]?.[1] ?? first],
    [at + 0.004, colour],
  ]);
  return [[0, first], ...edges];
}

export function createPalette() {
  const ramps: Ramp[] = [];
  return {
    /** Texture coordinates of a position on a ramp, under a light from 0 (a deep crease) to 1. */
    locate(ramp: Ramp, position: number, light: number): [u: number, v: number] {
      if (!ramps.includes(ramp)) ramps.push(ramp);
      const row = ramps.indexOf(ramp) * STRIP + 1.5 + clamp(light) * (STRIP - 3);
      if (row > SIZE) throw new RangeError(`A figure has at most ${SIZE / STRIP} ramps`);
      return [(1.5 + clamp(position) * (SIZE - 3)) / SIZE, row / SIZE];
    },
    paint: () => paintStrips(ramps),
  };
}

function paintStrips(ramps: readonly Ramp[]): Bitmap {
  const pixels = new Uint8Array(SIZE * SIZE * 4).fill(255);
  for (let y = 0; y < ramps.length * STRIP; y++) {
    const shade = SHADE.clone().lerp(WHITE, clamp(((y % STRIP) - 1) / (STRIP - 3)));
    for (let x = 0; x < SIZE; x++) {
      const colour = colourAt(ramps[Math.floor(y / STRIP)]!, clamp((x - 1) / (SIZE - 3)));
      const hex = colour.multiply(shade).getHex();
      pixels.set([hex >> 16, (hex >> 8) & 255, hex & 255], 4 * (y * SIZE + x));
    }
  }
  return { width: SIZE, height: SIZE, pixels };
}

function colourAt(ramp: Ramp, position: number): Color {
  if (typeof ramp === "string") return new Color(ramp);
  const next = ramp.findIndex(([at]) => at > position);
  if (next <= 0) return new Color(ramp.at(next)![1]);
  const [[from, before], [to, after]] = [ramp[next - 1]!, ramp[next]!];
  return new Color(before).lerp(new Color(after), (position - from) / (to - from));
}
