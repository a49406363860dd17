import type { PerspectiveCamera, Vector3 } from "three";
import {
  CAMERA_RADIUS,
  cachedGeometry,
  type GetCameraRoom,
  geometryFor,
  isCameraRoom,
} from "./camera-geometry.ts";
import { type ShotPoint, validPoint } from "./camera-shot.ts";
import { type SightResult, subjectFrame, targetSight, unseen } from "./camera-sight.ts";
import { type CameraSubject, cameraSubjectStatus } from "./camera-subject.ts";

export interface CameraMove {
  from: Vector3;
  to: Vector3;
  subject: CameraSubject | undefined;
  /** Widens the sweep, for a chord that stands in for an arc; at most 1 m. */
  extraRadius?: number;
  /** The camera as it will stand at `to`. */
  view?: PerspectiveCamera;
  requireFrame?: boolean;
  checkSight?: boolean;
}

export type CameraSafety = ReturnType<typeof createCameraSafety>;

/** Judges camera moves. Whatever goes wrong on the way counts as not clear. */
export function createCameraSafety(options: {
  getContext: GetCameraRoom;
  camera: PerspectiveCamera;
}) {
  const { getContext, camera } = options;

  function check(move: CameraMove): SightResult {
    const { from, to, subject, extraRadius = 0, view = camera } = move;
    const { requireFrame = true, checkSight = true } = move;
    const room = getContext();
    const isSound = validPoint(from) && validPoint(to) && extraRadius >= 0 && extraRadius <= 1;
    if (!isCameraRoom(room) || !isSound) return unseen("geometry-unverified");
    const status = cameraSubjectStatus(subject, room.root);
    if (status || !subject) return unseen(status ?? "target-unverified");
    try {
      const geometry = geometryFor(room);
      return geometry.queries.batch(() => {
        const isFree = geometry.queries.capsuleClear(from, to, CAMERA_RADIUS + extraRadius);
        if (!isFree) return unseen("camera-obstructed");
        if (!checkSight) return { clear: true, visible: 0 };
        const sight = targetSight(geometry, to, subject, view, room);
        if (!sight.clear || !requireFrame || subjectFrame(view, subject)) return sight;
        return { clear: false, reason: "target-out-of-frame", visible: sight.visible };
      });
    } catch {
      return unseen("geometry-unverified");
    }
  }

  function diagnostics() {
    const root = getContext()?.root;
    const geometry = root && cachedGeometry(root);
    if (!geometry) return undefined;
    const { triangles, indexedMeshes, cachedVertexBytes, getRevision } = geometry.queries;
    const geometryId = geometry.drawMeshes.map(({ uuid }) => uuid).join("|");
    return { geometryId, triangles, indexedMeshes, cachedVertexBytes, revision: getRevision() };
  }

  return { check, diagnostics };
}

export interface FocusEndpoint {
  /** Stands at the pose in question. */
  camera: PerspectiveCamera;
  getContext: GetCameraRoom;
  subject: CameraSubject | undefined;
  subjectPoints?: readonly ShotPoint[];
  /** Takes the verdict. */
  diagnostics?: Partial<SightResult>;
}

/** Whether a pose that is cut to is free, and shows its subject. A shot may frame only a part of that. */
export function focusEndpointClear(endpoint: FocusEndpoint): boolean {
  const { camera, subjectPoints = [], diagnostics = {} } = endpoint;
  const points = subjectPoints.flatMap((point) => validPoint(point) ?? []);
  const subject = endpoint.subject && { ...endpoint.subject, ...(points.length > 0 && { points }) };
  const eye = camera.position;
  const requireFrame = points.length > 0;
  const verdict = createCameraSafety(endpoint).check({ from: eye, to: eye, subject, requireFrame });
  return Object.assign(diagnostics, verdict).clear;
}
