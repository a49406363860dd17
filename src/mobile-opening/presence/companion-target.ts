/** Loaded with the home screen, so it imports nothing but types. */
import type { Box3, Object3D, PerspectiveCamera, Vector3 } from "three";
import type { RoomCutaway } from "../room-files/room-manifest.ts";

type Bones = { readonly Head?: Object3D; readonly Hips?: Object3D };

/** How an actor stands in the world. Metres, y up. */
export interface CompanionFrame {
  bounds: Box3;
  head: Vector3;
  position: Vector3;
  forward: Vector3;
  up?: Vector3;
  /** A person's box along its own `basis`, relative to `position`. */
  bodyBounds?: Box3;
  basis?: { right: Vector3; up: Vector3; forward: Vector3 };
  /** The points of a pet that must be in the picture. */
  corners?: Vector3[];
  height?: number;
}

/** Whom the camera looks at. Without one it is the room's resident. */
export interface CompanionTarget {
  person?: boolean;
  pet?: boolean;
  fullBody?: boolean;
  /** Nearest first. */
  dancePetBounds?: Box3[];
  cameraActor?: Object3D;
  cameraBones?: Bones;
  current?(): boolean;
  position?(): Vector3 | null | undefined;
  focusFrame?(): (Omit<CompanionFrame, "head"> & { head: Vector3 | null }) | null;
}

export interface CompanionContext {
  root?: Object3D;
  geometryRoot?: Object3D;
  bounds?: Box3;
  cutaway?: RoomCutaway;
  camera?: PerspectiveCamera;
  resident?: {
    geometryRoot?: Object3D;
    actor?: Object3D;
    actorBones?: Bones;
    actorHeight?: number;
    sessionState?(): { id: string; phase: string } | null;
    dancePetFrames?(): { id: string; bounds: Box3 }[];
    turnDancer?(point: Vector3): void;
  };
}

/** Whether the target is still a live actor of this context. Holds where there is no target. */
export function currentCompanionTarget(
  { resident }: CompanionContext,
  target?: CompanionTarget,
): boolean {
  if (!target) return true;
  if (target.position && !target.position()) return false;
  // A visitor isn't the context's resident, so a target's own test comes first.
  if (target.current) return target.current();
  return !target.cameraActor || target.cameraActor === resident?.actor;
}

/** The code of the planner's error when furniture hides the target from everywhere. */
export const VIEW_OCCLUDED = "companion-view-occluded";
