/**
 * Lays a figure's surface out flat, so that a coat can be painted on it pixel by pixel. Ramps
 * would not do: six cats with stripes, bibs or patches share one model.
 */
import { Color, Vector3 } from "three";
import { clamp, ease } from "../../figures/fields.ts";
import { emptyMesh, type Figure, type FigureMesh } from "../../figures/figure.ts";
import type { Bitmap } from "../../figures/palette.ts";
import { readImage } from "../../figures/snapshot.ts";

const SIZE = 640;
/** Pixels round each chart that continue its colours. */
const MARGIN = 2;

/** What is left of a colour that faces down. A room lights figures flatly; this keeps them round. */
const UNDERSIDE = new Color(0.76, 0.7, 0.7);

/** Neighbouring triangles that face the same way, seen from there. */
interface Chart {
  mesh: FigureMesh;
  indices: number[];
  /** By vertex: its place on the chart, from the chart's corner. */
  flat: Map<number, [number, number]>;
  width: number;
  height: number;
}

/** A corner of a triangle on the atlas. */
interface Corner {
  /** In pixels. */
  spot: [number, number];
  point: Vector3;
  /** The colour that the sculpture gave it, with the shade of creases. */
  ground: Color;
}

/** A corner's share of the pixel at (x, y) is `u * x + v * y + base`. */
interface Share extends Corner {
  u: number;
  v: number;
  base: number;
  /** Pixels to the opposite edge. */
  height: number;
}

export interface Atlas {
  /** By pixel: the triangle that it lies in or nearest to, and how far outside. */
  triangles: ({ material: string; shares: Share[] } | undefined)[];
  outside: Float32Array;
}

function facing({ normals }: FigureMesh, corners: number[]): number {
  const sum = [0, 1, 2].map((axis) =>
    corners.reduce((all, at) => all + normals[3 * at + axis]!, 0),
  );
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
    const flat: Chart["flat"] = new Map(
      indices.map((at, place) => [at, [us![place]!, vs![place]!]]),
    );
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

function claimPixels(atlas: Atlas, material: string, corners: Corner[]) {
  const shares = corners.map(({ spot, point, ground }, index): Share => {
    const [[ax, ay], [bx, by]] = [corners[(index + 1) % 3]!.spot, corners[(index + 2) % 3]!.spot];
    const area = (ay - by) * (spot[0] - ax) + (bx - ax) * (spot[1] - ay);
    const [u, v] = [(ay - by) / area, (bx - ax) / area];
    return {
      spot,
      point,
      ground,
      u,
      v,
      base: u * (0.5 - ax) + v * (0.5 - ay),
      height: 1 / Math.hypot(u, v),
    };
  });
  if (!shares.every(({ height }) => height > 1e-3)) return;
  const triangle = { material, shares };
  const [xs, ys] = [corners.map(({ spot }) => spot[0]), corners.map(({ spot }) => spot[1])];
  const [left, right] = [Math.floor(Math.min(...xs)) - MARGIN, Math.max(...xs) + MARGIN];
  const [top, bottom] = [Math.floor(Math.min(...ys)) - MARGIN, Math.max(...ys) + MARGIN];
  for (let y = top; y < bottom; y++) {
    for (let x = left; x < right; x++) {
      let outside = 0;
      for (const { u, v, base, height } of shares)
        outside = Math.max(outside, -(u * x + v * y + base) * height);
      if (outside >= atlas.outside[y * SIZE + x]!) continue;
      atlas.outside[y * SIZE + x] = outside;
      atlas.triangles[y * SIZE + x] = triangle;
    }
  }
}

function copyVertex(from: FigureMesh, at: number, to: FigureMesh) {
  for (const list of ["positions", "normals"] as const)
    to[list].push(...from[list].slice(3 * at, 3 * at + 3));
  for (const list of ["joints", "weights"] as const)
    to[list].push(...from[list].slice(4 * at, 4 * at + 4));
}

/** All of a figure as one mesh on an atlas. `detail` gives a material more pixels than others. */
export function unwrap(figure: Figure, detail: Record<string, number>) {
  const charts = figure.meshes
    .flatMap((mesh) => chartsOf(mesh, detail[mesh.material] ?? 1))
    .sort((a, b) => b.height - a.height);
  let scale = SIZE / 2;
  while (!shelve(charts, scale)) scale *= 0.97;
  const whole = emptyMesh("coat");
  const atlas: Atlas = {
    triangles: new Array(SIZE * SIZE).fill(undefined),
    outside: new Float32Array(SIZE * SIZE).fill(MARGIN),
  };
  shelve(charts, scale)!.forEach(([left, top], index) => {
    const { mesh, indices, flat } = charts[index]!;
    const placed = new Map<number, Corner & { vertex: number }>();
    for (const [at, [u, v]] of flat) {
      const spot: Corner["spot"] = [left + u * scale, top + v * scale];
      const point = new Vector3().fromArray(mesh.positions, 3 * at);
      const ground = readImage(figure.image, mesh.uvs[2 * at]!, mesh.uvs[2 * at + 1]!, new Color());
      ground.lerp(ground.clone().multiply(UNDERSIDE), ease(0.9, -0.7, mesh.normals[3 * at + 1]!));
      placed.set(at, { vertex: whole.uvs.length / 2, spot, point, ground });
      whole.uvs.push(spot[0] / SIZE, spot[1] / SIZE);
      copyVertex(mesh, at, whole);
    }
    for (let at = 0; at < indices.length; at += 3) {
      const corners = indices.slice(at, at + 3).map((corner) => placed.get(corner)!);
      whole.indices.push(...corners.map(({ vertex }) => vertex));
      claimPixels(atlas, mesh.material, corners);
    }
  });
  return { mesh: whole, atlas };
}

/** The byte of each of these many steps of linear light. */
const STEPS = 4095;
const ENCODED = Uint8Array.from({ length: STEPS + 1 }, (_, step) =>
  new Color(0, 0, step / STEPS).getHex(),
);
const encode = (light: number) => ENCODED[Math.round(STEPS * clamp(light))]!;

/** Multiplies the sculpture's colours by what `colourOf` gives for a point of the surface. */
export function paintAtlas(
  { triangles }: Atlas,
  colourOf: (material: string, point: Vector3) => Color,
): Bitmap {
  // Grey between the charts shows least where a distant view samples it.
  const pixels = new Uint8Array(4 * SIZE * SIZE).fill(128);
  const [place, colour, part] = [new Vector3(), new Color(), new Color()];
  triangles.forEach((triangle, pixel) => {
    if (!triangle) return;
    place.setScalar(0);
    colour.setScalar(0);
    let total = 0;
    for (const { u, v, base, point, ground } of triangle.shares) {
      const share = u * (pixel % SIZE) + v * Math.floor(pixel / SIZE) + base;
      place.addScaledVector(point, share);
      colour.add(part.copy(ground).multiplyScalar(clamp(share)));
      total += clamp(share);
    }
    colour.multiplyScalar(1 / total).multiply(colourOf(triangle.material, place));
    pixels[4 * pixel] = encode(colour.r);
    pixels[4 * pixel + 1] = encode(colour.g);
    pixels[4 * pixel + 2] = encode(colour.b);
  });
  return { width: SIZE, height: SIZE, pixels };
}
