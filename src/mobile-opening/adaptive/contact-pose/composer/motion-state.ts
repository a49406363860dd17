/** All that one pose composer knows. Its routines are plain functions over this record. */
import type { Object3D, Vector3 } from "three";
import type { ContactMeasurements } from "../../../../lib/game/character/character-contact.ts";
import type { PoseSnapshot } from "../../../../lib/game/character/character-pose.ts";
import type { OverlayBody } from "../../../body/home-overlays.ts";
import type { FootPlant, NeutralLeg } from "../../../body/pose/presence-contact.ts";
import type { PoseCandidate, PoseSession } from "../../../body/pose/presence-pose-session.ts";
import type { StateChannel } from "../../../body/pose/presence-pose-state.ts";
import type { Reach } from "../../../body/pose/presence-reach.ts";
import type { Diagnostic, Token } from "../../../body/pose/verdict.ts";
import type { ScaleChange, ScalePins } from "../../../body/scale-pins.ts";
import type { GeometryQueries } from "../../../geometry/presence-geometry-runtime.ts";
import type { ContactAnchor, FloorAnchor, SeatConstraint } from "../anchors.ts";
import type {
  AdaptiveContact,
  BedEntry,
  BedLower,
  BedUpper,
  ContactDiagnostic,
  FeetDiagnostic,
  FeetPort,
  InteractionDiagnostic,
  Landing,
  MeasuredBed,
  PlantDiagnostic,
  PlantSkinSafety,
  SeatArrivalSource,
  SeatBody,
  SeatSupport,
  StandingFloor,
  StandingStopPlanner,
  StandingTurn,
  StandingTurnDiagnostic,
  SurfaceHands,
  SurfaceHead,
  WalkArms,
  WalkTerrain,
} from "../components.ts";
import type { ContactFrame, InteractionFrame } from "../motion-frame.ts";
import type { MotionFlags, PosedCharacter } from "../motion-types.ts";
import type { PlantHandFeature } from "../plant/hand-feature.ts";
import type { PoseContext } from "../proof/pose-proof.ts";
import type { CandidateProof } from "../proof/pose-stamp.ts";
import type { PoseEvaluator } from "../proof/presence-pose-evaluator.ts";

/** Measured once, on the neutral pose and in the root's frame; metres. */
export interface NeutralBody extends OverlayBody {
  height: number;
  /** `ankle` is the foot bone's height when the sole rests on the floor. */
  legs: readonly (NeutralLeg & { ankle: number })[];
  /** How far above a seat the hip joint rests. */
  clearance: number;
  bones: readonly Object3D[];
  neutral: PoseSnapshot;
  /** The walk clip's speed over the ground, in m/s; 0 if it can't be told. */
  calibratedSpeed: number;
  /** The share of that clip after which the left heel strikes. */
  leftStrike: number | null;
}

/** The solvers. One that the flags leave out is null, and what needs it is refused. */
export interface MotionParts {
  readonly contact: ContactMeasurements;
  readonly reach: Reach;
  readonly plantFeet: FootPlant;
  readonly seatFeet: FeetPort | null;
  readonly walkArms: WalkArms;
  readonly walkTerrain: WalkTerrain;
  readonly standingTurn: StandingTurn;
  readonly landing: Landing;
  readonly standingFloor: StandingFloor;
  readonly standingStop: StandingStopPlanner;
  readonly seatSupport: SeatSupport;
  readonly arrivalFeetSource: SeatArrivalSource;
  /** May be built later; it then stays. */
  seatBody: SeatBody | null;
  readonly surfaceHands: SurfaceHands;
  readonly adaptive: AdaptiveContact;
  readonly surfaceHead: SurfaceHead;
  readonly bedUpper: BedUpper;
  readonly bedLower: BedLower | null;
  readonly measuredBed: MeasuredBed | null;
  readonly bedEntry: BedEntry;
  readonly plantSkinSafety: PlantSkinSafety;
  readonly plantHandFeature: PlantHandFeature;
}

/** Position and rotation of each of the body's bones, seven numbers a bone. */
export type Ledger = Float64Array;

/** The whole pose as it was shown. */
export interface VisiblePose {
  parent: Object3D | null;
  hasBones(): boolean;
  pose: PoseSnapshot;
}

export interface BedContactDiagnostic extends ContactDiagnostic {
  headStatus?: string;
  lowerBody?: Diagnostic;
  upperBody?: Diagnostic | null;
  calibration?: Diagnostic | null;
  bedEntrySupport?: Diagnostic;
  supportScope?: string;
  visibleLowerGap?: number;
}

export interface ScaleRejection {
  status: "unsupported";
  reason: string;
  scaleChanges: ScaleChange[];
}

