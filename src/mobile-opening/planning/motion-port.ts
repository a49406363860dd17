/** What the action context uses of the pose composer and of the room. */
import type { Quaternion, Vector3 } from "three";
import type { GeometryQueries } from "../geometry/presence-geometry-runtime.ts";
import type { CoveredAnchor } from "../planning-copy/presence-planning-plan.ts";
import type { FurnitureAnchor, ResidentRoom } from "../room-model/resident-room.ts";

export type ActionRoom = Partial<ResidentRoom>;
export interface ContactAnchor extends FurnitureAnchor, Omit<CoveredAnchor, "key"> {
  environmentSource?: ContactAnchor;
}
export interface FloorAnchor {
  floorY?: number;
  poseGeometry?: GeometryQueries;
}
export interface MotionFrame {
  dt: number;
  time: number;
  id?: string;
}
export interface ProducerCoverage {
  version: number;
}
export interface StandingTurnRecipe {
  steps: number;
  angle: number;
  duration: number;
  stepDuration: number;
}
export interface Diagnostic {
  status?: string;
  reason?: string | null;
}
export interface PoseContext {
  id?: string;
  phase?: string;
}
export type PoseCandidate = object;
export interface TransitionPath {
  from: Vector3;
  fromQ: Quaternion;
  to: Vector3;
  q: Quaternion;
}
