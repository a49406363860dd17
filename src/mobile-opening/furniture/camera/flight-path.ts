/** Where a flight's eye is, and what it sees, at any progress from 0 to 1. */
import { MathUtils, type PerspectiveCamera, Quaternion, Vector3 } from "three";
import { type CameraFocus, createCameraFocus } from "../../scene/camera-focus.ts";
import type { CameraPose } from "./camera-pose.ts";

export interface FlightPath {
  path: readonly Vector3[];
  lengths: readonly number[];
  distance: number;
  destination: CameraPose;
  subjectPoints: readonly Vector3[];
  upright: boolean;
  focus: CameraFocus;
  fromDirection: Vector3;
  fromQuaternion: Quaternion;
  fromFov: number;
  /** What is left to turn once the start orientation was carried to the last line of sight. */
  finalRoll: Quaternion;
  /** How far the subject reaches in the first view, where 1 is its edge. */
  initialExtent: number;
  lensLimit: number;
}

const PREFLIGHT_STEPS = 120;
const MIN_DEPTH = 0.04;

const ease = (x: number) => x * x * (3 - 2 * x);

function carried(from: Vector3, quaternion: Quaternion, eye: Vector3, target: Vector3) {
  const direction = target.clone().sub(eye).normalize();
  return new Quaternion().setFromUnitVectors(from, direction).multiply(quaternion);
}

export function planFlightPath(
  camera: PerspectiveCamera,
  points: readonly Vector3[],
  flight: Pick<FlightPath, "destination" | "subjectPoints" | "upright">,
): FlightPath {
  const { eye, target, quaternion, fov } = flight.destination;
  const path = points.filter((point, at) => !at || point.distanceToSquared(points[at - 1]) > 1e-12);
  if (path.length === 1) path.push(eye);
  const lengths = path.slice(1).map((point, before) => point.distanceTo(path[before]));
  camera.updateMatrixWorld();
  const fromDirection = camera.getWorldDirection(new Vector3());
  const extents = flight.subjectPoints.flatMap((point) => {
    const { x, y } = point.clone().project(camera);
    return [Math.abs(x), Math.abs(y)];
  });
  const widest = Math.max(camera.fov, fov);
  return {
    ...flight,
    path,
    lengths,
    distance: lengths.reduce((sum, length) => sum + length),
    focus: createCameraFocus(camera, target, eye),
    fromDirection,
    fromQuaternion: camera.quaternion.clone(),
    fromFov: camera.fov,
    finalRoll: carried(fromDirection, camera.quaternion, eye, target).invert().multiply(quaternion),
    initialExtent: Math.max(1, ...extents),
    lensLimit: Math.max(widest, Math.min(68, widest + 12)),
  };
}

/** Each edge is eased on its own, so that the eye slows into every waypoint and out of it. */
function placeAt({ path, lengths, distance }: FlightPath, progress: number) {
  if (distance < 1e-10) return { eye: path[0].clone(), mix: ease(progress) };
  let [edge, walked] = [0, 0];
  while (edge < lengths.length - 1 && progress * distance - walked > lengths[edge]) {
    walked += lengths[edge];
    edge += 1;
  }
  const share = ease(Math.min(1, (progress * distance - walked) / lengths[edge]));
  const eye = new Vector3().lerpVectors(path[edge], path[edge + 1], share);
  return { eye, mix: (walked + lengths[edge] * share) / distance };
}

/** The tangent of the half angle that holds all points; nothing when one is beside or behind the eye. */
function tangentFor(points: readonly Vector3[], eye: Vector3, turn: Quaternion, aspect: number) {
  const toView = turn.clone().invert();
  let tangent = 0;
  for (const point of points) {
    const { x, y, z } = point.clone().sub(eye).applyQuaternion(toView);
    if (-z <= MIN_DEPTH) return undefined;
    tangent = Math.max(tangent, Math.abs(x) / (-z * aspect), Math.abs(y) / -z);
  }
  return tangent;
}

/** In flight the lens widens a little rather than crop the subject; nothing when that won't do. */
export function viewAt(plan: FlightPath, progress: number, aspect: number): CameraPose | undefined {
  const { destination, focus, subjectPoints } = plan;
  const { eye, mix } = placeAt(plan, progress);
  const target = focus.targetAt(destination.target, mix);
  if (eye.distanceToSquared(target) < 1e-8) return undefined;
  const quaternion =
    plan.upright || subjectPoints.length
      ? focus.quaternionAt(eye, target, mix)
      : carried(plan.fromDirection, plan.fromQuaternion, eye, target).multiply(
          new Quaternion().slerp(plan.finalRoll, mix),
        );
  if (!quaternion) return undefined;
  const tangent = tangentFor(subjectPoints, eye, quaternion, aspect);
  if (tangent === undefined) return undefined;
  const margin = MathUtils.lerp(plan.initialExtent, 1, mix);
  const needed = MathUtils.radToDeg(2 * Math.atan(tangent / margin));
  const fov = Math.max(MathUtils.lerp(plan.fromFov, destination.fov, mix), needed);
  return fov <= plan.lensLimit + 1e-6 ? { eye, target, quaternion, fov } : undefined;
}

/** Whether the whole flight has a view, without a jump: one that would stop halfway never starts. */
export function framingClear(plan: FlightPath, aspect: number): boolean {
  let before: CameraPose | undefined;
  for (let step = 0; step <= PREFLIGHT_STEPS; step += 1) {
    const view = viewAt(plan, step / PREFLIGHT_STEPS, aspect);
    if (!view) return false;
    if (step === 0 && Math.abs(view.fov - plan.fromFov) > 1e-5) return false;
    const { quaternion, fov } = before ?? view;
    if (quaternion.angleTo(view.quaternion) > 0.32 || Math.abs(fov - view.fov) > 4) return false;
    before = view;
  }
  return before !== undefined && Math.abs(before.fov - plan.destination.fov) <= 1e-5;
}
