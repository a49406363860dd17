import { chance, noise, smoothstep } from "./noise.ts";
import { hex, type Paint, type Rgb } from "./paint.ts";

function lay(out: Rgb, color: Rgb, shade: number): void {
  for (let c = 0; c < 3; c++) out[c] = color[c] * shade;
}

/** Metres from the nearest joint of a grid of this step. */
const fromJoint = (place: number, step: number) =>
  Math.abs(place - Math.round(place / step) * step);

/** Square floor tiles of two colours, laid on the diagonal. */
export function chequer(light: string, dark: string, size: number): Paint {
  const colors = [hex(light), hex(dark)];
  return {
    color({ gx, gz }, out) {
      const [a, b] = [(gx + gz) * Math.SQRT1_2, (gx - gz) * Math.SQRT1_2];
      const [column, row] = [Math.floor(a / size), Math.floor(b / size)];
      const joint = smoothstep(0.001, 0.005, Math.min(fromJoint(a, size), fromJoint(b, size)));
      const wear = 0.92 + chance(column, row) * 0.1 + noise(gx * 9, gz * 9, 2) * 0.06;
      lay(out, colors[(column + row) & 1], wear * (0.75 + 0.25 * joint));
    },
  };
}

/** Upright glazed tiles up to `height`, and `above` from there. */
export function tiledDado(glaze: string, height: number, above: Paint): Paint {
  const [color, grout] = [hex(glaze), hex("#d9d2c2")];
  const [wide, tall] = [0.1, height / 5];
  return {
    color(point, out) {
      const { gx, gy } = point;
      if (gy > height) return above.color(point, out);
      const joint = Math.min(fromJoint(gx, wide), fromJoint(gy, tall));
      const share = 1 - smoothstep(0.001, 0.005, joint);
      lay(out, color, 0.8 + chance(gx / wide, gy / tall) * 0.4);
      for (let c = 0; c < 3; c++) out[c] += (grout[c] - out[c]) * share * 0.6;
    },
  };
}

/** A slate with a heading, and lines of wavy chalk with a price at their end. */
export function chalkMenu(): Paint {
  const [slate, chalk] = [hex("#2f3a36"), hex("#ece8dc")];
  return {
    color({ s, t }, out) {
      const row = Math.floor(t * 8);
      const wave = 0.5 + Math.sin(s * 130 + row * 5) * 0.14 * Math.sin(s * 37 + row);
      const end = 0.36 + chance(row, 3) * 0.26;
      const isHeading = row === 6 && s > 0.3 && s < 0.7;
      const isLine = row > 0 && row < 6 && ((s > 0.1 && s < end) || (s > 0.8 && s < 0.9));
      const isChalk = (isHeading || isLine) && Math.abs(((t * 8) % 1) - wave) < 0.09;
      lay(out, isChalk ? chalk : slate, 0.85 + noise(s * 7, t * 7, 1) * 0.3);
    },
  };
}
