import { createPatch, normalize, type Patch, type Vec3 } from "../mesh/patch.ts";
import { lathe, tube } from "../mesh/turned.ts";
import type { Paint } from "../paint/paint.ts";
import { leaf, speckled } from "../paint/surfaces.ts";
import { between, createRandom, type Random } from "../random.ts";

export interface LeafShape {
  length: number;
  width: number;
  /** How far the tip hangs, as an angle. */
  droop: number;
  /** Where the leaf is broadest: 0 stem, 1 tip. */
  belly?: number;
  /** Cells along and across; narrow leaves need few. */
  cells?: [number, number];
}

/** One leaf from the origin along `direction`, arching down under its weight. */
export function growLeaf(
  root: Vec3,
  heading: number,
  rise: number,
  shape: LeafShape,
  paint: Paint,
  seed: number,
): Patch {
  const { length, width, droop, belly = 0.45 } = shape;
  const [alongCells, acrossCells] = shape.cells ?? [5, 2];
  const spine = arc(length, rise, droop);
  const side: Vec3 = [-Math.sin(heading), 0, Math.cos(heading)];
  const power = Math.log(0.5) / Math.log(belly);
  return createPatch({
    paint,
    seed,
    sheet: 0.002,
    detail: 0.8,
    us: acrossCells,
    vs: alongCells,
    at(u, v) {
      const { out, up } = spine(v);
      const half = (width / 2) * Math.sin(Math.PI * Math.min(1, v ** power * 0.97 + 0.015)) ** 0.8;
      const a = (u * 2 - 1) * half;
      const fold = Math.abs(a) * 0.35;
      return [
        root[0] + Math.cos(heading) * out + side[0] * a,
        root[1] + up + fold,
        root[2] + Math.sin(heading) * out + side[2] * a,
      ];
    },
  });
}

/** A curve that starts at the angle `rise` and bends down by `droop` over its length. */
function arc(length: number, rise: number, droop: number) {
  return (v: number) => {
    const count = 12;
    let [out, up] = [0, 0];
    for (let i = 0; i < count; i++) {
      const angle = rise - droop * v * ((i + 0.5) / count);
      out += (Math.cos(angle) * length * v) / count;
      up += (Math.sin(angle) * length * v) / count;
    }
    return { out, up };
  };
}

export interface PotShape {
  radius: number;
  height: number;
  paint: Paint;
}

const SOIL = speckled("#3f3128", "#6b5745", 0.3, 0.012);

/** A pot filled with earth to just below its rim. */
export function pot({ radius: r, height: h, paint }: PotShape): Patch[] {
  return [
    ...lathe({
      paint,
      segments: 24,
      profile: [
        [0, 0],
        [r * 0.72, 0],
        [r * 0.72, 0],
        [r * 0.8, h * 0.12],
        [r * 0.97, h * 0.6],
        [r, h * 0.97],
        [r * 0.985, h],
        [r * 0.93, h],
        [r * 0.91, h * 0.97],
        [r * 0.9, h * 0.86],
      ],
    }),
    ...lathe({
      paint: SOIL,
      segments: 24,
      profile: [
        [r * 0.9, h * 0.86],
        [r * 0.5, h * 0.9],
        [0, h * 0.91],
      ],
    }),
  ];
}

/** A young tree with big round leaves around one or more stems. */
export function fig(container: PotShape, height: number, leaves: number, seed: number): Patch[] {
  const random = createRandom(seed);
  const green = leaf("#3d6138", "#7d9a55");
  const base = container.height * 0.85;
  const stem: Vec3[] = Array.from({ length: 7 }, (_, i) => [
    Math.sin(i * 0.9 + seed) * 0.025 * i * 0.5,
    base + ((height - base) * i) / 6,
    Math.cos(i * 1.1 + seed) * 0.02 * i * 0.5,
  ]);
  const patches = [
    ...pot(container),
    ...tube({
      path: stem,
      radius: stem.map((_, i) => 0.016 - i * 0.0018),
      paint: speckled("#7d6a52", "#5b4a39"),
    }),
  ];
  for (let i = 0; i < leaves; i++) {
    const share = 0.3 + 0.7 * (i / (leaves - 1));
    const heading = i * 2.4 + between(random, -0.3, 0.3);
    const size = between(random, 0.17, 0.25) * (1.12 - share * 0.35);
    patches.push(
      ...stalkedLeaf(
        along(stem, share),
        heading,
        between(random, 0.35, 0.95) + share * 0.35,
        0.06,
        {
          length: size,
          width: size * 0.68,
          droop: between(random, 0.5, 1.1),
          belly: 0.6,
          cells: [5, 4],
        },
        green,
        random,
      ),
    );
  }
  return patches;
}

function stalkedLeaf(
  root: Vec3,
  heading: number,
  rise: number,
  stalk: number,
  shape: LeafShape,
  paint: Paint,
  random: Random,
): Patch[] {
  const tip: Vec3 = [
    root[0] + Math.cos(heading) * Math.cos(rise) * stalk,
    root[1] + Math.sin(rise) * stalk,
    root[2] + Math.sin(heading) * Math.cos(rise) * stalk,
  ];
  return [
    ...tube({ path: [root, tip], radius: 0.004, segments: 4, paint, detail: 0.4 }),
    growLeaf(tip, heading, rise, shape, paint, random()),
  ];
}

