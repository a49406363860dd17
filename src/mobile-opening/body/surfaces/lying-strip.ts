/** The strip of a bed on which a body lies. Metres; `along` runs to the head end. */
import { type Box3, Vector3 } from "three";
import { isFinitePoint } from "../standing.ts";
import { type Piece, pieceGeometry } from "./piece-geometry.ts";

export const DENSE_ROWS: readonly number[] = Array.from({ length: 21 }, (_, i) => -0.7 + 0.07 * i);
export const DENSE_COLUMNS = [-0.16, -0.08, 0, 0.08, 0.16] as const;
/** Where a strip is tried, as along and across, when the place that was measured is refused. */
export const STRIP_SHIFTS: readonly (readonly [along: number, across: number])[] = [
  [0.12, 0],
  [-0.12, 0],
  [0.24, 0],
  [-0.24, 0],
  [0, 0.18],
  [0, -0.18],
];

/** How uneven the bedding under the torso may be. */
export const BODY_SPREAD = 0.24;
/** How far pillows may rise above it. */
export const HEAD_RISE = 0.4648;
/** Nothing lower than this above a bed's feet is bedding, though a mattress may lie on the floor. */
export const FRAME_HEIGHT = 0.04;
/** The least upward part of the normal of a face to lie on, and of any face that looks up. */
export const LEVEL_ENOUGH = 0.55;
export const ANY_UPWARD = 1e-6;

export const isHorizontalUnit = (direction: Vector3 | null | undefined): direction is Vector3 =>
  isFinitePoint(direction) &&
  Math.abs(direction.y) <= 1e-8 &&
  Math.abs(direction.length() - 1) <= 1e-6;

/** `across` runs along head × up. */
export const stripPoint = (centre: Vector3, head: Vector3, along: number, across: number) =>
  new Vector3(
    centre.x + along * head.x - across * head.z,
    centre.y,
    centre.z + along * head.z + across * head.x,
  );

/** Where a search for bedding or a cushion starts: beneath a canopy or an upper bunk. */
const beddingCeiling = ({ min, max }: Box3) => Math.min(max.y + 0.02, min.y + 1);

/** The level faces of a piece under a point, highest first. */
export function levelHeights({ nodes, bounds }: Piece, x: number, z: number): number[] {
  const lowest = bounds.min.y + FRAME_HEIGHT;
  return pieceGeometry(nodes)
    .surfaceDown(x, z, beddingCeiling(bounds), lowest, { minNormalY: LEVEL_ENOUGH })
    .map(({ y }) => y);
}
