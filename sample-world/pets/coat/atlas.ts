/**
 * Lays a figure's surface out flat, so that a coat can be painted on it pixel by pixel. Ramps
 * would not do: six cats with stripes, bibs or patches share one model.
 */
import { Color } from "three";
import { clamp } from "../../figures/fields.ts";
import { emptyMesh, type Figure, type FigureMesh } from "../../figures/figure.ts";
import type { Bitmap } from "../../figures/palette.ts";
import { readImage } from "../../figures/snapshot.ts";

const SIZE = 768;
/** Pixels round each chart that continue its colours. */
const MARGIN = 2;

/** Neighbouring triangles that face the same way, seen from there. */
interface Chart {
  mesh: FigureMesh;
  indices: number[];
  /** By vertex: its place on the chart, from the chart's corner. */
  flat: Map<number, [number, number]>;
  width: number;
  height: number;
}

/** One pixel of the atlas and the place on the figure that it shows. */
export interface Texel {
  pixel: number;
  material: string;
  x: number;
  y: number;
  z: number;
  /** The colour that the sculpture gave it, with the shade of creases. */
  ground: Color;
}

function facing({ normals }: FigureMesh, corners: number[]): number {
  const sum = [0, 1, 2].map((axis) => corners.reduce((all, at) => all + normals[3 * at + axis]!, 0));
  const ways = [...sum, ...sum.map((value) => -value)];
  return ways.indexOf(Math.max(...ways));
}

function chartsOf(mesh: FigureMesh, detail: number): Chart[] {
  /** A union-find over vertices, each taken once for every way. */
  const links = new Map<number, number>();
  const find = (from: number) => {
    let root = from;
    while (links.has(root)) root = links.get(root)!;
    if (root !== from) links.set(from, root);
    return root;
  };
  const triangles = Array.from({ length: mesh.indices.length / 3 }, (_, at) => {
    const corners = mesh.indices.slice(3 * at, 3 * at + 3);
    const way = facing(mesh, corners);
    const [first, ...others] = new Set(corners.map((corner) => find(6 * corner + way)));
    for (const other of others) links.set(other, first!);
    return { corners, first: first! };
  });
  const groups = new Map<number, number[]>(triangles.map(({ first }) => [find(first), []]));
  for (const { first, corners } of triangles) groups.get(find(first))!.push(...corners);
  return Array.from(groups, ([root, indices]) => {
    const [us, vs] = [1, 2].map((next) => {
      const along = indices.map((at) => detail * mesh.positions[3 * at + ((root + next) % 3)]!);
      const least = Math.min(...along);
      return along.map((value) => value - least);
    });
    const flat: Chart["flat"] = new Map(indices.map((at, place) => [at, [us![place]!, vs![place]!]]));
    return { mesh, indices, flat, width: Math.max(...us!), height: Math.max(...vs!) };
  });
}

/** The corner of each chart on shelves, or nothing when they don't fit at this many pixels a unit. */
function shelve(charts: Chart[], scale: number): [number, number][] | undefined {
  const room = (size: number) => Math.ceil(size * scale) + 2 * MARGIN + 1;
  let [left, top, bottom] = [0, 0, 0];
  const corners = charts.map(({ width, height }): [number, number] => {
    if (left + room(width) > SIZE) [left, top] = [0, bottom];
    bottom = Math.max(bottom, top + room(height));
    left += room(width);
    return [left - room(width) + MARGIN, top + MARGIN];
  });
  return bottom <= SIZE ? corners : undefined;
}

/** By pixel: the triangle that it lies in or nearest to, and how far outside. */
type Claims = ({ outside: number; mesh: FigureMesh; corners: number[]; shares: number[] } | undefined)[];

