/** What the bed's solvers and the search for a way into bed tell each other. */
import type { Quaternion, Vector3 } from "three";
import type { Side } from "../../../../lib/game/character/character-rig.ts";
import type { Triple } from "../../../../lib/numbers.ts";
import type { ContactAnchor, FloorAnchor, Rotation } from "../anchors.ts";
import type { PlanningSteps } from "../components.ts";
import type { PoseContext } from "../proof/pose-proof.ts";
import type { BedSourceWork } from "./presence-bed-source-work.ts";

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
  arrivalQuaternion: Rotation;
  sampledProgress: number[];
  coverage: string;
  skinVertices: number;
  maxBoneLengthError: number;
  continuousTrajectory: false;
  runtimeFeet: string;
}

/** How a body of this height lies on one bed: its bones' local rotations, and its feet in the world. */
export interface BedLyingPose {
  height: number;
  geometryRevision: number | undefined;
  rotations: Record<string, Rotation>;
  feet: Record<Side, { position: Triple; orientation: Rotation }>;
}

/** The room in which a way into bed is proved. */
export interface BedEntryWorld
  extends Pick<PoseContext, "root" | "current">,
    Pick<FloorAnchor, "furniture"> {
  room?: PoseContext["room"] & Pick<FloorAnchor, "furniture">;
}

export interface BedEntryRefusal {
  status: "blocked";
  reason?: string;
  stage?: string;
  progress?: number;
  firstCollision?: unknown;
}

export type BedEntryProposals =
  { status: "proposal"; proposals: BedEntryProposal[] } | BedEntryRefusal;
type Standing = BedStandingProof | BedEntryRefusal;
type StandingQuestion = [
  bed: ContactAnchor,
  point: Vector3,
  arrival: Quaternion,
  world: BedEntryWorld,
];

/** Installed on a planning actor. */
export interface BedEntryPlanners {
  proposeBedEntryStanding?(bed: ContactAnchor): BedEntryProposals;
  proposeBedEntryStandingSteps?(
    bed: ContactAnchor,
    shared: { work: BedSourceWork },
  ): PlanningSteps<BedEntryProposals>;
  planBedEntryStanding?(...question: StandingQuestion): Standing;
  planBedEntryStandingSteps?(...question: StandingQuestion): PlanningSteps<Standing>;
}
