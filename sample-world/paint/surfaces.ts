import { chance, cloudy, mix, noise, smoothstep } from "./noise.ts";
import { hex, type Paint, type Rgb, type SurfacePoint } from "./paint.ts";

function tone(out: Rgb, color: Rgb, strength: number): void {
  out[0] = color[0] * strength;
  out[1] = color[1] * strength;
  out[2] = color[2] * strength;
}

function blend(out: Rgb, a: Rgb, b: Rgb, share: number, strength = 1): void {
  for (let c = 0; c < 3; c++) out[c] = mix(a[c]!, b[c]!, share) * strength;
}

/** Lime plaster: wide soft clouds and a fine tooth. */
export function plaster(code: string, depth = 1): Paint {
  const color = hex(code);
  return {
    color({ gx, gy, gz, seed }, out) {
      const clouds = cloudy(gx * 1.7 + seed, gy * 1.7, gz * 1.7, 4) - 0.5;
      const tooth = noise(gx * 90, gy * 90, gz * 90) - 0.5;
      tone(out, color, 1 + (clouds * 0.09 + tooth * 0.035) * depth);
    },
  };
}

/** Matt lacquer, ceramics, metal: one colour that hardly varies. */
export function lacquer(code: string, variation = 0.02): Paint {
  const color = hex(code);
  return {
    color({ gx, gy, gz, seed }, out) {
      tone(out, color, 1 + (cloudy(gx * 9 + seed, gy * 9, gz * 9, 2) - 0.5) * 2 * variation);
    },
  };
}

/** Speckled stoneware, terrazzo and the like. */
export function speckled(code: string, fleck: string, share = 0.2, size = 0.012): Paint {
  const [base, dots] = [hex(code), hex(fleck)];
  return {
    color({ gx, gy, gz, seed }, out) {
      const spot = noise(gx / size + seed, gy / size, gz / size);
      const clouds = cloudy(gx * 5, gy * 5, gz * 5 + seed, 2) - 0.5;
      const edge = 1 - share;
      blend(out, base, dots, smoothstep(edge, edge + 0.06, spot) * 0.7, 1 + clouds * 0.05);
    },
  };
}

/** Wood seen as a solid: fibres along the first axis, so that all sides of a board agree. */
export function wood(code: string, dark: string, strength = 1): Paint {
  const [light, deep] = [hex(code), hex(dark)];
  return {
    color(point, out) {
      grainOf(point.gx, point.gy, point.gz, point.seed, light, deep, strength, out);
    },
  };
}

function grainOf(
  x: number,
  y: number,
  z: number,
  seed: number,
  light: Rgb,
  deep: Rgb,
  strength: number,
  out: Rgb,
) {
  const sway = cloudy(x * 1.3 + seed * 3.1, y * 4, z * 4 + seed, 2) * 5;
  const rings = 0.5 + 0.5 * Math.sin((y + z * 0.8) * 95 + sway * 5 + seed * 7);
  const fibre = noise(x * 7 + seed, y * 210, z * 210);
  const share = (rings * 0.38 + fibre * 0.42 + sway * 0.05) * strength;
  blend(out, light, deep, Math.min(1, share));
}

export interface BoardsPlan {
  light: string;
  dark: string;
  /** Width and length of a board in metres. */
  width: number;
  length: number;
  herringbone?: boolean;
  /** How far boards differ from each other. */
  variety?: number;
}

/** A floor of boards or of herringbone blocks; lies in the x–z plane. */
export function boards(plan: BoardsPlan): Paint {
  const [light, deep] = [hex(plan.light), hex(plan.dark)];
  const variety = plan.variety ?? 1;
  return {
    color(point, out) {
      const board = plan.herringbone ? herringbone(point, plan) : plank(point, plan);
      const pick = chance(board.row, board.column);
      grainOf(board.along, board.across * 0.5, 0, pick * 91, light, deep, 0.75, out);
      const shade = 1 + (pick - 0.5) * 0.24 * variety;
      const warmth = (chance(board.row, board.column, 2) - 0.5) * 0.05 * variety;
      const joint = 0.62 + 0.38 * smoothstep(0.0008, 0.0045, board.edge);
      out[0] *= shade * joint * (1 + warmth);
      out[1] *= shade * joint;
      out[2] *= shade * joint * (1 - warmth);
    },
  };
}

interface Board {
  row: number;
  column: number;
  /** Metres along and across the fibre, and to the nearest joint. */
  along: number;
  across: number;
  edge: number;
}

