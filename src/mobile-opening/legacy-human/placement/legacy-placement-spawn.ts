/*
 * Looks for a single point where a body can stand. It establishes the floor of the labelled
 * building, has candidates laid out over it, and takes the first that passes both the standing
 * test and the search's own conditions. Before a candidate is judged, the geometry in its column
 * is prepared. The owner and a pinned copy of the bounds are checked along the way, so null means
 * that no place was found, and a change ends in an error.
 */
import { type Box3, type Object3D, Vector3 } from "three";
import { abortError } from "../../../lib/abort.ts";
import { createSeatPreparationYield, yieldToTimers } from "../../../lib/yielding.ts";
import { createColumnPreparer, standingColumn } from "../../room-model/column-preparer.ts";
import { isFinitePoint, STANDING_LIFT } from "../../room-model/floor-graph-port.ts";
import { placementCandidates } from "../../room-model/placement/placement-candidates.ts";
import {
  beginPositionSearch,
  type PositionOptions,
  type PositionSearch,
} from "../../room-model/placement/position-search.ts";
import type { SupportedFloor } from "../../room-model/placement/supported-search.ts";
import { establishFloor, labelledBuilding } from "../../room-model/presence-placement.ts";
import { inspectLegacyPlacementStanding } from "./legacy-placement-standing.ts";

const NAME = "Legacy placement spawn";

/**
 * A new Box3 is empty and has infinite corners; both kinds of unusable box are refused here.
 */
const isUsable = (bounds: Box3 | undefined): bounds is Box3 =>
  Boolean(bounds?.isBox3 && !bounds.isEmpty() && [bounds.min, bounds.max].every(isFinitePoint));

/**
 * Goes through the candidates in the order given and stops at the first that qualifies, so that
 * order decides which point counts as best.
 */
async function firstStandingPoint(
  search: PositionSearch,
  { support: { seatGeometry: geometry }, y: floorY }: SupportedFloor,
  candidates: readonly Vector3[],
): Promise<Vector3 | null> {
  const { bounds, pace } = search;
  const columns = createColumnPreparer(geometry, pace, search.indexing);
  try {
    for (const { x, z } of candidates) {
      pace.owner();
      await pace.checkpoint();
      // The column has to be prepared before the verdict below, which queries this geometry
      // without waiting.
      await columns.prepare(standingColumn(x, z, bounds.min.y, floorY));
      const point = new Vector3(x, floorY + STANDING_LIFT, z);
      const verdict = inspectLegacyPlacementStanding(point, { geometry, bounds, floorY });
      if (verdict.status !== "supported") continue;
      // The height found under the point replaces the assumed floor height before the caller's
      // validation sees the point.
      point.y = verdict.y + STANDING_LIFT;
      if (await search.qualifies(point, { floorY, geometry, graph: null })) return point;
    }
    // Checked before answering null, so a room that changed meanwhile is not reported as having no
    // place.
    search.check();
    return null;
  } finally {
    columns.dispose();
  }
}

/**
 * The best point where a body can stand, or null. It asks nothing about walking away from there, and
 * ends with an `AbortError` when its owner, the bounds or the geometry change.
 */
export async function findLegacyPlacementSpawn(
  root: Object3D | undefined,
  bounds: Box3 | undefined,
  camera: { position: Vector3 } | undefined,
  options: PositionOptions = {},
): Promise<Vector3 | null> {
  function checkOwner(): void {
    // An aborted signal and a lost owner end in the same error, whatever reason the signal
    // carries.
    const isWanted = !options.signal?.aborted && options.current?.() !== false;
    if (!isWanted) throw abortError(`${NAME} owner changed`);
  }
  checkOwner();
  // Unusable input is no error but simply has no answer. The owner was asked first, so an abort
  // still wins over null.
  if (!root?.isObject3D || !isUsable(bounds) || !isFinitePoint(camera?.position)) return null;
  // The search works on this copy, while the caller's live box is compared with it at each check.
  const pinned = bounds.clone();
  const current = () => {
    checkOwner();
    if (!bounds.equals(pinned)) throw abortError(`${NAME} bounds changed`);
    return true;
  };
  const { yieldControl = options.asyncPreparation ? createSeatPreparationYield() : yieldToTimers } =
    options;
  // These come after the spread and so override the caller's values: its current is still asked,
  // but through the check above. asyncPreparation is forced on only after it has chosen the yield
  // function.
  const paced = { ...options, current, yieldControl, asyncPreparation: true };
  const search = beginPositionSearch(root, pinned, paced, NAME);
  const building = labelledBuilding(root, pinned);
  const floor = building && (await establishFloor(search, building));
  if (!floor) return null;
  const candidates = placementCandidates(pinned, floor, camera.position, options);
  return firstStandingPoint(search, floor, candidates);
}
