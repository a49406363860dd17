import { chance, cloudy, mix, noise, smoothstep } from "./noise.ts";
import { hex, type Paint, type Rgb } from "./paint.ts";

function set(out: Rgb, color: Rgb, share = 1): void {
  for (let c = 0; c < 3; c++) out[c] = mix(out[c]!, color[c]!, share);
}

/** Share of a point inside a circle whose edge is as soft as a printed one. */
function inCircle(s: number, t: number, x: number, y: number, radius: number, ratio = 1): number {
  const distance = Math.hypot((s - x) * ratio, t - y);
  return 1 - smoothstep(radius - 0.008, radius + 0.008, distance);
}

function paperTone(out: Rgb, s: number, t: number) {
  const fibre = 1 + (noise(s * 140, t * 180, 1) - 0.5) * 0.05;
  for (let c = 0; c < 3; c++) out[c]! *= fibre;
}

/** A print with a white margin around `draw`, which works in 0..1 each way. */
function print(
  paper: string,
  margin: number,
  draw: (s: number, t: number, out: Rgb) => void,
): Paint {
  const white = hex(paper);
  return {
    color({ s, t }, out) {
      set(out, white);
      const [x, y] = [(s - margin) / (1 - 2 * margin), (t - margin) / (1 - 2 * margin)];
      if (x > 0 && x < 1 && y > 0 && y < 1) draw(x, y, out);
      paperTone(out, s, t);
    },
  };
}

/** A low sun over rolling hills. */
export function sunPrint(ground: string, sun: string, hills: readonly string[]): Paint {
  const [sky, disc] = [hex(ground), hex(sun)];
  const layers = hills.map(hex);
  return print("#f3ecdf", 0.09, (s, t, out) => {
    set(out, sky);
    set(out, disc, inCircle(s, t, 0.58, 0.63, 0.17));
    layers.forEach((layer, i) => {
      const top = 0.5 - i * 0.14 + Math.sin(s * (3.1 + i) + i * 2.1) * 0.07;
      set(out, layer, 1 - smoothstep(top - 0.006, top + 0.006, t));
    });
  });
}

/** A branch with round leaves, drawn as a silhouette. */
export function branchPrint(ground: string, ink: string): Paint {
  const [paper, color] = [hex(ground), hex(ink)];
  return print("#f4efe6", 0.07, (s, t, out) => {
    set(out, paper);
    const bend = 0.5 + Math.sin(t * 2.6) * 0.09;
    if (t < 0.86) set(out, color, 1 - smoothstep(0.006, 0.014, Math.abs(s - bend)));
    for (let i = 0; i < 9; i++) {
      const y = 0.14 + i * 0.088;
      const side = i % 2 ? 1 : -1;
      const x = 0.5 + Math.sin(y * 2.6) * 0.09 + side * (0.13 - i * 0.006);
      const [dx, dy] = [s - x, t - y - 0.05];
      const along = dx * side * 0.78 + dy * 0.62;
      const across = -dx * side * 0.62 + dy * 0.78;
      const inside = (along / 0.12) ** 2 + (across / 0.05) ** 2;
      set(out, color, (1 - smoothstep(0.85, 1.1, inside)) * 0.92);
    }
  });
}

/** Overlapping cut-paper shapes. */
export function shapesPrint(ground: string, colors: readonly string[], seed: number): Paint {
  const [paper, ...inks] = [ground, ...colors].map(hex);
  return print("#f5f0e7", 0.08, (s, t, out) => {
    set(out, paper!);
    inks.forEach((ink, i) => {
      const x = 0.25 + chance(seed, i, 1) * 0.5;
      const y = 0.2 + chance(seed, i, 2) * 0.6;
      const wobble = 1 + 0.22 * Math.sin(Math.atan2(t - y, s - x) * (2 + (i % 3)) + seed + i);
      set(out, ink, inCircle(s, t, x, y, (0.13 + chance(seed, i, 3) * 0.13) * wobble));
    });
  });
}

/** A silvered surface that seems to hold a bright room. */
export function mirrorFace(): Paint {
  const [low, high] = [hex("#c3c9c6"), hex("#eef1ec")];
  return {
    color({ s, t }, out) {
      const light = smoothstep(0, 1, t * 0.8 + s * 0.35 + (cloudy(s * 2, t * 2, 4, 2) - 0.5) * 0.4);
      for (let c = 0; c < 3; c++) out[c] = mix(low[c]!, high[c]!, light);
    },
  };
}

/** A computer's screen: a soft wallpaper behind two windows; dark while nobody works. */
export function screenFace(): Paint {
  const wall = [hex("#f0a67c"), hex("#7f9cc4")] as const;
  const [page, bar] = [hex("#f6f4ef"), hex("#3c4453")];
  return {
    color: (_, out) => out.fill(0.02),
    glow({ s, t }, state, out) {
      const strength = [0.75, 0.7, 0.55][state]!;
      const wave = t + Math.sin(s * 5) * 0.12;
      for (let c = 0; c < 3; c++)
        out[c] = mix(wall[0][c]!, wall[1][c]!, smoothstep(0.2, 0.8, wave));
      const window = s > 0.1 && s < 0.6 && t > 0.2 && t < 0.82;
      if (window) set(out, t > 0.76 ? bar : page);
      const line =
        window &&
        t < 0.7 &&
        (t * 18) % 1 > 0.55 &&
        s > 0.14 &&
        s < 0.3 + chance(Math.floor(t * 18), 4) * 0.26;
      if (line) set(out, bar, 0.45);
      for (let c = 0; c < 3; c++) out[c]! *= strength;
    },
  };
}

