/** What either engine makes for a resident, as the host knows it. */
import type { Vector3 } from "three";
import type {
  ActionTicket,
  FrameState,
  RoutineDirector,
  SessionSnapshot,
} from "../../adaptive/routine/director-types.ts";
import type {
  LegacyCommandLease,
  RoutineFrameState,
} from "../../legacy-human/driver/driver-types.ts";
import type { LegacyHumanMotion } from "../../legacy-human/motion/motion-types.ts";
import type { ActionRequest, PreparedRequestStatus } from "../../room-model/action-request.ts";
import type { FailureEvent } from "../commands/presence-furniture-state.ts";
import type { CatalogueActionContext } from "../menu/catalogue-ports.ts";
import type { ResidentSoundFrame } from "../sound-frames.ts";

/** What the host reads of a frame of either director, or of a dance. */
export interface ResidentFrame
  extends Pick<FrameState, "id" | "moving" | "requestToken" | "blocked" | "sleeping" | "reading">,
    Partial<Pick<RoutineFrameState, "reason" | "plantWatering">> {
  phase?: string;
  /** The adaptive engine animates a copy, so the resident's own motion can't tell what it does. */
  soundFrame?: ResidentSoundFrame | null;
}

/** What the legacy driver and the routine director have in common. */
export interface Director
  extends Pick<
    RoutineDirector,
    | "activity"
    | "actionRequest"
    | "cancelMicroActions"
    | "commandInPlace"
    | "companion"
    | "freeActivity"
    | "navigationOrigin"
    | "react"
    | "setAmbient"
    | "setCompanion"
    | "setMinutes"
    | "startFreeActivity"
    | "stopFreeActivity"
  > {
  tick(dt: number, time: number): ResidentFrame;
  dispatch(request: ActionRequest): Omit<ActionTicket, "status">;
  command(request: ActionRequest): boolean;
  readonly sessionSnapshot: LegacyCommandLease | SessionSnapshot | null;
  readonly actionRejection: (FailureEvent & { reason: string }) | null;
  dispose(): void;
}

/** Only the legacy motion holds the can itself, and has anything to dispose. */
export interface Motion
  extends Partial<Pick<LegacyHumanMotion, "cancelPlantWatering" | "dispose">> {
  readonly soundFrame: LegacyHumanMotion["soundFrame"];
}

export interface ActionContext extends CatalogueActionContext {
  readonly capabilityRevision: number;
  peekPreparedRequest(request: ActionRequest, from?: Vector3): PreparedRequestStatus;
  dispose(): void;
}

export interface FurnitureRuntimeState {
  phase: string;
  active: boolean;
  busy: boolean;
  reason: string | null;
  evidence: string;
}

export interface FurnitureRuntimeEntry {
  id: string;
  label: string;
  run(): boolean;
}

/** Moves the resident on one kind of furniture in the director's place, while it is busy. */
export interface HumanFurnitureRuntime {
  readonly busy: boolean;
  readonly notice: string;
  menu(): FurnitureRuntimeEntry[];
  snapshot(): FurnitureRuntimeState;
  cancel(reason?: string): boolean;
  /** Null leaves the frame to the director. */
  tick(dt: number, time: number): ResidentFrame | null;
  observe(dt: number, state: ResidentFrame): void;
  reset(): void;
  dispose(): void;
}
