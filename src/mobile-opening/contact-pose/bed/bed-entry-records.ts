/** What the bed's solvers and the search for a way into bed tell each other. */
import type { Object3D, Quaternion, Vector3 } from "three";
import { abortError } from "../../../lib/abort.ts";
import type { Triple } from "../../../lib/numbers.ts";
import type { ContactAnchor, Rotation } from "../anchors.ts";
import type { PlanningSteps } from "../components.ts";

/** A place near the edge at which the mattress is level under a whole pelvis. */
export interface BedEdgeSupport {
  sourceKey: string;
  geometryRevision: number | undefined;
  position: Triple;
  footprint: { halfWidth: number; halfDepth: number };
  samples: number;
  heightSpread: number;
}

/** The bed's key, and the revisions of its mattress and of the room when a record was made. */
export interface BedStamp {
  sourceKey: string;
  geometryRevision: number | undefined;
  worldRevision: number | undefined;
}

/** The root of a body that has just sat down on the edge. */
export interface BedEntryPose extends BedStamp {
  kind: "original-bed-edge-pose-v1";
  position: Triple;
  quaternion: Rotation;
  hip: Triple;
}

export interface BedEntryProposal {
  point: Triple;
  entryPose: BedEntryPose;
  source: string;
}

export interface BedStandingProof extends BedStamp {
  status: "ready";
  kind: "original-bed-entry-standing-v1";
  standingPoint: Triple;
  entryPose: BedEntryPose;
  coverage?: string;
}

export interface BedEntryRefusal {
  status: "blocked";
  reason?: string;
  stage?: string;
  progress?: number;
  firstCollision?: unknown;
}

type Proposals = { status: "proposal"; proposals: BedEntryProposal[] } | BedEntryRefusal;
type Standing = BedStandingProof | BedEntryRefusal;
type StandingQuestion = [
  bed: ContactAnchor,
  point: Vector3,
  arrival: Quaternion,
  world: { room: object; root: Object3D | undefined; current(): boolean },
];

/** Installed on a planning actor. */
export interface BedEntryPlanners {
  proposeBedEntryStanding?(bed: ContactAnchor): Proposals;
  proposeBedEntryStandingSteps?(
    bed: ContactAnchor,
    shared: { work: BedSourceWork },
  ): PlanningSteps<Proposals>;
  planBedEntryStanding?(...question: StandingQuestion): Standing;
  planBedEntryStandingSteps?(...question: StandingQuestion): PlanningSteps<Standing>;
}

export interface BedSourceWorkOptions {
  samples: number;
  /** On the clock `now`; milliseconds. */
  deadline?: number;
  now?(): number;
  current?(): boolean;
}

export type BedSourceWork = ReturnType<typeof createBedSourceWork>;

/** The samples and the time that all proposals for one bed share. */
export function createBedSourceWork({
  samples,
  deadline = Infinity,
  now = () => performance.now(),
  current = () => true,
}: BedSourceWorkOptions) {
  const allowed = Math.max(0, Math.floor(samples) || 0);
  let used = 0;
  /** Whether there is time left. */
  function check(): boolean {
    if (!current()) throw abortError("Bed source preparation owner changed");
    return now() < deadline;
  }
  return Object.freeze({
    check,
    take(): boolean {
      if (!check() || used >= allowed) return false;
      used++;
      return true;
    },
    get remaining() {
      return allowed - used;
    },
    get used() {
      return used;
    },
  });
}