function along(path: readonly Vec3[], share: number): Vec3 {
  const at = share * (path.length - 1);
  const i = Math.min(path.length - 2, Math.floor(at));
  const [a, b] = [path[i]!, path[i + 1]!];
  return [0, 1, 2].map((axis) => a[axis]! + (b[axis]! - a[axis]!) * (at - i)) as Vec3;
}

/** A palm: arching fronds with narrow leaflets on both sides. */
export function palm(container: PotShape, height: number, fronds: number, seed: number): Patch[] {
  const random = createRandom(seed);
  const green = leaf("#4c7440", "#8fae60");
  const base = container.height * 0.88;
  const patches = pot(container);
  for (let i = 0; i < fronds; i++) {
    const heading = i * 2.4 + between(random, -0.25, 0.25);
    const length = (height - base) * between(random, 0.85, 1.15);
    const spine = arc(length, between(random, 1.2, 1.45), between(random, 1.0, 1.7));
    const point = (v: number): Vec3 => {
      const { out, up } = spine(v);
      return [Math.cos(heading) * (out + 0.02), base + up, Math.sin(heading) * (out + 0.02)];
    };
    const path = Array.from({ length: 7 }, (_, k) => point(k / 6));
    patches.push(
      ...tube({
        path,
        radius: path.map((_, k) => 0.007 - k * 0.0009),
        segments: 5,
        paint: green,
        detail: 0.5,
      }),
    );
    for (let k = 0; k < 13; k++) {
      const v = 0.34 + (k / 12) * 0.65;
      const [from, to] = [point(v), point(Math.min(1, v + 0.03))];
      const ahead = normalize([to[0] - from[0], to[1] - from[1] + 1e-6, to[2] - from[2]]);
      const size = length * 0.3 * Math.sin(Math.PI * (0.18 + 0.75 * (k / 12)));
      for (const side of [-1, 1]) {
        const turn = heading + side * between(random, 0.85, 1.1);
        patches.push(
          growLeaf(
            from,
            turn,
            ahead[1] * 0.5 + 0.15,
            { length: size, width: 0.021, droop: 0.9, cells: [3, 1] },
            green,
            random(),
          ),
        );
      }
    }
  }
  return patches;
}

/** Upright sword-like leaves. */
export function snakePlant(
  container: PotShape,
  height: number,
  leaves: number,
  seed: number,
): Patch[] {
  const random = createRandom(seed);
  const green = leaf("#4a6b4a", "#a3b072");
  const patches = pot(container);
  for (let i = 0; i < leaves; i++) {
    const heading = i * 2.4;
    const off = container.radius * 0.5 * Math.sqrt(i / leaves);
    const root: Vec3 = [Math.cos(heading) * off, container.height * 0.86, Math.sin(heading) * off];
    patches.push(
      growLeaf(
        root,
        heading,
        between(random, 1.32, 1.52),
        {
          length: height * between(random, 0.65, 1),
          width: 0.055,
          droop: 0.12,
          belly: 0.4,
          cells: [5, 2],
        },
        green,
        random(),
      ),
    );
  }
  return patches;
}

/** A bushy plant whose outer shoots hang over the rim. */
export function trailing(
  container: PotShape,
  reach: number,
  shoots: number,
  seed: number,
): Patch[] {
  const random = createRandom(seed);
  const green = leaf("#4f7a48", "#a9bf6d");
  const patches = pot(container);
  for (let i = 0; i < shoots; i++) {
    const heading = i * 2.4 + between(random, -0.3, 0.3);
    const spine = arc(
      reach * between(random, 0.5, 1),
      between(random, 0.6, 1.3),
      between(random, 2.2, 3),
    );
    const point = (v: number): Vec3 => {
      const { out, up } = spine(v);
      return [Math.cos(heading) * out, container.height * 0.9 + up, Math.sin(heading) * out];
    };
    const path = Array.from({ length: 5 }, (_, k) => point(k / 4));
    patches.push(...tube({ path, radius: 0.002, segments: 3, paint: green, detail: 0.4 }));
    for (let k = 0; k < 6; k++) {
      const size = between(random, 0.05, 0.075);
      patches.push(
        growLeaf(
          point(0.15 + k * 0.16),
          heading + (k % 2 ? 1 : -1) * between(random, 0.5, 1.2),
          0.3,
          {
            length: size,
            width: size * 0.8,
            droop: 0.9,
            belly: 0.4,
            cells: [3, 2],
          },
          green,
          random(),
        ),
      );
    }
  }
  return patches;
}

/** Dry grasses or branches for a vase, standing on the height `from`. */
export function stems(
  from: number,
  height: number,
  count: number,
  paint: Paint,
  seed: number,
): Patch[] {
  const random = createRandom(seed);
  return Array.from({ length: count }, (_, i) => {
    const heading = i * 2.4;
    const lean = between(random, 0.12, 0.38);
    const tall = height * between(random, 0.75, 1);
    const tip: Vec3 = [
      Math.cos(heading) * lean * tall,
      from + tall,
      Math.sin(heading) * lean * tall,
    ];
    const plume = {
      length: tall * 0.42,
      width: 0.05,
      droop: 0.7,
      belly: 0.4,
      cells: [5, 2] as [number, number],
    };
    const neck: Vec3 = [tip[0] * 0.62, from + tall * 0.62, tip[2] * 0.62];
    return [
      ...tube({ path: [[0, from, 0], neck], radius: 0.0025, segments: 4, paint, detail: 0.4 }),
      growLeaf(neck, heading, Math.PI / 2 - lean, plume, paint, random()),
    ];
  }).flat();
}
