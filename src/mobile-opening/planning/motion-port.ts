/** What the action context uses of the pose composer and of the room. */
import type { Quaternion, Vector3 } from "three";
import type { GeometryQueries } from "../geometry/presence-geometry-runtime.ts";
import type { ResidentRoom } from "../room-model/resident-room.ts";

export type ActionRoom = Partial<ResidentRoom>;
export type { ContactAnchor } from "../contact-pose/anchors.ts";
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
