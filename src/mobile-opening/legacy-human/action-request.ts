import type { Vector3 } from "three";
import { yawRotation } from "../body/standing.ts";
import type { FurnitureAnchor } from "../room-model/resident-room.ts";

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

/** Stands for one accepted command; compare it by identity. */
export interface RequestToken {
  readonly sequence: number;
  readonly sessionId: string;
  readonly id: string;
  readonly targetKey: string | null;
}

export const keyOf = (anchor?: { key: string | number } | null): string | null =>
  anchor ? String(anchor.key) : null;

/** How a body is turned on this furniture; a new rotation. */
export const anchorRotation = ({ quaternion, yaw }: Pick<ActionAnchor, "quaternion" | "yaw">) =>
  quaternion?.clone() ?? yawRotation(yaw);