/** A woven rug: a field with a border, and a motif repeated over it. */
export function rugField(plan: {
  ground: string;
  lines: string;
  motif: "grid" | "waves" | "arches" | "plain";
  border?: number;
}): Paint {
  const [ground, lines] = [hex(plan.ground), hex(plan.lines)];
  const border = plan.border ?? 0.07;
  return {
    color({ u, v, s, t, seed }, out) {
      set(out, ground);
      const [w, h] = [u / Math.max(s, 1e-6), v / Math.max(t, 1e-6)];
      const edge = Math.min(u, v, w - u, h - v);
      set(out, lines, band(edge, border, 0.012) * 0.9);
      if (edge > border + 0.05) set(out, lines, motif(plan.motif, u - w / 2, v - h / 2) * 0.75);
      const weave = Math.sin(u * 420) * Math.sin(v * 420) * 0.05;
      const yarn = (noise(u * 30, v * 170, seed) + noise(u * 170, v * 30, seed + 2) - 1) * 0.16;
      const worn = (cloudy(u * 2.2, v * 2.2, seed, 3) - 0.5) * 0.12;
      for (let c = 0; c < 3; c++) out[c]! *= 1 + weave + yarn + worn;
    },
  };
}

function band(value: number, middle: number, half: number): number {
  return 1 - smoothstep(half * 0.7, half * 1.3, Math.abs(value - middle));
}

function motif(kind: "grid" | "waves" | "arches" | "plain", x: number, y: number): number {
  if (kind === "plain") return 0;
  if (kind === "waves") {
    const wave = y + Math.sin(x * 7) * 0.055;
    return band(wave - Math.round(wave / 0.2) * 0.2, 0, 0.011);
  }
  if (kind === "arches") {
    const [cx, row] = [x - Math.round(x / 0.4) * 0.4, Math.floor(y / 0.24)];
    const radius = Math.hypot(cx, y - row * 0.24);
    return Math.max(band(radius, 0.17, 0.01), band(radius, 0.1, 0.01));
  }
  const [a, b] = [x + y, x - y];
  const size = 0.34;
  const line = (value: number) => band(value - Math.round(value / size) * size, 0, 0.009);
  return Math.max(line(a), line(b));
}

/** Leaf shadows on linen, in several depths of green. */
export function leafTapestry(): Paint {
  const linen = hex("#ece4d2");
  const greens = ["#c2cda9", "#93aa7f", "#64835f"].map(hex);
  return {
    color({ s, t, u, v, seed }, out) {
      set(out, linen);
      greens.forEach((green, layer) => {
        for (let i = 0; i < 7; i++) {
          const x = 0.08 + chance(i, layer, 21) * 0.84;
          const y = 0.06 + ((i + chance(i, layer, 22) * 0.6) / 7) * 0.9;
          const turn = (chance(i, layer, 23) - 0.5) * 2.4 + 1.2;
          set(out, green, frond((s - x) * 0.69, t - y, turn, 0.15 - layer * 0.018) * 0.86);
        }
      });
      const yarn = (noise(u * 60, v * 260, seed) + noise(u * 260, v * 60, 4) - 1) * 0.14;
      for (let c = 0; c < 3; c++) out[c]! *= 1 + yarn;
    },
  };
}

/** A leaf cut into fingers around its rib; 1 inside. */
function frond(x: number, y: number, turn: number, size: number): number {
  const along = (x * Math.cos(turn) + y * Math.sin(turn)) / size;
  const across = (-x * Math.sin(turn) + y * Math.cos(turn)) / size;
  if (Math.abs(along) > 1) return 0;
  const outline = 0.62 * Math.sqrt(1 - along * along) * (1 - along * 0.35);
  const fingers = Math.abs(Math.sin((along - Math.abs(across) * 0.5) * 9));
  const gap = smoothstep(0.1, 0.32, fingers + Math.max(0, 0.2 - Math.abs(across)) * 3);
  return (1 - smoothstep(outline - 0.03, outline + 0.03, Math.abs(across))) * gap;
}

/** A picture still being painted: broad strokes on a pale ground. */
export function canvasInProgress(): Paint {
  const ground = hex("#f3eee3");
  const strokes = ["#e7b04a", "#3f68a8", "#d9694a", "#9fc0cf", "#2f4a63"].map(hex);
  return {
    color({ s, t }, out) {
      set(out, ground);
      strokes.forEach((color, i) => {
        const wave = 0.2 + i * 0.14 + Math.sin(s * (2.4 + i * 0.5) + i * 1.7) * 0.09;
        const bristles = noise(s * 6, t * 90, i) * 0.03;
        const reach = smoothstep(0.1, 0.18, s) * (1 - smoothstep(0.74 + i * 0.03, 0.86, s));
        set(out, color, (1 - smoothstep(0.045, 0.06 + bristles, Math.abs(t - wave))) * reach);
      });
    },
  };
}

/** A book's page: grey lines of words inside a margin. */
export function printedPage(): Paint {
  const ink = hex("#6b6660");
  return print("#f5eedd", 0.12, (s, t, out) => {
    const line = Math.floor(t * 14);
    if ((t * 14) % 1 < 0.4 && chance(s * 16, line) > 0.18) set(out, ink, 0.7);
  });
}
