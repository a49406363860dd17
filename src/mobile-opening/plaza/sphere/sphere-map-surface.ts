import { BufferAttribute, BufferGeometry } from "three";
import type { SphereColony } from "./sphere-colony.ts";
import { roomKey } from "./sphere-keys.ts";
import type { TileRooms } from "./sphere-sample.ts";
import type { SphereCell, SphereTopology } from "./sphere-shell.ts";
import type { UnfoldTarget } from "./sphere-types.ts";

type Pair = readonly [number, number];

/** In a tile's inner box, y up: the centre, then the corners counter-clockwise from the top. */
const HEXAGON: readonly Pair[] = [
  [0.5, 0.5],
  [0.5, 1],
  [0, 0.75],
  [0, 0.25],
  [0.5, 0],
  [1, 0.25],
  [1, 0.75],
];
/** The points of `HEXAGON` that the vertices of its six triangles stand on. */
const FAN = [1, 2, 3, 4, 5, 6].flatMap((corner) => [0, corner, (corner % 6) + 1]);
/** The plaza's styles enlarge a tile's image by this much; the two must agree. */
const TILE_IMAGE_SCALE = 1.12;
const WHOLE_IMAGE = {
  imageWidth: 512,
  imageHeight: 512,
  crop: { x: 0, y: 0, width: 512, height: 512 },
};

function innerBox({ width, height, inset = 2 }: UnfoldTarget): Pair {
  return [Math.max(1, width - 2 * inset), Math.max(1, height - 2 * inset)];
}

/** Which place of the atlas crop (0 to 1, v up) the page's tile shows at a point of its box. */
export function sphereMapImagePoint([px, py]: Pair, target: UnfoldTarget): Pair {
  const [w, h] = innerBox(target);
  const box = target.mapCrop ?? {};
  const { imageWidth, imageHeight, crop } = { ...WHOLE_IMAGE, ...target.textureMap };
  const boxWidth = (w * (box.width_percent ?? 100)) / 100;
  const boxHeight = (h * (box.height_percent ?? 100)) / 100;
  // Both the cover fit and the enlargement keep the image's centre on the centre of its box.
  const scale = TILE_IMAGE_SCALE * Math.max(boxWidth / imageWidth, boxHeight / imageHeight);
  const right = px * w - (w * (box.left_percent ?? 0)) / 100 - boxWidth / 2;
  const down = (1 - py) * h - (h * (box.top_percent ?? 0)) / 100 - boxHeight / 2;
  return [
    (imageWidth / 2 + right / scale - crop.x) / crop.width,
    1 - (imageHeight / 2 + down / scale - crop.y) / crop.height,
  ];
}

/** A photograph that travels to a tile. */
interface Face {
  cell: SphereCell;
  target: UnfoldTarget;
  /** Its first vertex in the colony, and in the surface. */
  from: number;
  to: number;
  /** For each point of `HEXAGON`, the two colony vertices that it lies halfway between. */
  sources: Pair[];
}

/** A pentagon's sixth corner is the middle of its last edge, which adds no area on the globe. */
function hexagonSources(colony: SphereColony, start: number, sides: number): Pair[] {
  const uv = colony.geometry.getAttribute("uv");
  const ring = Array.from({ length: sides }, (_, at) => start + 3 * at + 1);
  const top = ring.indexOf(ring.reduce((best, v) => (uv.getY(v) > uv.getY(best) ? v : best)));
  const corners = [...ring.slice(top), ...ring.slice(0, top)];
  const sources = [start, ...corners].map((vertex): Pair => [vertex, vertex]);
  return sides === 5 ? [...sources, [corners[4], corners[0]]] : sources;
}

/** The attribute with each face rewritten as a hexagon, and all between them copied in blocks. */
function withHexagons(attribute: BufferAttribute, faces: readonly Face[], vertexCount: number) {
  const { array: source, itemSize: size } = attribute;
  const values = new Float32Array(vertexCount * size);
  let read = 0;
  let written = 0;
  for (const { cell, from, to, sources } of faces) {
    values.set(source.subarray(read * size, from * size), written * size);
    FAN.forEach((point, at) => {
      const [a, b] = sources[point];
      for (let c = 0; c < size; c++) {
        values[(to + at) * size + c] = (source[a * size + c] + source[b * size + c]) / 2;
      }
    });
    read = from + 3 * cell.sides;
    written = to + FAN.length;
  }
  values.set(source.subarray(read * size), written * size);
  return new BufferAttribute(values, size);
}

export interface SphereMapSurface {
  geometry: BufferGeometry;
  mappedIds: string[];
}

/**
 * The colony, in which each photograph that has a tile also knows the tile's place on the screen
 * (`aMap`: device x and y, opacity) and its framing (`aMapUv`). `width` and `height` are the view's.
 */
export function buildSphereMapSurface(
  { cells, atlasSize }: SphereTopology,
  colony: SphereColony,
  tileRooms: TileRooms,
  targets: readonly UnfoldTarget[],
  width: number,
  height: number,
): SphereMapSurface {
  const unmatched = new Map(targets.map((target) => [String(target.id), target]));
  const faces: Face[] = [];
  let added = 0;
  for (const cell of cells) {
    const from = colony.ranges[cell.index]?.start;
    const target = unmatched.get(roomKey(tileRooms[cell.index]));
    if (from === undefined || !target) continue;
    unmatched.delete(String(target.id));
    const sources = hexagonSources(colony, from, cell.sides);
    faces.push({ cell, target, from, to: from + added, sources });
    added += FAN.length - 3 * cell.sides;
  }

  const count = colony.geometry.getAttribute("position").count + added;
  const geometry = new BufferGeometry();
  for (const [name, attribute] of Object.entries(colony.geometry.attributes)) {
    geometry.setAttribute(name, withHexagons(attribute as BufferAttribute, faces, count));
  }
  const place = new BufferAttribute(new Float32Array(count * 3), 3);
  const framing = new BufferAttribute(new Float32Array(count * 2), 2);
  for (let vertex = 0; vertex < count; vertex++) place.setZ(vertex, -1);
  for (const { cell, target, to } of faces) {
    const [w, h] = innerBox(target);
    const square = cell.atlas;
    FAN.forEach((point, at) => {
      const [px, py] = HEXAGON[point];
      const [u, v] = sphereMapImagePoint(HEXAGON[point], target);
      place.setXYZ(
        to + at,
        ((target.x + (px - 0.5) * w) / width) * 2 - 1,
        1 - ((target.y + (0.5 - py) * h) / height) * 2,
        target.opacity ?? 1,
      );
      framing.setXY(
        to + at,
        (square.x + u * square.width) / atlasSize,
        1 - (square.y + (1 - v) * square.height) / atlasSize,
      );
    });
  }
  geometry.setAttribute("aMap", place).setAttribute("aMapUv", framing);
  return { geometry, mappedIds: faces.map(({ target }) => String(target.id)) };
}