function claimPixels(claims: Claims, mesh: FigureMesh, corners: number[], spots: number[][]) {
  const [xs, ys] = [0, 1].map((axis) => spots.map((spot) => spot[axis]!)) as [number[], number[]];
  const area = (xs[1]! - xs[0]!) * (ys[2]! - ys[0]!) - (xs[2]! - xs[0]!) * (ys[1]! - ys[0]!);
  if (Math.abs(area) < 1e-6) return;
  const edges = [0, 1, 2].map((corner) => {
    const [a, b] = [(corner + 1) % 3, (corner + 2) % 3];
    const [u, v] = [(ys[a]! - ys[b]!) / area, (xs[b]! - xs[a]!) / area];
    return { u, v, base: -u * xs[a]! - v * ys[a]!, height: 1 / Math.hypot(u, v) };
  });
  const [left, right] = [Math.floor(Math.min(...xs)) - MARGIN, Math.max(...xs) + MARGIN];
  const [top, bottom] = [Math.floor(Math.min(...ys)) - MARGIN, Math.max(...ys) + MARGIN];
  for (let y = top; y < bottom; y++) {
    for (let x = left; x < right; x++) {
      let outside = 0;
      for (const { u, v, base, height } of edges) outside = Math.max(outside, -(u * (x + 0.5) + v * (y + 0.5) + base) * height);
      if (outside >= (claims[y * SIZE + x]?.outside ?? MARGIN)) continue;
      const shares = edges.map(({ u, v, base }) => u * (x + 0.5) + v * (y + 0.5) + base);
      claims[y * SIZE + x] = { outside, mesh, corners, shares };
    }
  }
}

function texelsOf(claims: Claims, palette: Bitmap): Texel[] {
  return claims.flatMap((claim, pixel) => {
    if (!claim) return [];
    const { mesh, corners, shares } = claim;
    const blended = (values: number[], size: number, axis: number) =>
      shares[0]! * values[size * corners[0]! + axis]! + shares[1]! * values[size * corners[1]! + axis]! + shares[2]! * values[size * corners[2]! + axis]!;
    // Beyond its triangle, a pixel must not slip into the next strip of the palette.
    const row = (corner: number) => mesh.uvs[2 * corners[corner]! + 1]!;
    const v = clamp(blended(mesh.uvs, 2, 1), Math.min(row(0), row(1), row(2)), Math.max(row(0), row(1), row(2)));
    const [x, y, z] = [0, 1, 2].map((axis) => blended(mesh.positions, 3, axis)) as [number, number, number];
    return { pixel, material: mesh.material, x, y, z, ground: readImage(palette, 0.5, v, new Color()) };
  });
}

/** All of a figure as one mesh on an atlas. `detail` gives a material more pixels than others. */
export function unwrap(figure: Figure, detail: Record<string, number>) {
  const charts = figure.meshes.flatMap((mesh) => chartsOf(mesh, detail[mesh.material] ?? 1)).sort((a, b) => b.height - a.height);
  let scale = SIZE / 2;
  while (!shelve(charts, scale)) scale *= 0.97;
  const whole = emptyMesh("coat");
  const claims: Claims = new Array(SIZE * SIZE);
  shelve(charts, scale)!.forEach(([left, top], index) => {
    const { mesh, indices, flat } = charts[index]!;
    const placed = new Map<number, { vertex: number; spot: number[] }>();
    for (const [at, [u, v]] of flat) {
      const spot = [left + u * scale, top + v * scale];
      placed.set(at, { vertex: whole.uvs.length / 2, spot });
      whole.uvs.push(...spot.map((value) => value / SIZE));
      for (const list of ["positions", "normals"] as const) whole[list].push(...mesh[list].slice(3 * at, 3 * at + 3));
      for (const list of ["joints", "weights"] as const) whole[list].push(...mesh[list].slice(4 * at, 4 * at + 4));
    }
    for (let at = 0; at < indices.length; at += 3) {
      const corners = indices.slice(at, at + 3);
      whole.indices.push(...corners.map((corner) => placed.get(corner)!.vertex));
      claimPixels(claims, mesh, corners, corners.map((corner) => placed.get(corner)!.spot));
    }
  });
  return { mesh: whole, texels: texelsOf(claims, figure.image) };
}

export function paintAtlas(texels: readonly Texel[], colourOf: (texel: Texel) => Color): Bitmap {
  const pixels = new Uint8Array(4 * SIZE * SIZE).fill(255);
  const words = new DataView(pixels.buffer);
  for (const texel of texels) words.setUint32(4 * texel.pixel, colourOf(texel).multiply(texel.ground).getHex() * 256 + 255);
  return { width: SIZE, height: SIZE, pixels };
}
