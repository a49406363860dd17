import type { Box3, Object3D, Vector3 } from "three";
import { abortError } from "../../../lib/abort.ts";
import { isRecord } from "../../../lib/strict-records.ts";
import { createSeatPreparationYield, yieldToTimers } from "../../../lib/yielding.ts";
import type {
  GeometryPreparationOptions,
  GeometryQueries,
} from "../../geometry/presence-geometry-runtime.ts";
import { createPresenceGeometryWorker } from "../../geometry/presence-geometry-worker.ts";
import type { ProvedFloorGraph } from "../floor/floor-graph.ts";
import {
  createPacer,
  createPresencePreparation,
  type PresencePreparationOptions,
} from "../presence-preparation.ts";
import type { CandidateOptions } from "./placement-candidates.ts";

/** What proved a point; `geometry` and `graph` are null where only rays did. */
export interface CandidateProof {
  floorY: number;
  geometry: GeometryQueries | null;
  graph: ProvedFloorGraph | null;
}

export interface PositionOptions
  extends CandidateOptions,
    Omit<PresencePreparationOptions, "root">,
    Pick<GeometryPreparationOptions, "workerFactory" | "useWorker" | "onProgress"> {
  /** Accepts a point with true or `{status: "ready"}`, or a promise of them. */
  validateCandidate?:
    | ((
        point: Vector3,
        context: CandidateProof & { signal?: AbortSignal | null; current(): boolean },
      ) => unknown)
    | null;
  /** Pins the room, works in time slices and indexes its meshes column by column. */
  asyncPreparation?: boolean;
}

export type PositionSearch = ReturnType<typeof beginPositionSearch>;

/** What both methods of one search share: its owner, its pace and its judge. `name` opens its aborts. */
export function beginPositionSearch(
  root: Object3D,
  bounds: Box3,
  options: PositionOptions,
  name = "Presence placement",
) {
  const {
    signal,
    current = () => true,
    asyncPreparation,
    validateCandidate,
    budgetMs,
    now,
  } = options;
  const { workerFactory = createPresenceGeometryWorker, useWorker = true, onProgress } = options;
  const { yieldControl = asyncPreparation ? createSeatPreparationYield() : yieldToTimers } =
    options;

  function checkOwner(): void {
    signal?.throwIfAborted();
    if (!current()) throw abortError(`${name} owner changed`);
  }

  if (asyncPreparation) checkOwner();
  root.updateWorldMatrix(true, true);
  const pacing = { signal, current, yieldControl, budgetMs, now };
  const preparation = asyncPreparation ? createPresencePreparation({ root, ...pacing }) : undefined;

  function check(): void {
    checkOwner();
    preparation?.check();
  }

  async function qualifies(point: Vector3, proof: CandidateProof): Promise<boolean> {
    check();
    if (!validateCandidate) return true;
    const revision = proof.geometry?.getRevision();
    const verdict = await validateCandidate(point.clone(), { signal, current, ...proof });
    checkOwner();
    if (proof.geometry?.getRevision() !== revision) {
      throw abortError(`${name} geometry changed during qualification`);
    }
    preparation?.check();
    return verdict === true || (isRecord(verdict) && verdict.status === "ready");
  }

  return {
    root,
    bounds,
    pacing,
    preparation,
    /** Gives way by the clock, whether the room is pinned or not. */
    pace: preparation ?? createPacer(pacing, { owner: checkOwner, check }),
    indexing: { signal, budgetMs, useWorker, workerFactory, onProgress },
    hasJudge: Boolean(validateCandidate),
    check,
    qualifies,
  };
}
