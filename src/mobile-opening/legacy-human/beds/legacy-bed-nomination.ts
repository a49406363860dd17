/** Where and which way round the resident lies on a bed. A nomination proposes; it admits nothing. */
import type { Vector3 } from "three";
import { CATEGORY } from "../../body/furniture-categories.ts";
import {
  type BedQuestion,
  type MeasuredBed,
  measureBedSteps,
} from "../../body/surfaces/measured-bed.ts";
import { pieceGeometry } from "../../body/surfaces/piece-geometry.ts";
import {
  type GeometryQueries,
  runQueriesInSlices,
} from "../../geometry/presence-geometry-runtime.ts";
import type { FurnitureItem } from "../../room-model/resident-room.ts";

export type BedOrientationSource = "measured-headboard" | "equivalent-flat-bed-ends";

export interface BedSupportNomination {
  /** Of the lying body. */
  centre: Vector3;
  /** A horizontal unit vector towards the head end. */
  head: Vector3;
  surface: number;
  orientationSource: BedOrientationSource;
}

export interface BedNominationOptions extends BedQuestion {
  /** The room's, which has a worker to index the bed's triangles. */
  geometry?: GeometryQueries | null;
  signal?: AbortSignal | null;
  current?(): boolean;
  /** Throws an `AbortError` when the measure is no longer wanted. */
  check?(): void;
  yieldFn?(): unknown;
  onUnavailable?(reason: string): void;
}

type Bed = Pick<FurnitureItem, "key" | "nodes" | "bounds" | "category">;

const sourceOf = ({ isHeadTold }: MeasuredBed): BedOrientationSource =>
  isHeadTold ? "measured-headboard" : "equivalent-flat-bed-ends";

/** Null for what is no bed, and for a bed that can't carry the resident, whose reason is reported. */
export async function nominateLegacyBedSupport(
  item: Bed,
  options: BedNominationOptions = {},
): Promise<BedSupportNomination | null> {
  const { geometry, signal, current, check = () => {}, yieldFn, onUnavailable } = options;
  check();
  if (item.category !== CATEGORY.bed || !item.nodes.length) return null;
  async function yieldControl(): Promise<void> {
    check();
    await yieldFn?.();
    check();
  }
  const pace = { signal, current, yieldControl, budgetMs: 2 };
  // The piece's own queries take over what the room's worker has indexed.
  await geometry?.prepare({ ...pace, meshKeys: item.nodes.map(({ uuid }) => uuid) });
  const queries = pieceGeometry(item.nodes);
  await queries.prepare(pace);
  const bed = await runQueriesInSlices(measureBedSteps(item, options), queries, check, pace);
  if (typeof bed === "string") {
    onUnavailable?.(bed);
    return null;
  }
  const { centre, head, surface } = bed;
  return { centre, head, surface, orientationSource: sourceOf(bed) };
}
