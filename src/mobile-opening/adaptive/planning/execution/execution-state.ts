/** The records behind sessions, samples and handles. None of them leaves the action context. */
import type { Quaternion, Vector3 } from "three";
import type { PoseCandidate, PoseSession } from "../../../body/pose/presence-pose-session.ts";
import { newToken } from "../../../body/pose/verdict.ts";
import type { ContactAnchor, FloorAnchor } from "../../contact-pose/anchors.ts";
import type { MotionFrame, TransitionPlan } from "../../contact-pose/motion-frame.ts";
import type { PoseContext, SupportRole } from "../../contact-pose/proof/pose-proof.ts";
import type { PlanningCursor } from "../../planning-copy/planning-cursor.ts";
import type { PoseEvidence } from "../../planning-copy/pose-authority.ts";
import type { PlanningWorld } from "../../planning-copy/presence-planning-world.ts";
import type { ExecutionPlan, SessionId } from "../action-types.ts";
import type { AdmissionRecord, HeldPlanningActor } from "../context-state.ts";
import type {
  DiscardReceipt,
  ExecutionTransition,
  Handle,
  RootPose,
  TransitionTime,
} from "./execution-types.ts";

/** The live handles of one kind. */
export class HandleTable<Row> extends Map<Handle, Row> {
  issue(row: Row): Handle {
    const handle = newToken();
    this.set(handle, row);
    return handle;
  }

  /** A list of its own, so that each may be released on the way. */
  handles(where: (row: Row) => boolean = () => true): Handle[] {
    return [...this].filter(([, row]) => where(row)).map(([handle]) => handle);
  }
}

/** Both only grow. */
export interface ArrivalBudget {
  bodyTrials: number;
  proposalIndex: number;
}

export interface ExecutionStandingTurn {
  /** The caller's own record of the turn. */
  readonly key: object;
  readonly floor: FloorAnchor;
  readonly target: Quaternion;
  readonly position: Vector3;
}

export interface ExecutionSampler {
  readonly sessionId: SessionId;
  readonly execution: ExecutionPlan;
  readonly record: AdmissionRecord;
  readonly admittedRoute: readonly Vector3[];
  readonly budget: ArrivalBudget;
  pair: HeldPlanningActor | null;
  /** The planning actor has taken over the visible pose. */
  hasAdopted: boolean;
  transitions: WeakMap<object, TransitionPlan>;
  landing: boolean;
  standingTurn: ExecutionStandingTurn | null;
  pending: PendingSample | null;
  /** Names the sample that was opened last. */
  sampleSequence: number;
  /** Rises whenever the planning actor moves on for good; receipts about a sample lapse with it. */
  acceptedStateEpoch: number;
  /** The world in which the last accepted sample walked; null unless it did. */
  walkOwner: PlanningWorld | null;
  /** Once set, every sample is refused with it. */
  rollbackFailure: string | null;
}

export type BoundSampler = ExecutionSampler & { pair: HeldPlanningActor };

/** Where the last frame of a landing came from. */
export interface ArrivalOwner {
  world: PlanningWorld;
  targetKey: string | null;
  frame: { phase: "settle"; landingWeight: 1; time: number; dt: number; sampledId: string };
}

/** What carries the body in one frame. */
export type Supports = Pick<MotionFrame, "anchor" | "floorAnchor" | "transition" | "standingTurn">;

export type ExecutionPoseContext = Omit<PoseContext, keyof Supports> &
  Supports & { phase: string; current(): boolean };

export interface ProvedPose {
  readonly context: ExecutionPoseContext;
  readonly candidate: PoseCandidate;
  readonly evidence: PoseEvidence;
  readonly requiredRoles: readonly SupportRole[];
  /** Both feet were required, and found, on the floor. */
  readonly standsOnFloor: boolean;
  readonly transitionTime: TransitionTime | null;
  readonly walkOwner: PlanningWorld | null;
  readonly arrivalOwner: ArrivalOwner | null;
}

/** One open transaction on the planning actor, and afterwards what became of it. */
export interface PendingSample {
  status: "pending" | "accepted" | "discarded" | "previewed";
  readonly sequence: number;
  readonly animationToken: object;
  readonly motionToken: object;
  /** Puts back anchor, transition, landing and turn as they were at the opening. */
  restoreSession(): void;
  readonly returnRow: SupportedReturn | null;
  readonly createdTransitions: object[];
  proved?: ProvedPose;
  acceptedEpoch?: number;
  discardResult?: DiscardReceipt;
}

export interface SampleEntry {
  sessionId: SessionId | null | undefined;
  session?: BoundSampler;
  pending?: PendingSample;
}

/** The sample that the resident was last given. */
export interface AcceptedVisible {
  session: BoundSampler;
  proved: ProvedPose;
  /** It shows a captured gesture, or the way back from one. */
  isStandingMotion: boolean;
}

/** Pose and accepted scales go back together, or the owner test would take them for a rig edit. */
export interface VisibleExecutionCheckpoint {
  visible: object;
  authority: object;
  returns: readonly { row: SupportedReturn; evidence: PoseEvidence; progress: number }[];
  isSameWorld(): boolean;
}

export interface SupportedPose {
  readonly checkpoint: object;
  readonly proved: Pick<ProvedPose, "candidate" | "evidence">;
  readonly world: PlanningWorld;
  readonly rootPose: RootPose;
  /** Where the last accepted frame of a gesture over this pose has lifted or lowered the root. */
  approvedRootPose?: RootPose;
}

export interface SupportedReturn {
  readonly target: SupportedPose;
  readonly from: PoseCandidate;
  readonly session: BoundSampler;
  readonly duration: number;
  readonly allowStanding: boolean;
  readonly world: PlanningWorld;
  /** Of the planning actor. */
  readonly poses: PoseSession;
  progress: number;
  /** The pose authority's revision when this return last moved the resident. */
  epoch: number;
  evidence: PoseEvidence;
  released: boolean;
}

export interface AcceptedExecutionState {
  readonly session: BoundSampler;
  readonly cursor: PlanningCursor;
  restoreSession(): void;
  readonly standingTurn: ExecutionStandingTurn | null;
  readonly proved: ProvedPose;
  /** The sample's, apart from what its caller may edit later. */
  readonly context: ExecutionPoseContext;
  readonly rootPose: RootPose;
}

export interface ExecutionArrivalState {
  readonly session: BoundSampler;
  readonly checkpoint: Handle;
  readonly saved: AcceptedExecutionState;
  readonly epoch: number;
  readonly owner: ArrivalOwner;
  readonly selections: WeakMap<Handle, ContactAnchor>;
  consumerBusy: boolean;
}

export interface ArrivalPreview {
  readonly token: Handle;
  readonly session: BoundSampler;
  readonly transition: ExecutionTransition;
  /** Holds the plan of `transition` alone. */
  readonly transitions: ExecutionSampler["transitions"];
  readonly duration: number;
  elapsed: number;
  frames: number;
  time: number;
  /** After the last previewed frame; null before the first. */
  cursor: PlanningCursor | null;
  done: boolean;
}
