import type { Quaternion, Vector3 } from "three";
import type { Side } from "../../../lib/game/character/character-rig.ts";
import type { PlantCareDiagnostic } from "../../body/plant-care/legacy-plant-care-pose.ts";
import type { GeometryQueries } from "../../geometry/presence-geometry-runtime.ts";
import type {
  ActionAnchor,
  ActionRequest,
  PlantWateringFact,
  RequestToken,
} from "../../room-model/action-request.ts";
import type { StructuralCollision } from "../../room-model/resident-room.ts";

export interface MotionTransition {
  /** From 0 to 1, on the way out too. */
  progress: number;
  entering: boolean;
  /** The furniture that is being left. */
  contactAnchor?: ActionAnchor | null;
  /** How deep in the plant pose the body was when it began to leave. */
  fromPoseWeight?: number;
}

/** Times in seconds, the speed over the ground in m/s. */
export interface MotionFrame {
  dt: number;
  time: number;
  id?: string;
  anchor?: ActionAnchor | null;
  speed?: number;
  walking?: boolean;
  reducedMotion?: boolean;
  transition?: MotionTransition | null;
  request?: ActionRequest | null;
  /** What the feet walk on, where floors lie a step apart. */
  steppedFloor?: StructuralCollision["steppedFloor"];
  /** Has the last word on the pose, after the cross-fade, which would drag the feet along. */
  carry?(): void;
}

export interface BedSample {
  role: string;
  point: readonly number[];
  surface: number;
  correction: number;
}

export interface BedPlacement {
  /** Of the lying body's root. */
  position: Vector3;
  correctionY: number;
  /** By which the neck is bent, so that the head lies on the pillow; radians. */
  headBend?: number;
  source: string;
  samples: BedSample[];
  baseCorrectionY?: number;
  contactOffsetY?: number;
}

export interface SeatedLegChain {
  side: Side;
  hip: Vector3;
  knee: Vector3;
  ankle: Vector3;
  toe: Vector3;
}

export interface SeatContactFit {
  surface: number;
  /** The corrected surface less the given one. */
  correction: number;
  samples: { mesh: string; index: number; point: number[]; surface: number; correction: number }[];
  source: "original-legacy-seated-skin";
}

export interface FootSupportReport {
  feet: {
    side: Side;
    /** Heel and ball. */
    stations: { point: number[]; samples: boolean[]; supported: boolean }[];
    supported: boolean;
  }[];
  supported: boolean;
}

export interface SeatClearanceReport {
  torso: boolean[];
  legs: { upper: boolean; lower: boolean }[];
  clear: boolean;
}

export interface SeatPlacement {
  /** The point of the cushion under the root. */
  position: Vector3;
  surface: number;
  /** The surface that lets the seated skin rest on the cushion. */
  poseSurface?: number;
  /** Metres by which the point was moved back into the seat. */
  offset?: number;
  status: "supported" | "adjusted" | "unresolved" | "geometry-unavailable" | "stale-actor";
  reason?: "geometry-query-failed" | "geometry-revision-failed";
  support?: FootSupportReport;
  originalSupport?: FootSupportReport;
  clearance?: SeatClearanceReport;
  contact?: SeatContactFit | null;
}

export interface PreparedPlacement {
  status: "supported";
  /** Of the posed body's root. */
  position: Vector3;
  seatPlacement?: SeatPlacement | null;
  bedPlacement?: BedPlacement | null;
  reason?: undefined;
}

export interface RefusedPose {
  status: "blocked";
  reason: string;
}

export type PlacementPreparation = PreparedPlacement | RefusedPose;

export interface SettleRequest {
  id?: string;
  anchor?: ActionAnchor | null;
  time?: number;
  reducedMotion?: boolean;
  placement?: PreparedPlacement;
}

/** A `placement` says that the body came to rest elsewhere than was asked. */
export type SettleResult =
  { status: "supported"; placement?: PreparedPlacement; reason?: undefined } | RefusedPose;

export interface SoundFrame {
  /** "walk", "transition:in", "transition:out", or the action and its furniture, as "read:12". */
  mode: string;
  /** Seconds in this mode. */
  phase: number;
  stepCycle: number;
}

export interface MotionDiagnostics {
  readonly plantWatering: PlantWateringFact | null;
  readonly plantCare: PlantCareDiagnostic | null;
  readonly bedPlacement: BedPlacement | null;
  readonly seatPlacement: SeatPlacement | null;
  hipHeight: number;
  seatClearance: number;
  /** 0 when it wasn't measured. */
  calibratedWalkSpeed: number;
  legs: Partial<Record<Side, { upper: number; lower: number; ankle: number }>>;
}

/**
 * Poses the resident; the root is the caller's to move. To try a pose: `checkpoint`, one of the two
 * `prepareTransfer…`, `preparePlacement`, move the root, `settle`, and then keep it or restore.
 * Others wrap these operations, so call them through the object.
 */
export interface LegacyHumanMotion {
  animate(frame: MotionFrame): void;
  /** While `run` runs, this bed may carry only part of the body and this plant be out of reach. */
  withFurniturePresentation<Result>(anchor: ActionAnchor, run: () => Result): Result;
  /** Keeps the watering's clock going while a transfer poses the body. */
  advanceFurnitureTransition(frame: MotionFrame): void;
  prepareTransferStanding(): void;
  prepareTransferRest(): void;
  cancelPlantWatering(reason: string): void;
  bindPlantWateringRequest(request: ActionRequest | null, token: RequestToken): void;
  dispose(): void;
  /** Where the root rests; the seat or bed becomes the current one. */
  targetPosition(anchor: ActionAnchor, id: string): Vector3;
  /** Null means the anchor's own rotation. */
  targetOrientation(anchor: ActionAnchor, id: string): Quaternion | null;
  /** Where the root would rest; changes nothing. */
  preparePlacement(anchor: ActionAnchor, id: string): PlacementPreparation;
  /** Shows the final pose at once. A refusal may leave any pose behind. */
  settle(request: SettleRequest): SettleResult;
  /** Returns what puts pose and clocks back. Restore inner checkpoints before outer ones. */
  checkpoint(): () => void;
  bindSeatGeometry(geometry: GeometryQueries | null | undefined): void;
  readonly soundFrame: SoundFrame;
  readonly diagnostics: MotionDiagnostics;
}
