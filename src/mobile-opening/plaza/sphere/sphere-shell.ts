import { BufferGeometry, Float32BufferAttribute, IcosahedronGeometry, Vector3 } from "three";
import { clamp, finiteOr, type Triple } from "../../../lib/numbers.ts";
import type { PixelRect } from "./sphere-types.ts";

export interface SphereCell {
  index: number;
  sides: number;
  /** The centre, on the unit sphere. */
  normal: Triple;
  /** The corners, counter-clockwise seen from outside. */
  vertices: Triple[];
  /** The cell's square, from the atlas's top left. */
  atlas: PixelRect;
}

export interface SphereTopology {
  /** A fan of triangles for each cell, in cell order. */
  geometry: BufferGeometry;
  cells: SphereCell[];
  triangleToCell: Uint16Array;
  atlasSize: number;
  grid: number;
  tileSize: number;
  padding: number;
  capacity: number;
  detail: number;
  pentagons: number;
  hexagons: number;
}

const WORLD_Y = new Vector3(0, 1, 0);
const WORLD_Z = new Vector3(0, 0, 1);

/** Right and up in the plane that touches the sphere at `normal`; near the poles, up follows z. */
export function tangentFrame(normal: Vector3, poleY: number) {
  return frameTowards(normal, Math.abs(normal.y) > poleY ? WORLD_Z : WORLD_Y);
}

function frameTowards(normal: Vector3, top: Vector3) {
  const right = top.clone().cross(normal).normalize();
  return { right, up: normal.clone().cross(right) };
}

type DualCell = { centre: Vector3; around: Vector3[] };
const knownDuals = new Map<number, readonly DualCell[]>();

/** The icosphere's points, each with the centres of the triangles around it: its dual. */
export function dualCells(detail: number): readonly DualCell[] {
  const known = knownDuals.get(detail) ?? buildDual(detail);
  knownDuals.set(detail, known);
  return known;
}

function buildDual(detail: number): DualCell[] {
  const icosphere = new IcosahedronGeometry(1, detail);
  const position = icosphere.getAttribute("position");
  const cells = new Map<string, DualCell>();
  for (let first = 0; first < position.count; first += 3) {
    const corners = [0, 1, 2].map((at) =>
      new Vector3().fromBufferAttribute(position, first + at).normalize(),
    );
    const centroid = corners.reduce((sum, corner) => sum.add(corner), new Vector3()).normalize();
    for (const centre of corners) {
      const key = String(centre.toArray().map((value) => Math.round(value * 1e6)));
      const cell = cells.get(key) ?? { centre, around: [] };
      cell.around.push(centroid);
      cells.set(key, cell);
    }
  }
  icosphere.dispose();
  return [...cells.values()];
}

/** A cell's ring, and where a point lies in the ring's box (0 to 1) with one corner on top. */
function outline(centre: Vector3, around: readonly Vector3[], gap: number) {
  const rough = tangentFrame(centre, 0.95);
  const angle = (point: Vector3) => Math.atan2(point.dot(rough.up), point.dot(rough.right));
  const ring = around
    .map((point) => point.clone().lerp(centre, gap).normalize())
    .sort((a, b) => angle(a) - angle(b));
  const top = ring.reduce((best, p) => (p.dot(rough.up) > best.dot(rough.up) ? p : best));
  const share = (axis: Vector3) => {
    const along = ring.map((corner) => corner.dot(axis));
    const low = Math.min(...along);
    const span = Math.max(...along) - low;
    return (point: Vector3) => (point.dot(axis) - low) / span;
  };
  const { right, up } = frameTowards(centre, top);
  return { ring, across: share(right), upwards: share(up) };
}

/** The shell of twelve pentagons and many hexagons, each with a square of the atlas. */
export function buildSphereGeometry(
  wantedDetail = 3,
  { tileSize = 128, padding: wantedPadding = 3, gap = 0.025 } = {},
): SphereTopology {
  const detail = clamp(Math.round(finiteOr(wantedDetail, 3)), 0, 4);
  const dual = dualCells(detail);
  const grid = Math.ceil(Math.sqrt(dual.length));
  const atlasSize = grid * tileSize;
  const padding = clamp(wantedPadding, 1, tileSize / 8);
  const inner = tileSize - 2 * padding;
  const positions: number[] = [];
  const uvs: number[] = [];
  const owners: number[] = [];

  const cells = dual.map(({ centre, around }, index): SphereCell => {
    const { ring, across, upwards } = outline(centre, around, clamp(gap, 0, 0.15));
    const x = (index % grid) * tileSize;
    const y = Math.floor(index / grid) * tileSize;
    ring.forEach((corner, at) => {
      for (const point of [centre, corner, ring[(at + 1) % ring.length]]) {
        positions.push(point.x, point.y, point.z);
        uvs.push(
          (x + padding + across(point) * inner) / atlasSize,
          1 - (y + padding + (1 - upwards(point)) * inner) / atlasSize,
        );
      }
      owners.push(index);
    });
    return {
      index,
      sides: ring.length,
      normal: centre.toArray(),
      vertices: ring.map((corner) => corner.toArray()),
      atlas: { x, y, width: tileSize, height: tileSize },
    };
  });

  const geometry = new BufferGeometry()
    .setAttribute("position", new Float32BufferAttribute(positions, 3))
    .setAttribute("normal", new Float32BufferAttribute(positions, 3))
    .setAttribute("uv", new Float32BufferAttribute(uvs, 2));
  const pentagons = cells.filter(({ sides }) => sides === 5).length;
  return {
    geometry,
    cells,
    triangleToCell: Uint16Array.from(owners),
    atlasSize,
    grid,
    tileSize,
    padding,
    capacity: cells.length,
    detail,
    pentagons,
    hexagons: cells.length - pentagons,
  };
}