/**
 * What changes from frame to frame. A value is replaced, never changed in place, so that a shallow
 * copy of the record is a checkpoint.
 */
export interface FrameState {
  /** The kind of frame, and the seconds spent in it. */
  mode: string;
  phase: number;
  /** The fade from the pose that was shown when the mode changed. */
  blend: { from: Ledger; time: number } | null;
  contactFrame: ContactFrame | null;
  interactionFrame: InteractionFrame | null;
  authoredScaleRejection: ScaleRejection | null;

  /**
   * The bones as the character last sampled them. Every frame starts from there, because the mixer
   * writes no value that is the same as in its last frame.
   */
  sampled: Ledger | null;
  interactionDiagnostic: InteractionDiagnostic | null;

  standingFloorAnchor: FloorAnchor | null;
  walkingFloorAnchor: FloorAnchor | null;
  walkingFloorDiagnostic: Diagnostic | null;
  landingProgress: number | null;
  landingBeginFailure: Diagnostic | null;

  lastSeat: ContactAnchor | null;
  /** The seat just left, while the resident still stands where it rose. */
  standingSeat: { anchor: ContactAnchor; root: Vector3; geometryRevision?: number } | null;
  /** The last seated pose that passed its inspection. */
  seatLastVisible: { anchor: ContactAnchor; pose: VisiblePose | null } | null;
  seatFrameDiagnostic: ContactDiagnostic | null;
  seatFootDiagnostic: (FeetDiagnostic & { scope?: string }) | null;

  bedLowerEnabled: boolean;
  combinedContactDiagnostic: BedContactDiagnostic | null;

  /** Set by the plant pose, for the finish pass to plant the feet again. */
  footPlantFloor: number | null;
  footPlantGeometry: GeometryQueries | null;
  plantSoleAnchor: FloorAnchor | null;
  /** How far each foot stands from its neutral place at this plant, the left one first. */
  plantStance: { anchor: ContactAnchor; offsets: readonly Vector3[] } | null;
  plantDiagnostic: PlantDiagnostic | null;
  plantPlanning: boolean;
  plantDeferredSkin: boolean;
  /** While it holds, a plant frame solves nothing. */
  settledPlant: { holdsFor(anchor: ContactAnchor): boolean; diagnostic: PlantDiagnostic } | null;
}

export const freshFrameState = (bedLowerEnabled: boolean): FrameState => ({
  mode: "",
  phase: 0,
  blend: null,
  contactFrame: null,
  interactionFrame: null,
  authoredScaleRejection: null,
  sampled: null,
  interactionDiagnostic: null,
  standingFloorAnchor: null,
  walkingFloorAnchor: null,
  walkingFloorDiagnostic: null,
  landingProgress: null,
  landingBeginFailure: null,
  lastSeat: null,
  standingSeat: null,
  seatLastVisible: null,
  seatFrameDiagnostic: null,
  seatFootDiagnostic: null,
  bedLowerEnabled,
  combinedContactDiagnostic: null,
  footPlantFloor: null,
  footPlantGeometry: null,
  plantSoleAnchor: null,
  plantStance: null,
  plantDiagnostic: null,
  plantPlanning: false,
  plantDeferredSkin: false,
  settledPlant: null,
});

/** All that it takes to put a planning composer back. */
export interface PlanningState {
  pose: Token;
  modules: { module: StateChannel; token: Token }[];
  /** Each constraint's `visibleProgress`, or nothing where it had none. */
  constraints: Map<SeatConstraint, Pick<SeatConstraint, "visibleProgress">>;
  ledger: Ledger;
  live: FrameState;
  seatBodyDiagnostic?: Diagnostic;
}

export interface Transaction {
  token: Token;
  before: PlanningState;
  /** The stance of a finished turn, for the walk that follows if the transaction is accepted. */
  walkSupport: { token: Token | null; turn: StandingTurnDiagnostic; context: PoseContext } | null;
}

export interface MotionState {
  readonly character: PosedCharacter;
  /** Bound to an isolated copy of the resident, on which it may speculate. */
  readonly planningOnly: boolean;
  readonly flags: Readonly<MotionFlags>;
  readonly body: NeutralBody;
  readonly parts: MotionParts;
  readonly poseSession: PoseSession<CandidateProof>;
  /** The neutral pose. */
  readonly calibration: PoseCandidate;
  /** What was last shown; the next blend starts from it. */
  readonly ledger: Ledger;
  readonly live: FrameState;
  readonly scalePins: ScalePins;
  readonly evaluator: PoseEvaluator;
  /** The open planning transaction. */
  transaction: Transaction | null;
}