function plank({ gx, gz }: SurfacePoint, { width, length }: BoardsPlan): Board {
  const row = Math.floor(gz / width);
  const shifted = gx + chance(row, 0, 1) * length;
  const column = Math.floor(shifted / length);
  const across = gz - row * width;
  const along = shifted - column * length;
  const edge = Math.min(across, width - across, along, length - along);
  return { row, column, along: gx, across, edge };
}

/**
 * Blocks of width w and length n·w at right angles. On a grid of squares of side w turned by 45°,
 * (i − j) modulo 2n tells which square of which block a point lies in.
 */
function herringbone({ gx, gz }: SurfacePoint, { width, length }: BoardsPlan): Board {
  const n = Math.max(2, Math.round(length / width));
  const x = ((gx + gz) * Math.SQRT1_2) / width + 500;
  const y = ((gx - gz) * Math.SQRT1_2) / width + 500;
  const [i, j] = [Math.floor(x), Math.floor(y)];
  const phase = (((i - j) % (2 * n)) + 2 * n) % (2 * n);
  const lying = phase < n;
  const step = lying ? phase : 2 * n - 1 - phase;
  const along = lying ? x - i + step : y - j + step;
  const across = lying ? y - j : x - i;
  const edge = Math.min(across, 1 - across, along, n - along) * width;
  return {
    row: lying ? i - step : i + 4096,
    column: lying ? j : j - step,
    along: along * width,
    across: across * width,
    edge,
  };
}

/** Woven cloth: crossing threads and slow differences in the yarn. */
export function cloth(code: string, options: { thread?: number; depth?: number } = {}): Paint {
  const color = hex(code);
  const { thread = 0.011, depth = 1 } = options;
  return {
    color({ u, v, gx, gy, gz, seed }, out) {
      const weave = Math.sin((u / thread) * Math.PI * 2) * Math.sin((v / thread) * Math.PI * 2);
      const slub = noise(u * 160 + seed, v * 25, 3) + noise(u * 25, v * 160 + seed, 7) - 1;
      const clouds = cloudy(gx * 4 + seed, gy * 4, gz * 4, 2) - 0.5;
      tone(out, color, 1 + (weave * 0.045 + slub * 0.09 + clouds * 0.07) * depth);
    },
  };
}

/** Bouclé, sheepskin, moss: rounded tufts with shade between them. */
export function tufted(code: string, size = 0.016, depth = 1): Paint {
  const color = hex(code);
  return {
    color({ gx, gy, gz, seed }, out) {
      const tuft = noise(gx / size + seed, gy / size, gz / size);
      const fine = noise((gx / size) * 2.3, (gy / size) * 2.3 + seed, (gz / size) * 2.3);
      tone(out, color, 1 + ((tuft - 0.5) * 0.24 + (fine - 0.5) * 0.12) * depth);
    },
  };
}

/** Wicker, rattan and basketwork. */
export function wicker(code: string, size = 0.022): Paint {
  const color = hex(code);
  return {
    color({ u, v, seed }, out) {
      const row = Math.floor(v / size);
      const wave = Math.abs(Math.sin((u / size / 2 + (row % 2) * 0.5) * Math.PI));
      const cord = Math.abs(Math.sin((v / size) * Math.PI));
      tone(
        out,
        color,
        0.62 + 0.42 * wave ** 0.5 * cord ** 0.5 + noise(u * 40, v * 90, seed) * 0.12,
      );
    },
  };
}

/** A leaf: lighter along the midrib, its own green by seed. Lets some light through. */
export function leaf(code: string, young: string): Paint {
  const [deep, light] = [hex(code), hex(young)];
  return {
    through: 0.3,
    color({ s, t, seed }, out) {
      const rib = 1 - smoothstep(0, 0.05, Math.abs(s - 0.5));
      const veins = 0.5 + 0.5 * Math.sin((t * 16 + Math.abs(s - 0.5) * 14) * Math.PI);
      const own = chance(seed * 1000, 3);
      blend(out, deep, light, Math.min(1, own * 0.6 + rib * 0.35 + veins * 0.07), 0.9 + own * 0.2);
    },
  };
}

/** Cloth that glows when light falls on its other side. */
export function sheer(code: string, through: number): Paint {
  const base = cloth(code, { depth: 0.6 });
  return { color: base.color, through };
}

/** A lamp's cover: lets light out, and shines softly itself. */
export function lampShade(code: string): Paint {
  const base = cloth(code, { depth: 0.5 });
  return { color: base.color, through: 0.42, shade: 0.05 };
}
