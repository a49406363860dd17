/**
 * The ground under a paw. A turn on the spot asks for it thousands of times within a few square
 * decimetres, so the room is asked once for each small tile, and the paws only look at its few faces.
 */
import { Box3, type Triangle } from "three";
import type { PetFace, PetGeometry, PetSurfaceHit } from "./pet-geometry.ts";

/** Metres above and below a pet's height within which a paw finds ground. */
export const PAW_REACH = { above: 0.055, below: 0.075 };
/** No face that is steeper is ever found. */
export const STEEPEST_NORMAL_Y = 0.05;

/** Metres. A tile stays within the margins of what is prepared for a contact, so it indexes no mesh. */
const TILE = { width: 0.06, height: 0.1 };
const SLACK = 1e-6;
const TILES_PER_AXIS = 2 ** 16;
const MAX_TILES = 8192;

/** Where a vertical line meets a triangle that looks upwards; NaN beside it. */
function heightAt({ a, b, c }: Triangle, x: number, z: number): number {
  const u = (c.x - x) * (b.z - z) - (c.z - z) * (b.x - x);
  const v = (a.x - x) * (c.z - z) - (a.z - z) * (c.x - x);
  const w = (b.x - x) * (a.z - z) - (b.z - z) * (a.x - x);
  if (u < 0 || v < 0 || w < 0) return Number.NaN;
  return a.y + (v * (b.y - a.y) + w * (c.y - a.y)) / (u + v + w);
}

export type GroundTiles = ReturnType<typeof createGroundTiles>;

export function createGroundTiles(geometry: PetGeometry) {
  const tiles = new Map<number, PetFace[]>();
  const box = new Box3();
  let revision = -1;

  function facesAt(x: number, z: number, storey: number): PetFace[] {
    const column = Math.floor(x / TILE.width);
    const row = Math.floor(z / TILE.width);
    const key = (storey * TILES_PER_AXIS + column) * TILES_PER_AXIS + row;
    const known = tiles.get(key);
    if (known) return known;
    box.min.set(column * TILE.width, storey * TILE.height, row * TILE.width);
    box.max.set(box.min.x + TILE.width, box.min.y, box.min.z + TILE.width);
    box.min.y -= PAW_REACH.below + TILE.height / 2;
    box.max.y += PAW_REACH.above + TILE.height / 2;
    const faces = geometry.upwardFaces(box.expandByScalar(SLACK), STEEPEST_NORMAL_Y);
    if (tiles.size >= MAX_TILES) tiles.clear();
    tiles.set(key, faces);
    return faces;
  }

  return {
    /** Answers the highest surface within a paw's reach of `y`. It holds for one batch of the geometry. */
    near(y: number) {
      if (revision !== geometry.getRevision()) tiles.clear();
      revision = geometry.getRevision();
      const storey = Math.round(y / TILE.height);
      return (x: number, z: number, minNormalY: number): PetSurfaceHit | undefined => {
        if (!Number.isFinite(x + y + z)) return undefined;
        let highest: PetSurfaceHit | undefined;
        for (const { triangle, id, kind, meshKey, normalY } of facesAt(x, z, storey)) {
          const height = normalY >= minNormalY ? heightAt(triangle, x, z) : Number.NaN;
          const isInReach = height >= y - PAW_REACH.below && height <= y + PAW_REACH.above;
          if (isInReach && (!highest || height > highest.y))
            highest = { y: height, id, kind, meshKey, normalY };
        }
        return highest;
      };
    },
  };
}
