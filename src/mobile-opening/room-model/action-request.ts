/** The words in which the host and either engine speak of a command. */
import type { Vector3 } from "three";
import type { Palm } from "../body/plant-care/watering/palm.ts";
import type { WateringStage } from "../body/plant-care/watering/pour-progress.ts";
import { yawRotation } from "../body/standing.ts";
import type { FurnitureAnchor } from "./resident-room.ts";

/** The furniture of a command: a room's own anchor, or a target that a point room has prepared. */
export interface ActionAnchor extends FurnitureAnchor {
  /** False when the `approach` can't be reached on foot. */
  walkingApproachAvailable?: boolean;
  bedSupportProfile?: string;
}

/** A command for the resident. The director tells commands apart by identity. */
export interface ActionRequest {
  id: string;
  /** The source text that is announced. */
  label?: string;
  anchor?: ActionAnchor | null;
  /** Names the furniture when there is no `anchor`. */
  key?: string | number | null;
  destination?: Vector3 | null;
  manual?: boolean;
  /** Gives way to the visitor's commands, and to leisure after a while. */
  automatic?: boolean;
  /** An automatic command that the visitor asked for. */
  userIntent?: boolean;
  inPlace?: boolean;
}

export interface FurnitureCommand extends ActionRequest {
  /** A copy of an anchor names the one that it was made from. */
  anchor?: (ActionAnchor & { environmentSource?: ActionAnchor }) | null;
}

/** Stands for one accepted command; compare it by identity. */
export interface RequestToken {
  readonly sequence: number;
  readonly sessionId: string;
  readonly id: string;
  readonly targetKey: string | null;
}

export interface ActivityDetails {
  manual: boolean;
  targetKey: string | null;
  /** Show the label as it is, instead of a phrase for the activity. */
  verbatim: boolean;
}

/** Whether a furniture command could be carried out now, as far as that is known. */
export interface PreparedRequestStatus {
  status: "ready" | "blocked" | "pending" | "unavailable" | "not-prepared";
  ready: boolean;
  preparable: boolean;
  pending: boolean;
  reason?: string | null;
  preparationToken?: object;
}

/** Plain data, which is replaced rather than changed from one frame to the next. */
export interface PlantWateringFact {
  phase: WateringStage | "approach" | "exit" | "completed" | "cancelled" | "failed";
  reason: string | null;
  traceReason?: string | null;
  targetKey?: string | null;
  requestToken?: RequestToken | null;
  completed: boolean;
  /** Of water on the plant. */
  contactSeconds: number;
  /** Whether it lands there in this frame. */
  qualified: boolean;
  streamVisible: boolean;
  impact?: "soil" | "leaves" | null;
  traceQueries?: number;
  cachedTraceFrames?: number;
  palmSource?: Palm["source"];
  palmSamples?: number;
}

export const keyOf = (anchor?: { key: string | number } | null): string | null =>
  anchor ? String(anchor.key) : null;

/** How a body is turned on this furniture; a new rotation. */
export const anchorRotation = ({ quaternion, yaw }: Pick<ActionAnchor, "quaternion" | "yaw">) =>
  quaternion?.clone() ?? yawRotation(yaw);
