import {
  createPatch,
  cross,
  normalize,
  type Patch,
  type PatchShape,
  subtract,
  type Vec3,
} from "./patch.ts";

export interface LatheShape extends PatchShape {
  /** Outline from bottom to top as [radius, height]. */
  profile: readonly (readonly [number, number])[];
  segments?: number;
  /** Closes an outline that starts or ends away from the axis with flat plates. */
  capped?: boolean;
  /** Squashes the circle: depth over width. */
  oval?: number;
  /** Changes a point's radius: flutes, dents, ripples. */
  ripple?(angle: number, share: number): number;
}

/**
 * A turned body around the vertical axis. The profile is cut into pieces where it has a sharp
 * corner (a repeated point), so that rims keep their edge and each piece its own chart.
 */
export function lathe(shape: LatheShape): Patch[] {
  const pieces: (readonly [number, number])[][] = [[]];
  for (const point of shape.capped ? cap(shape.profile) : shape.profile) {
    const piece = pieces.at(-1)!;
    const last = piece.at(-1);
    if (last && last[0] === point[0] && last[1] === point[1]) pieces.push([point]);
    else piece.push(point);
  }
  return pieces.filter((piece) => piece.length > 1).map((piece) => turn(shape, piece));
}

function cap(profile: LatheShape["profile"]): LatheShape["profile"] {
  const [first, last] = [profile[0]!, profile.at(-1)!];
  const below = first[0] > 0 ? [[0, first[1]] as const, first] : [];
  const above = last[0] > 0 ? [last, [0, last[1]] as const] : [];
  return [...below, ...profile, ...above];
}

function turn(shape: LatheShape, piece: (readonly [number, number])[]): Patch {
  const lengths = [0];
  for (let i = 1; i < piece.length; i++) {
    const [a, b] = [piece[i - 1]!, piece[i]!];
    lengths.push(lengths[i - 1]! + Math.hypot(b[0] - a[0], b[1] - a[1]));
  }
  const total = lengths.at(-1)!;
  const vs = lengths.map((length) => length / total);
  const along = (v: number): [number, number] => {
    let i = 1;
    while (i < vs.length - 1 && vs[i]! < v) i++;
    const k = (v - vs[i - 1]!) / (vs[i]! - vs[i - 1]!);
    const [a, b] = [piece[i - 1]!, piece[i]!];
    return [a[0] + (b[0] - a[0]) * k, a[1] + (b[1] - a[1]) * k];
  };
  const at = (u: number, v: number): Vec3 => {
    const angle = -u * Math.PI * 2;
    const [radius, y] = along(v);
    const r = radius * (shape.ripple?.(angle, v) ?? 1);
    return [Math.cos(angle) * r, y, Math.sin(angle) * r * (shape.oval ?? 1)];
  };
  return createPatch({
    ...shape,
    us: shape.segments ?? 20,
    vs,
    at,
    normal: (u, v) => smoothNormal(at, vs, u, v),
    grain: ([x, y, z]) => [y, x, z],
  });
}

/** Differences across the neighbouring profile points, so that a coarse outline shades round. */
function smoothNormal(
  at: (u: number, v: number) => Vec3,
  vs: number[],
  u: number,
  v: number,
): Vec3 {
  const i = vs.indexOf(v);
  const v0 = i > 0 ? (vs[i - 1]! + v) / 2 : v;
  const v1 = i < vs.length - 1 ? (vs[i + 1]! + v) / 2 : v;
  let du = subtract(at(u + 0.01, v), at(u - 0.01, v));
  if (Math.hypot(...du) < 1e-7) {
    const inside = i === 0 ? v1 : v0;
    du = subtract(at(u + 0.01, inside), at(u - 0.01, inside));
  }
  return normalize(cross(du, subtract(at(u, v1), at(u, v0))));
}

/** A round plate seen from above (or below), its grid drawn so that cells stay even. */
export function disc(shape: PatchShape & { radius: number; y: number; down?: boolean }): Patch {
  const sign = shape.down ? -1 : 1;
  return createPatch({
    ...shape,
    us: 6,
    vs: 6,
    normal: () => [0, sign, 0],
    at(u, v) {
      const [a, b] = [u * 2 - 1, v * 2 - 1];
      return [
        a * Math.sqrt(1 - (b * b) / 2) * shape.radius,
        shape.y,
        -sign * b * Math.sqrt(1 - (a * a) / 2) * shape.radius,
      ];
    },
  });
}

export interface TubeShape extends PatchShape {
  path: readonly Vec3[];
  /** Radius, or one for each point of the path. */
  radius: number | readonly number[];
  segments?: number;
}

/** A rod along a path, closed at both ends. */
export function tube(shape: TubeShape): Patch[] {
  const { path } = shape;
  const radius = (i: number) =>
    typeof shape.radius === "number" ? shape.radius : shape.radius[i]!;
  const frames = pathFrames(path);
  const rings = [0, ...path.keys(), path.length - 1];
  const vs = rings.map((_, i) => i / (rings.length - 1));
  return [
    createPatch({
      ...shape,
      us: shape.segments ?? 8,
      vs,
      at(u, v) {
        const place = Math.min(rings.length - 1, Math.max(0, v * (rings.length - 1)));
        const near = Math.round(place);
        const closed = near === 0 || near === rings.length - 1;
        return onRing(path, frames, rings[near]!, closed ? 0 : radius(rings[near]!), u);
      },
      normal(u, v) {
        const near = Math.round(v * (rings.length - 1));
        const { side, up } = frames[rings[near]!]!;
        const angle = u * Math.PI * 2;
        return [0, 1, 2].map((i) => side[i]! * Math.cos(angle) + up[i]! * Math.sin(angle)) as Vec3;
      },
      grain: ([x, y, z]) => [y, x, z],
    }),
  ];
}

interface Frame {
  side: Vec3;
  up: Vec3;
}

function onRing(path: readonly Vec3[], frames: Frame[], i: number, r: number, u: number): Vec3 {
  const { side, up } = frames[i]!;
  const angle = u * Math.PI * 2;
  const [c, s] = [Math.cos(angle) * r, Math.sin(angle) * r];
  return path[i]!.map((value, axis) => value + side[axis]! * c + up[axis]! * s) as Vec3;
}

/** Frames that turn as little as possible along the path. `side` × `up` points forward. */
function pathFrames(path: readonly Vec3[]): Frame[] {
  let side: Vec3 | undefined;
  return path.map((_, i) => {
    const forward = normalize(
      subtract(path[Math.min(path.length - 1, i + 1)]!, path[Math.max(0, i - 1)]!),
    );
    const seed: Vec3 = side ?? (Math.abs(forward[1]) < 0.9 ? [0, 1, 0] : [1, 0, 0]);
    const up = normalize(cross(forward, seed));
    side = normalize(cross(up, forward));
    return { side, up };
  });
}

export interface SheetShape extends PatchShape {
  us: number | readonly number[];
  vs: number | readonly number[];
  at(u: number, v: number): Vec3;
  /** Metres; the sheet is closed along its border, as thick as this in between. */
  thick?: number;
}

/** Cloth, leaves, paper: one texel for both sides. */
export function sheet(shape: SheetShape): Patch[] {
  return [createPatch({ ...shape, sheet: shape.thick ?? 0.003 })];
}
