import type { Box3, Object3D, PerspectiveCamera, Vector3 } from "three";
import type { CompanionFocusContext } from "../../presence/presence-context.ts";
import type { CandidateOptions } from "../../room-model/placement/placement-candidates.ts";

/** The context of a room that can be entered. */
export type ReadyContext = CompanionFocusContext & {
  root: Object3D;
  geometryRoot: Object3D;
  bounds: Box3;
  camera: PerspectiveCamera;
};

export type FloorSearch = CandidateOptions & { signal?: AbortSignal };

/** Finds a point of the floor on which a person could stand. */
export type FindFloor = (
  root: Object3D,
  bounds: Box3,
  camera: PerspectiveCamera,
  search: FloorSearch,
) => Promise<Vector3 | null>;

const geometryOf = (context: CompanionFocusContext) =>
  context.geometryRoot ?? context.resident?.geometryRoot ?? context.root;

export function readyContext(context: CompanionFocusContext): ReadyContext | undefined {
  const { ready, root, bounds, camera } = context;
  if (!ready || !root || !bounds || !camera) return undefined;
  return { ...context, root, bounds, camera, geometryRoot: geometryOf(context) ?? root };
}

/** The room, in this very load of it, whose camera was borrowed; with `withActor` also its resident. */
export function cameraOwner(context: CompanionFocusContext, withActor: boolean) {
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

export function sameCameraOwner(owner: CameraOwner, context: CompanionFocusContext): boolean {
  const fresh = cameraOwner(context, owner.actor !== undefined);
  for (const field in owner)
    if (Reflect.get(owner, field) !== Reflect.get(fresh, field)) return false;
  return true;
}
