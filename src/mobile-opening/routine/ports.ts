/** What the director uses of the pose composer and of the action context. */
import type { Vector3 } from "three";
import type { HumanMotionEntry } from "../../lib/game/human-motions.ts";
import type { FurnitureAnchor, ResidentRoom } from "../room-model/resident-room.ts";

export type RoutineRoom = Pick<ResidentRoom, "home" | "graph"> & Partial<ResidentRoom>;
export type RoutineAnchor = FurnitureAnchor;
export type RoutineMotion = object;
export type RoutineActionContext = object;
export type MotionFrame = { id: string };
export type Diagnostic = { status?: string; reason?: string | null };
export type ActionAdmission = { status: string; anchor?: RoutineAnchor | null };
export type StandingStopCertificate = { status: string; reason?: string; point?: Vector3 };

/** The clips that a resident plays unasked. */
export interface MicroActionPort {
  /** Something that the visitor asked for is being loaded or prepared. */
  busy(): boolean;
  list(): HumanMotionEntry[];
  /** Loads the clip and installs it if `isCurrent` still holds then. */
  prepare?(item: HumanMotionEntry, isCurrent: () => boolean): Promise<boolean>;
}
