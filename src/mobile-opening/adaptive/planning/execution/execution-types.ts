/** What passes between the director and the action context while an admitted action runs. */
import type { Quaternion, QuaternionTuple, Vector3, Vector3Tuple } from "three";
import type { BonePose } from "../../../../lib/game/character/character-pose.ts";
import type { NavigationHindranceReceipt } from "../../../room-model/presence-navigation-hindrance.ts";
import type { MotionFrame, SourceTime, TransitionPath } from "../../contact-pose/motion-frame.ts";
import type { MotionDiagnostics } from "../../contact-pose/motion-types.ts";
import type {
  PoseContext,
  PoseEvaluation,
  RefusedPose,
  SkinCollision,
} from "../../contact-pose/proof/pose-proof.ts";
import type { Refusal, SessionId } from "../action-types.ts";

/** Opaque. It counts by identity, and only with the context that issued it. */
export type Handle = Readonly<object>;

export interface InSession {
  sessionId?: SessionId | null;
}

export type RootPose = BonePose;

export interface RootPoseInput {
  position?: Vector3 | Vector3Tuple;
  quaternion?: Quaternion | QuaternionTuple;
  scale?: Vector3 | Vector3Tuple;
}

/** The caller's own record of one way into or out of a contact. It counts by identity. */
export interface ExecutionTransition extends TransitionPath {
  entering: boolean;
  /** Seconds since it began. */
  t: number;
}

export type TransitionTime = Readonly<SourceTime>;

interface Transform {
  p: Vector3Tuple;
  q: QuaternionTuple;
  s: Vector3Tuple;
}

/** The planning copy in the pose of an accepted landing. It qualifies no way into a seat. */
export interface ArrivalInspection {
  status: "ready";
  kind: "actual-accepted-landing-source/v1";
  sessionId: SessionId;
  epoch: number;
  targetKey: string | null;
  worldRevision: number | null;
  sourceFrame: { phase: "settle"; landingWeight: 1; time: number; dt: number; sampledId: string };
  wholePoseCertificate: false;
  entryQualified: false;
  coverage: "complete-current-accepted-landing-pose-native-and-independent-animation-checkpoints";
  root: Transform;
  model: Transform;
  bones: Record<string, Transform | undefined>;
  /** In the world. */
  feet: Record<"Left" | "Right", Vector3Tuple | undefined>;
  animation: { time: number; timeScale: number; currentMotion: string | null; actions: object[] };
  native: { soundFrame: object; landing: object | null };
}

export interface HeightCorrection {
  status: "posed" | "unresolved";
  proposalOnly: true;
  /** Metres upwards, in the order tried. */
  steps: number[];
  rootDeltaY: number;
  animationAdvanced: false;
}

export interface SampleDiagnostics
  extends Pick<
    MotionDiagnostics,
    | "adaptiveContactDiagnostic"
    | "landingDiagnostic"
    | "walkTerrainDiagnostic"
    | "walkArmClearanceDiagnostic"
    | "interactionDiagnostic"
    | "standingTurnDiagnostic"
    | "soundFrame"
  > {
  standingHeightCorrection?: HeightCorrection;
  poseCandidateDiagnostic?: RefusedPose;
}

export interface SampleOptions extends InSession {
  /** "contact" unless given. */
  phase?: string;
  frame?: MotionFrame;
  /** Where the caller proposes the root, and where the frame starts from. */
  rootPose?: RootPoseInput;
  sourceRootPose?: RootPoseInput;
  transition?: ExecutionTransition | null;
  progress?: number | null;
  supportedPoseReturn?: { handle: Handle; progress: number } | null;
}

export interface ReturnState {
  progress: number;
  /** Turns true when the sample with progress 1 is committed. */
  complete: boolean;
  duration: number;
}

export type ReadyPose = Extract<PoseEvaluation, { status: "ready" }>;

/** Commit it with its `context`, or discard it. */
export interface ReadySample extends ReadyPose {
  context: PoseContext;
  rootPose: RootPose;
  diagnostics: SampleDiagnostics;
  return?: ReturnState;
  supportedPoseReturn?: ReturnState;
}

export interface RefusedSample extends Refusal, RefusedPose {
  diagnostics?: Partial<SampleDiagnostics>;
  rollback?: DiscardReceipt;
  firstCollision?: SkinCollision & { actor: { sourceMeshId?: string } };
  navigationHindrance?: NavigationHindranceReceipt;
}

export type ExecutionPoseSample = ReadySample | RefusedSample;

export interface DiscardReceipt {
  status: "discarded" | "ignored" | "blocked";
  reason?: string;
  discardReason?: string;
  restoredScopes?: string[];
  unrestoredScopes?: string[];
}

export interface TransitionDuration {
  status: "ready";
  /** Seconds. */
  duration: number;
  transitionRole?: string | null;
  transitionSchema?: string | null;
  transitionSource?: unknown;
}

export interface AcceptedStateReceipt {
  status: "ready";
  checkpoint: Handle;
  phase: string;
  rootPose: RootPose;
}

export interface RouteSuffixQuery extends InSession {
  /** The session's execution plan. */
  lease: object | null;
  /** The last accepted sample, which stands at `from`. */
  sample: object | null;
  from: Vector3;
  path: readonly Vector3[];
  revision: number | null;
}

/** A diagnostic, never a certificate: the real entry is proved frame by frame again. */
export type PreviewStep = (
  | {
      status: "pending" | "ready";
      sampledTime: number;
      sampledDt: number;
      diagnostics: SampleDiagnostics;
      sampledRoot: { position: Vector3Tuple; quaternion: QuaternionTuple };
      coverage: "actual-arrival-native-sampled-entry-frames";
    }
  | RefusedSample
) & { progress?: number; frames?: number; entryQualified?: false; continuousTrajectory?: false };

export interface ArrivalEntryOptions extends InSession {
  /** Of the frame on which the landing completed. */
  dt: number;
  time: number;
  signal?: AbortSignal;
  yieldControl?(signal?: AbortSignal): Promise<unknown>;
}

export type ArrivalEntry =
  | {
      status: "ready";
      selection: Handle;
      /** False for the planned anchor. */
      replacement: boolean;
      prediction: { status: "ready"; frames?: number; continuousTrajectory: false };
      bodyTrials: number;
      bodyTrialBudget: number | null;
    }
  | {
      /** Enter by the planned anchor all the same. */
      status: "fallback";
      reason: string;
      prediction: PreviewStep;
      bodyTrials?: number;
      bodyTrialBudget?: number;
    }
  | Refusal;
