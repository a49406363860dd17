import type { Quaternion, Vector3 } from "three";
import type { Refusal } from "../../../body/pose/verdict.ts";
import type { RequestToken } from "../../../room-model/action-request.ts";
import type { RoutePoseAvoidance } from "../../../room-model/presence-route-pose-avoidance.ts";
import type { ContactAnchor, FloorAnchor } from "../../contact-pose/anchors.ts";
import type { StandingStopCertificate } from "../../contact-pose/components.ts";
import type { MotionFrame } from "../../contact-pose/motion-frame.ts";
import type { StandingTurnRecipe } from "../../contact-pose/standing/turn-recipe.ts";
import type { ActionAdmission, ExecutionPlan } from "../../planning/action-types.ts";
import type {
  ExecutionPoseSample,
  Handle,
  ReadySample,
  RootPose,
  SampleDiagnostics,
  TransitionTime,
} from "../../planning/execution/execution-types.ts";
import type {
  Departure,
  FramePhase,
  FrameState,
  RoutineRequest,
  SessionOutcome,
  SessionPhase,
  SessionStatus,
} from "../director-types.ts";
import type { Admission, ExecutionPhase, Finding, TransitionCourse } from "../ports.ts";
import type { AcceptedStateHistory } from "./accepted-state-history.ts";

/** Owns one action from its request to its outcome. */
export interface ActionSession {
  readonly sessionId: string;
  /** What the action context knows its execution by: its own id, unless it has taken a seat over. */
  samplerId: string;
  readonly token: RequestToken;
  readonly intent: RoutineRequest;
  readonly manual: boolean;
  status: SessionStatus;
  phase: SessionPhase;
  terminal: boolean;
  outcome: SessionOutcome | null;
  /** Becomes the outcome when a successor begins or the resident stands free. */
  pendingOutcome: SessionOutcome | null;
  reason: string | null;
  blockKind: string | null;
  prepared: Admission | null;
  /** Where `prepared` was admitted from. The action begins nowhere else. */
  origin: Vector3 | null;
  departureReceipt: Departure["departureReceipt"] | null;
  execution: SessionExecution;
}

/** Entries of the day schedule get their session only when they begin. */
export interface SessionRequest extends RoutineRequest {
  readonly _session?: ActionSession;
}

export interface BoundRequest extends SessionRequest {
  readonly _session: ActionSession;
}

export type History = AcceptedStateHistory<{
  sample: ReadySample;
  checkpoint: Handle;
  rootPose: RootPose;
  transition: ContactTransition;
  phase: string;
}>;

/** The way into or out of a piece of furniture. Times are seconds. */
export interface ContactTransition {
  readonly from: Vector3;
  readonly fromQ: Quaternion;
  readonly to: Vector3;
  readonly q: Quaternion;
  readonly entering: boolean;
  readonly plantAnchor: ContactAnchor | null;
  /** The time of the pose that is shown. */
  t: number;
  /** The time that has really passed; ahead of `t` once a frame had to be subdivided. */
  requestedTime?: number;
  done(): void;
  reversing?: boolean;
  /** A newer request waits for its end. */
  replacement?: boolean;
  /** The way back starts with the latest state and takes as long as the way in. */
  includeContactSeam?: boolean;
  plan: TransitionCourse | null;
  recoveryHistory: History | null;
  acceptedSourceTime?: TransitionTime;
  /** Holds the transition until the geometry is another. */
  seatBlocked?: { revision: number | null; reason: string } | null;
}

export interface LandingRecord {
  t: number;
  readonly duration: number;
  /** A newer request is applied at its end, instead of entering. */
  replacement?: boolean;
}

/** The director's side of a furniture reservation. */
export interface Reservation {
  origin: Vector3;
  readonly record: ActionSession | null;
  released: boolean;
  /** The resident has yet to leave its furniture. */
  waitingDeparture: boolean;
  /** Only the first call counts. */
  settle(result: Departure | Refusal): void;
  release(): void;
}

export type StopResult =
  (Departure & { remainingPath: Vector3[]; pathRevision: number | null }) | Refusal;

export interface StopRequest {
  /** Takes over once the resident stands. */
  next?: SessionRequest | null;
  /** A waiting frame that it answers becomes the frame's state. */
  onReady?(result: StopResult): FrameState | null | void;
  lease?: Reservation | null;
  /** Ends or pauses the current command's own walk, instead of interrupting the command. */
  arrival?: boolean;
}

export interface StopChoice {
  status?: undefined;
  point: Vector3;
  q: Quaternion;
  /** Of the path point; -1 is the current pose. */
  index: number;
  certificate: StandingStopCertificate;
  route: Vector3[];
}

export interface WalkingStop extends StopRequest, StopChoice {
  readonly record: ActionSession | null;
  readonly originalPath: Vector3[];
  readonly revision: number | null;
  blocked?: true;
  reason?: string;
}

/** A stop that was reached and waits for one committed idle frame. */
export interface Grounding extends WalkingStop {
  age: number;
  /** Why the walk before it was refused. */
  walkFailure?: string;
}

export interface HeadingTurn {
  /** The sampler knows the turn by it from frame to frame. */
  readonly key: object;
  readonly recipe: StandingTurnRecipe;
  readonly from: Vector3;
  readonly fromQ: Quaternion;
  readonly q: Quaternion;
  readonly parentWorld: Quaternion | null;
  readonly floorAnchor: FloorAnchor;
  t: number;
  sampled: boolean;
  stop: StopRequest | null;
  /** The progress at which `stop` takes over: the end of a footstep. */
  stopAt: number | null;
  /** Of the current footstep. */
  recoveryHistory: History | null;
  /** Set while a refused footstep is being taken back. */
  reversal: { failure: string; retryTarget: Vector3 | null } | null;
}

