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
/** So few that a tile's number stays a small integer, which the engine finds fastest. */
const TILES_PER_AXIS = 2 ** 12;
const MAX_TILES = 8192;

/** Where a vertical line meets a triangle that looks upwards; NaN beside it. */
function heightAt({ a, b, c }: Triangle, x: number, z: number): number {
  const u = (c.x - x) * (b.z - z) - (c.z - z) * (b.x - x);
  const v = (a.x - x) * (c.z - z) - (a.z - z) * (c.x - x);
  const w = (b.x - x) * (a.z - z) - (b.z - z) * (a.x - x);
  if (u < 0 || v < 0 || w < 0) return Number.NaN;
  return a.y + (v * (b.y - a.y) + w * (c.y - a.y)) / (u + v + w);
}

/** Boards and tiles may have open seams of twice this width, through which a look down falls; metres. */
const HALF_SEAM = 0.004;
const ACROSS_SEAM = [
  [1, 0],
  [0, 1],
  [1, 1],
  [1, -1],
].map(([x, z]) => [HALF_SEAM * x, HALF_SEAM * z] as const);
/** How much higher one side may be. */
const SEAM_STEP = 0.01;

interface Tile {
  faces: PetFace[];
  /** What every paw in the tile finds, unless it is out of reach: one level face, as on most floors. */
  level?: PetSurfaceHit;
}

const topOf = ({ triangle: { a, b, c } }: PetFace) => Math.max(a.y, b.y, c.y);

function levelHit(faces: readonly PetFace[], { min, max }: Box3): PetSurfaceHit | undefined {
  const corners = [min.x, max.x].flatMap((x) => [min.z, max.z].map((z) => [x, z] as const));
  const face = faces.find(({ triangle }) => {
    const { a, b, c } = triangle;
    return (
      a.y === b.y && b.y === c.y && corners.every(([x, z]) => heightAt(triangle, x, z) === a.y)
    );
  });
  if (!face) return undefined;
  const { id, kind, meshKey, normalY } = face;
  const y = topOf(face);
  const isSame = (other: PetFace) => other.meshKey === meshKey && other.normalY === normalY;
  const isHighest = faces.every(
    (other) => topOf(other) < y || (topOf(other) === y && isSame(other)),
  );
  return isHighest ? { y, id, kind, meshKey, normalY } : undefined;
}

export type GroundTiles = ReturnType<typeof createGroundTiles>;

export function createGroundTiles(geometry: PetGeometry) {
  const tiles = new Map<number, Tile>();
  const box = new Box3();
  let revision = -1;

  function tileAt(x: number, z: number, storey: number): Tile {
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
    const tile = { faces, level: levelHit(faces, box) };
    tiles.set(key, tile);
    return tile;
  }

  return {
    /** Answers the highest surface within a paw's reach of `y`. It holds for one batch of the geometry. */
    near(y: number) {
      if (revision !== geometry.getRevision()) tiles.clear();
      revision = geometry.getRevision();
      const storey = Math.round(y / TILE.height);
      const look = (x: number, z: number, minNormalY: number): PetSurfaceHit | undefined => {
        const { faces, level } = tileAt(x, z, storey);
        const isInReach = (height: number) =>
          height >= y - PAW_REACH.below && height <= y + PAW_REACH.above;
        if (level && level.normalY >= minNormalY && isInReach(level.y)) return level;
        let highest: PetSurfaceHit | undefined;
        for (const { triangle, id, kind, meshKey, normalY } of faces) {
          const height = normalY >= minNormalY ? heightAt(triangle, x, z) : Number.NaN;
          if (isInReach(height) && (!highest || height > highest.y))
            highest = { y: height, id, kind, meshKey, normalY };
        }
        return highest;
      };
      /** What lies on both sides of a seam lies over it. */
      const lookAcross = (x: number, z: number, minNormalY: number) => {
        for (const [dx, dz] of ACROSS_SEAM) {
          const one = look(x + dx, z + dz, minNormalY);
          const other = one?.kind === "architecture" && look(x - dx, z - dz, minNormalY);
          if (!other || other.kind !== one.kind) continue;
          if (Math.abs(one.y - other.y) <= SEAM_STEP) return one.y > other.y ? one : other;
        }
        return undefined;
      };
      return (x: number, z: number, minNormalY: number): PetSurfaceHit | undefined =>
        Number.isFinite(x + y + z)
          ? (look(x, z, minNormalY) ?? lookAcross(x, z, minNormalY))
          : undefined;
    },
  };
}
