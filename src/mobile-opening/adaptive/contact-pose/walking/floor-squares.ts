/** The floor under two shoes: a frame asks for hundreds of heights there, over the same few faces. */
import { Box3, Vector3 } from "three";
import type { SoleFloorGeometry } from "../../../body/sole-floor.ts";
import { LEVEL_ENOUGH } from "../../../body/surfaces/lying-strip.ts";
import {
  addHit,
  type GeometryQueries,
  layOutTriangles,
  type SurfaceHit,
  visitBelow,
} from "../../../geometry/presence-geometry-runtime.ts";

/** Metres. */
const SQUARE = 0.1;
const SLACK = 1e-6;

/**
 * Answers as the geometry does where faces are level enough, but looks for those of a square once. For one
 * state of the room, and between two heights.
 */
export function openFloorSquares(
  { upwardFaces, rayDistance }: GeometryQueries,
  minY: number,
  maxY: number,
): SoleFloorGeometry {
  const from = new Vector3();
  const squares = new Map<number, ReturnType<typeof lookAt>>();

  function lookAt(column: number, row: number) {
    const box = new Box3(
      new Vector3(column * SQUARE, minY, row * SQUARE),
      new Vector3((column + 1) * SQUARE, maxY, (row + 1) * SQUARE),
    );
    const faces = upwardFaces(box.expandByScalar(SLACK), LEVEL_ENOUGH);
    const read: Parameters<typeof layOutTriangles>[1] = (face, out) =>
      out.copy(faces[face].triangle);
    return { faces, rows: layOutTriangles(Uint32Array.from(faces.keys()), read) };
  }

  function squareAt(x: number, z: number) {
    const [column, row] = [Math.floor(x / SQUARE), Math.floor(z / SQUARE)];
    const key = column * 2 ** 20 + row;
    let square = squares.get(key);
    if (!square) squares.set(key, (square = lookAt(column, row)));
    return square;
  }

  return {
    rayDistance,
    down(x, z, top, bottom, _obstacles, minNormalY = 0, _nearest, maxFurnitureY = Infinity) {
      const { faces, rows } = squareAt(x, z);
      const hits: SurfaceHit[] = [];
      visitBelow(rows, 0, faces.length, from.set(x, top, z), minNormalY, (at, distance) => {
        const { id, kind } = faces[at];
        const y = top - distance;
        const isTooHigh = kind === "furniture" && y > maxFurnitureY + SLACK;
        if (y >= bottom && !isTooHigh) addHit(hits, { y, id, kind });
      });
      return hits;
    },
  };
}