export interface WalkRecovery {
  readonly history: History;
  readonly target: Vector3;
  readonly reason: string;
  readonly avoidance: RoutePoseAvoidance;
  stop: StopRequest | null;
}

export interface ExecutionBlock {
  kind:
    | "recovery-blocked"
    | "recovery-unavailable"
    | "unsupported-frame"
    | "plan-stale"
    | "admission-rejected"
    | "admission-recovery-blocked"
    | "owner-retired";
  reason: string;
  recoveryReason?: string;
  transitionFailure?: object;
}

export interface SampleFailure extends Finding {
  status: "unsupported";
  actionUnsupported: true;
  phase: ExecutionPhase;
  reason: string;
}

/** A sample that is neither committed nor discarded yet. */
export interface ExecutionSampleAttempt {
  readonly sessionId: string;
  readonly phase: ExecutionPhase;
  /** Stays null if sampling threw. */
  result: ExecutionPoseSample | null;
  invalidated: boolean;
}

export interface ExecutionDiscardReceipt {
  sessionId?: string;
  phase?: string;
  cause?: string;
  status: "discarded" | "ignored" | "blocked" | "unavailable";
  reason: string | null;
  restoredScopes?: readonly string[];
  unrestoredScopes?: readonly string[];
  detail?: string;
}

/** Where the root stood, was to go and was sampled, when a frame was refused. */
export interface ExecutionRootDiagnostic {
  status: "blocked";
  reason: string;
  source: number[];
  sourceQuaternion: number[];
  proposed: number[];
  proposedQuaternion: number[];
  proposedPositionDelta: number;
  proposedAngleDelta: number;
  sampled: number[] | null;
  sampledQuaternion: number[] | null;
  sampledPositionDelta: number | null;
  sampledAngleDelta: number | null;
  expected?: number[];
  committed?: number[];
}

export type FrameDiagnostics = Partial<SampleDiagnostics> & {
  executionRecovery?: { mode: string; [fact: string]: unknown };
  executionWait?: SessionExecution["sampleWait"];
  executionDiscard?: ExecutionDiscardReceipt;
  executionRoot?: ExecutionRootDiagnostic;
  transitionSubdivision?: { rootDelta: number; angleDelta: number; animationCommitted: false };
  navigationRecovery?: { status: string; rejections: number; reason: string };
  continuity?: unknown;
  arrivalPrediction?: object;
};

/** All that one session's action has under way. */
export interface SessionExecution {
  /** The remaining waypoints; the execution's own points. */
  path: Vector3[];
  pathTarget: Vector3 | null;
  /** The geometry's revision when the path was set. */
  pathRevision: number | null;
  /** Metres a second. */
  walkSpeed: number;
  /** Seconds of dwell that count towards the next leisure. */
  stillTime: number;
  elapsed: number;
  /** The furniture that is being entered or held. */
  anchor: ContactAnchor | null;
  transition: ContactTransition | null;
  landing: LandingRecord | null;
  headingTurn: HeadingTurn | null;
  grounding: Grounding | null;
  walkRecovery: WalkRecovery | null;
  /** The resident walks back along the corridor beside the action's seat. */
  seatTailEgress: { record: ActionSession } | null;
  blocked: ExecutionBlock | null;

  actionPlan: Admission | null;
  executionLease: ExecutionPlan | null;
  walkAvoidance: RoutePoseAvoidance | null;
  entryPreparation: {
    record: ActionSession;
    controller: AbortController;
    token: Handle;
  } | null;
  arrivalHandoff?: object;
  arrivalPrediction?: object;

  readonly recoveryHistories: Set<History>;
  /** The states since both feet last stood on the floor. */
  walkHistory: History | null;
  /** The completed entry, kept so that the exit can retrace it. */
  contactRecoveryEntry: ContactTransition | null;

  pendingExecutionSample: ExecutionSampleAttempt | null;
  lastExecutionDiscard: ExecutionDiscardReceipt | null;
  lastAcceptedSample: ReadySample | null;
  motionFrame: MotionFrame | null;
  /** These three tell of the latest sample only. */
  sampleFailure: SampleFailure | null;
  sampleWait: { reason: string; phase: FramePhase; retryable: true } | null;
  sampleDiagnostics: FrameDiagnostics | null;
}

/** The action context refuses, with a reason, whatever isn't an admission of its own. */
export const planOf = ({ prepared }: ActionSession) => prepared as ActionAdmission;

export const inSession = ({ samplerId }: ActionSession) => ({ sessionId: samplerId });

export const createSessionExecution = (): SessionExecution => ({
  path: [],
  pathTarget: null,
  pathRevision: null,
  walkSpeed: 0,
  stillTime: 0,
  elapsed: 0,
  anchor: null,
  transition: null,
  landing: null,
  headingTurn: null,
  grounding: null,
  walkRecovery: null,
  seatTailEgress: null,
  blocked: null,
  actionPlan: null,
  executionLease: null,
  walkAvoidance: null,
  entryPreparation: null,
  recoveryHistories: new Set(),
  walkHistory: null,
  contactRecoveryEntry: null,
  pendingExecutionSample: null,
  lastExecutionDiscard: null,
  lastAcceptedSample: null,
  motionFrame: null,
  sampleFailure: null,
  sampleWait: null,
  sampleDiagnostics: null,
});

/** On a piece of furniture, or between the floor and it. */
export const isAtFurniture = ({ anchor, transition, landing }: SessionExecution): boolean =>
  Boolean(anchor || transition || landing);

/** On its feet, with nowhere to go and no stop to finish. */
export const standsFree = (execution: SessionExecution): boolean =>
  !isAtFurniture(execution) && !execution.path.length && !execution.grounding;
