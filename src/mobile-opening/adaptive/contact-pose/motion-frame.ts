/** What the pose composer is told of one frame. Seconds and world metres. */
import type { Quaternion, Vector3 } from "three";
import type { Triple } from "../../../lib/numbers.ts";
import type { Refusal } from "../../body/pose/verdict.ts";
import type { GeometryQueries } from "../../geometry/presence-geometry-runtime.ts";
import type { ContactAnchor, FloorAnchor } from "./anchors.ts";

/** How far each movement of the way into bed has got, from 0 to 1. */
export interface BedPosture {
  /** The hips to the edge, and the hands to the bedding. */
  lowered: number;
  propped: number;
  /** The legs off the floor, round onto the bed, and down on it. */
  raised: number;
  swung: number;
  landed: number;
  /** In a shuffle: how far the feet have gone before the hips, and how high they are in their step. */
  feetAhead: Triple;
  footLift: number;
  reclined: number;
}

/** What carries the body at one moment of the way onto a seat or into a bed. */
export interface SupportFrame {
  schema: "original-seat-support-v1" | "original-bed-support-v1" | "original-standing-action-v1";
  kind: "grounded-seat" | "bed-transfer" | "standing-action";
  /**
   * Seats: "turn", "floor", "acquire-seat", "seat-legs". Beds: "turn", "floor", "edge", "body".
   * Standing: "turn", "reach".
   */
  requestedPhase?: string;
  stage?: string;
  entering?: boolean;
  progress?: number;
  turnProgress?: number;
  bodyProgress?: number;
  legProgress?: number;
  turnWeight?: number;
  lowerWeight?: number;
  loadMode?: string;
  trajectoryVersion?: number;
  footOwner?: string;
  finalLying?: boolean;
  posture?: BedPosture;
}

export interface SourceTime {
  progress: number;
  complete: boolean;
  time: number | null;
}

export interface ContactTransition {
  /** 0 to 1, on the way out too. */
  progress: number;
  entering: boolean;
  seatWeight?: number | null;
  contactAnchor?: ContactAnchor | null;
  support?: SupportFrame | null;
  sourceTime?: SourceTime | null;
}

/** Both hands held on two points, the first for the left one. */
export interface InteractionFrame {
  hands?: readonly Vector3[] | null;
  weight: number;
  seated?: boolean;
  floor?: number;
  poseGeometry?: GeometryQueries;
  /** Of the spine; radians. */
  lean?: number;
  /** From where each foot would stand under the root, in the world; the left one first. */
  footOffsets?: readonly Vector3[];
}

export interface StandingTurnFrame {
  progress: number;
  key?: unknown;
  targetQuaternion?: Quaternion;
  floorAnchor?: FloorAnchor;
}

export interface MotionFrame {
  dt: number;
  time: number;
  /** The action; "idle" by default. */
  id?: string;
  anchor?: ContactAnchor | null;
  /** Over the ground; m/s. */
  speed?: number;
  /** By default, above 0.1 m/s. */
  walking?: boolean;
  reducedMotion?: boolean;
  transition?: ContactTransition | null;
  interaction?: InteractionFrame | null;
  /** Progress of a landing. */
  landingWeight?: number | null;
  floorAnchor?: FloorAnchor | null;
  standingTurn?: StandingTurnFrame | null;
  /** These two are the planner's. */
  requestToken?: unknown;
  supportedPoseToken?: object | null;
}

/** The frame that is being shown, as the solvers get it. */
export interface ContactFrame {
  id: string;
  anchor: ContactAnchor | null;
  /** Never negative. */
  dt: number;
  transition: ContactTransition | null;
  walking: boolean;
  floorAnchor?: FloorAnchor | null;
  standingTurn?: StandingTurnFrame | null;
}

/** The root's local place at both ends of an entry or exit. */
export interface TransitionPath {
  from: Vector3;
  fromQ: Quaternion;
  to: Vector3;
  q: Quaternion;
  /** Seconds since it began. */
  t?: number;
}

export interface TransitionPlan {
  status?: undefined;
  duration: number;
  /** Places the root, and answers the seat weight. */
  sample(path: TransitionPath, progress: number): number;
  seatAnchor?: ContactAnchor;
  contactAnchor?: ContactAnchor;
  supportAt?(progress: number): SupportFrame;
  sourceTimeAt?(path: TransitionPath, progress: number): SourceTime | Refusal;
  acceptSourceTime?(time: SourceTime): void;
  role?: "standing";
  schema?: string;
  isCurrent?(): boolean;
}

/** A transition that can't begin; `nativeBegin` is what its support answered. */
export interface RefusedTransition extends Refusal {
  nativeBegin?: object;
}

/** The anchor that a frame is on, or on its way to or from. */
export const activeAnchor = (frame: Pick<MotionFrame, "anchor" | "transition"> | null) =>
  frame?.anchor ?? frame?.transition?.contactAnchor ?? null;

/** Whether the resident is still turning in steps before a seat. */
export const isSeatTurn = (transition: Pick<ContactTransition, "support"> | null | undefined) =>
  transition?.support?.kind === "grounded-seat" && transition.support.requestedPhase === "turn";

/** The turn in steps with which the way into a standing action begins, while it lasts. */
export function standingActionTurn({ support }: ContactTransition): StandingTurnFrame | null {
  const turns = support?.kind === "standing-action" && support.requestedPhase === "turn";
  return turns ? { progress: support.turnProgress ?? 0 } : null;
}

export const contactPhase = (transition: ContactTransition | null | undefined) =>
  transition ? (transition.entering ? "enter" : "exit") : "contact";
