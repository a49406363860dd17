/** What a host may ask of a bed at once, without waiting for its triangles to be indexed. */
import type { Vector3 } from "three";
import { CATEGORY } from "../../body/furniture-categories.ts";
import { isHorizontalUnit, levelHeights } from "../../body/surfaces/lying-strip.ts";
import { type BedQuestion, measureBedSteps } from "../../body/surfaces/measured-bed.ts";
import type { Piece } from "../../body/surfaces/piece-geometry.ts";
import { finish } from "../../geometry/presence-geometry-runtime.ts";
import type { FurnitureItem } from "../../room-model/resident-room.ts";

function measure(item: Piece, question?: BedQuestion) {
  const bed = finish(measureBedSteps(item, question));
  return typeof bed === "string" ? null : bed;
}

/** NaN where the bed has no top. */
export const surfaceAt = (item: Piece, x: number, z: number): number =>
  levelHeights(item, x, z)[0] ?? Number.NaN;

/** The horizontal unit vector towards the head end, where pillows or boards tell it. */
export function measuredBedHead(item: Piece): Vector3 | null {
  const bed = measure(item);
  return bed?.isHeadTold ? bed.head : null;
}

/** The height of the bedding under somebody whose head lies that way, or NaN. */
export function supportedBed(item: Piece & Pick<FurnitureItem, "category">, head: Vector3): number {
  if (item.category !== CATEGORY.bed || !isHorizontalUnit(head)) return Number.NaN;
  return measure(item, { head })?.surface ?? Number.NaN;
}
