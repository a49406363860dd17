import type { Box3, Object3D, PerspectiveCamera, Vector3 } from "three";
import type { CompanionFocusContext } from "../../presence/presence-context.ts";

/** What the ambient mode reads of the room's resident. */
export interface AmbientResident {
  geometryRoot?: Object3D;
  actor?: Object3D;
  actorBones?: { Head?: Object3D };
  actorHeight?: number;
  activity?(): string | undefined;
  room?: {
    bed?: unknown;
    furniture: readonly { key: string; category?: string | null; bounds: Box3 }[];
  };
  /** The stage of the dance that is being performed. */
  danceStage?(): { radius?: number; angle?: number } | null | undefined;
}

export type AmbientContext = Omit<CompanionFocusContext, "resident"> & {
  resident: AmbientResident | undefined;
};

/** The context of a room that can be entered. */
export type ReadyContext = AmbientContext & {
  root: Object3D;
  geometryRoot: Object3D;
  bounds: Box3;
  camera: PerspectiveCamera;
};

export interface FloorSearch {
  signal?: AbortSignal;
  preferredPoint?: Vector3;
  avoidPoints?: { point: Vector3; radius: number }[];
}

/** Finds a point of the floor on which a person could stand. */
export type FindFloor = (
  root: Object3D,
  bounds: Box3,
  camera: PerspectiveCamera,
  search: FloorSearch,
) => Promise<Vector3 | null>;

const geometryOf = (context: AmbientContext) =>
  context.geometryRoot ?? context.resident?.geometryRoot ?? context.root;

export function readyContext(context: AmbientContext): ReadyContext | undefined {
  const { ready, root, bounds, camera } = context;
  if (!ready || !root || !bounds || !camera) return undefined;
  return { ...context, root, bounds, camera, geometryRoot: geometryOf(context) ?? root };
}

/** The room, in this very load of it, whose camera was borrowed; with `withActor` also its resident. */
export function cameraOwner(context: AmbientContext, withActor: boolean) {
  const { root, camera, loadGeneration, roomRevision, identityEpoch, resident } = context;
  const actor = withActor ? resident?.actor : undefined;
  return {
    root,
    geometryRoot: geometryOf(context),
    camera,
    loadGeneration,
    roomRevision,
    identityEpoch,
    actor,
  };
}

export type CameraOwner = ReturnType<typeof cameraOwner>;

export function sameCameraOwner(owner: CameraOwner, context: AmbientContext): boolean {
  const fresh = cameraOwner(context, owner.actor !== undefined);
  for (const field in owner)
    if (Reflect.get(owner, field) !== Reflect.get(fresh, field)) return false;
  return true;
}
