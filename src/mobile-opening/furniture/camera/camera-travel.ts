/*
 * Plans a camera flight through a room and then carries it out frame by frame. Starting checks the
 * request, finds a route of swept edges, fits views to it and tests the subject's visibility at
 * the end; the result is a plan or a message. Each update picks a time the camera can reach
 * without turning too fast, tests that move against the room again, and moves the camera after the
 * tests pass. The plan under way and the last accepted one are kept apart, so that a snapshot
 * still describes a flight that has ended.
 */
import type { PerspectiveCamera, Vector3 } from "three";
import { clamp, type Triple } from "../../../lib/numbers.ts";
import {
  CAMERA_RADIUS,
  type CameraRoom,
  type GetCameraRoom,
  geometryFor,
  isCameraRoom,
} from "./camera-geometry.ts";
import { applyPose, type CameraPose, createProbe, poseAt } from "./camera-pose.ts";
import { approachShell, type EdgeTest, route, uprightShell } from "./camera-route.ts";
import {
  type CameraShot,
  isValidFov,
  type ShotPoint,
  shotEye,
  shotTarget,
  validPoint,
} from "./camera-shot.ts";
import { targetSight } from "./camera-sight.ts";
import type { CameraSubject } from "./camera-subject.ts";
import { type FlightPath, framingClear, planFlightPath, viewAt } from "./flight-path.ts";

export interface CameraTravelOptions {
  camera: PerspectiveCamera;
  /** Kept on what the camera looks at. */
  look?: Vector3;
  /**
   * Asked at the start and again in each frame; a room with another root ends the flight.
   */
  getContext?: GetCameraRoom;
  reducedMotion?: boolean;
}

export interface FlightOptions {
  /** Seconds; by the length of the route unless given. */
  duration?: number;
  /**
   * At most 32; one invalid point refuses the flight.
   */
  waypoints?: readonly ShotPoint[];
  /**
   * Has to accept an edge in addition to the room's own sweep, both in planning and in each frame.
   */
  validateSegment?: EdgeTest;
  subjectPoints?: readonly ShotPoint[];
  /** Must be seen in the last quarter of the flight. */
  subject?: CameraSubject;
  /**
   * Adds a further test to each edge and holds turning to a slower rate.
   */
  upright?: boolean;
  directOnly?: boolean;
}

/**
 * The elapsed time is advanced in place, and after a frame has passed its tests.
 */
interface TravelPlan extends FlightPath, Pick<FlightOptions, "subject" | "validateSegment"> {
  room: CameraRoom;
  elapsed: number;
  duration: number;
}

/** Of the flight under way, or of the last one; points in the room's space. */
export interface CameraTravelSnapshot {
  active: boolean;
  /** Why the last flight was refused or has stopped. */
  error: string | undefined;
  /** Seconds. */
  elapsed: number;
  duration: number;
  /** 0 to 1. */
  progress: number;
  waypoints: Triple[];
  routeLength: number;
  maxRouteHeight: number | undefined;
  subjectPoints: Triple[];
  initialSubjectExtent: number;
  focus: Triple | undefined;
}

interface Traveller extends CameraTravelOptions {
  probeAt(pose: CameraPose): PerspectiveCamera;
}

export type CameraTravel = ReturnType<typeof createCameraTravel>;

/** The most that one frame counts for, seconds. */
export const MAX_STEP = 0.05;
const LAST_QUARTER = 0.75;
/**
 * Sixteen halvings bring a step of 0.05 s down to less than a millionth of a second.
 */
const RATE_TRIES = 16;
const FRAMING_LOST = "当前路径无法保持目标构图";

function validPoints(list: readonly ShotPoint[], limit: number): Vector3[] | undefined {
  // Invalid points drop out here, and the shorter list then fails the comparison of lengths. An
  // empty list is valid.
  const points = list.flatMap((point) => validPoint(point) ?? []);
  return points.length === list.length && list.length <= limit ? points : undefined;
}

function readFlight(camera: PerspectiveCamera, to: CameraShot, options: FlightOptions) {
  const { duration = 1, upright = false } = options;
  const [from, eye, target] = [validPoint(camera.position), shotEye(to), shotTarget(to)];
  const fov = to.fov ?? camera.fov;
  const subjectPoints = validPoints(options.subjectPoints ?? [], 16);
  const waypoints = validPoints(options.waypoints ?? [], 32);
  if (!from || !eye || !target || !subjectPoints || !waypoints) return undefined;
  // The sum is finite only if both numbers are, so one check covers the lens and the duration.
  const isSound = Number.isFinite(camera.fov + duration) && duration > 0 && isValidFov(fov);
  // An eye within 0.1 mm of its target has no direction to look in.
  if (!isSound || eye.distanceToSquared(target) < 1e-8) return undefined;
  const destination = poseAt(eye, target, fov);
  // Waypoints that weren't given stay undefined, so that the route can tell them from an empty
  // list.
  return { from, destination, subjectPoints, upright, waypoints: options.waypoints && waypoints };
}

/** Tests edges against the room as it is now; use it within `batch`. */
function sweepIn(room: CameraRoom, validateSegment?: EdgeTest) {
  const { queries } = geometryFor(room);
  // The caller's test gets copies, so it can't shift the edge being tested. It runs after the
  // sweep, for edges that are clear.
  const isFree: EdgeTest = (a, b) =>
    queries.capsuleClear(a, b, CAMERA_RADIUS) && (validateSegment?.(a.clone(), b.clone()) ?? true);
  return { isFree, batch: queries.batch };
}

/**
 * A flight without a subject passes. Otherwise this supplies what the sight test requires: a
 * batch, and a camera standing at the tested eye.
 */
function seesSubject({ probeAt }: Traveller, { room, subject }: TravelPlan, view: CameraPose) {
  if (!subject) return true;
  const geometry = geometryFor(room);
  const sight = () => targetSight(geometry, view.eye, subject, probeAt(view), room);
  return geometry.queries.batch(sight).clear;
}

/** A plan, or why there is none. The geometry may throw. */
function planFlight(
  traveller: Traveller,
  to: CameraShot,
  options: FlightOptions,
): TravelPlan | string {
  const { camera, getContext, reducedMotion } = traveller;
  const { subject, validateSegment, directOnly = false } = options;
  const flight = readFlight(camera, to, options);
  if (!flight) return "镜头参数无效";
  const room = getContext?.();
  if (!isCameraRoom(room)) return "缺少可验证的房间几何";
  const { from, destination, waypoints } = flight;
  const { eye, target } = destination;
  const { isFree, batch } = sweepIn(room, validateSegment);
  // An edge is dropped at its first failure, so the shells, put before the sweep, spare it for
  // edges they reject.
  const tests = [approachShell(flight.subjectPoints, from, eye), isFree];
  if (flight.upright) tests.unshift(uprightShell(target, from, eye));
  const isClear: EdgeTest = (a, b) => tests.every((test) => test(a, b));
  const points = batch(() =>
    route({ from, to: eye, bounds: room.bounds, isClear, waypoints, directOnly }),
  );
  if (typeof points === "string") return points;

  const path = planFlightPath(camera, points, flight);
  // A route of 12 m gives 0.85 + 0.75 = 1.6 s. Without a given duration the result stays between
  // 1.1 and 2.4 s.
  const wanted = options.duration ?? clamp(0.85 + path.distance / 16, 1.1, 2.4);
  // Applies to given durations too: 10 s becomes 8, or 0.75 with reduced motion. The lower bound
  // keeps later divisions by the duration sound.
  const duration = clamp(wanted, 0.3, reducedMotion ? 0.75 : 8);
  const plan = { ...path, room, subject, validateSegment, duration, elapsed: 0 };
  // The end is tested before take-off, so a hidden shot leaves the camera where it is.
  if (!seesSubject(traveller, plan, destination)) return "目标被其他物件遮挡，保留当前镜头";
  return framingClear(plan, camera.aspect) ? plan : FRAMING_LOST;
}

/** A frame ends at the next waypoint, so that it never cuts a corner that wasn't swept. */
function nextStop({ lengths, distance, duration, elapsed }: TravelPlan, step: number): number {
  const next = Math.min(duration, elapsed + step);
  let walked = 0;
  // The last length is left out because its end is the duration itself. With lengths 1 and 3 over
  // 2 s the corner falls at 0.5 s, so a frame from 0.48 s stops there and not at 0.53 s.
  for (const length of lengths.slice(0, -1)) {
    walked += length;
    const time = (walked / distance) * duration;
    // The margin passes over the corner where the last frame ended; stopping there again would
    // hold the flight still.
    if (time > elapsed + 1e-9 && time < next) return time;
  }
  return next;
}

/** A fast turn holds back the whole flight, not its orientation alone. */
function limitedTime({ camera, reducedMotion }: Traveller, plan: TravelPlan, step: number): number {
  // Radians per second: over a full step of 0.05 s that is 0.12, about 7 degrees, or 0.35, about
  // 20 degrees.
  const turnRate = plan.upright && !reducedMotion ? 2.4 : 7;
  const viewOf = (time: number) => viewAt(plan, time / plan.duration, camera.aspect);
  // A missing view doesn't count as too fast, so its time is returned and the flight step reports
  // the lost framing. The lens may change by 4.5 degrees in a full step.
  const isTooFast = (view?: CameraPose) =>
    view !== undefined &&
    (camera.quaternion.angleTo(view.quaternion) > step * turnRate ||
      Math.abs(view.fov - camera.fov) > step * 90);
  let [low, high] = [plan.elapsed, nextStop(plan, step)];
  if (!isTooFast(viewOf(high))) return high;
  for (let tries = 0; tries < RATE_TRIES; tries += 1) {
    const middle = (low + high) / 2;
    const view = viewOf(middle);
    // Without reduced motion the first half that is slow enough will do: from 1 s with a step of
    // 0.05, it tries 1.025, then 1.0125.
    if (!reducedMotion && !isTooFast(view)) return middle;
    // With reduced motion the search goes on towards the latest time that is still slow enough.
    if (view && !isTooFast(view)) low = middle;
    else high = middle;
  }
  // The upper end lies past the elapsed time, so an ordinary flight still advances, if barely.
  return reducedMotion ? low : high;
}

/** Moves the camera on, or answers why it stays at its last tested pose. The geometry may throw. */
function fly(traveller: Traveller, plan: TravelPlan, step: number): string | undefined {
  const { camera, look, getContext } = traveller;
  if (getContext?.()?.root !== plan.room.root) return "房间已切换，镜头移动已停止";
  const time = limitedTime(traveller, plan, step);
  const progress = time / plan.duration;
  const view = viewAt(plan, progress, camera.aspect);
  if (!view) return FRAMING_LOST;
  const { isFree, batch } = sweepIn(plan.room, plan.validateSegment);
  // The sweep starts from where the camera really is, so a move made by other code is covered as
  // well.
  if (!batch(() => isFree(camera.position, view.eye))) return "路径出现遮挡，镜头已停在安全位置";
  if (progress >= LAST_QUARTER && !seesSubject(traveller, plan, view)) {
    return "目标被遮挡，镜头已停在安全位置";
  }
  // Nothing is changed before this point, so a refusal above leaves both the time and the camera
  // as they were.
  plan.elapsed = time;
  // The last frame takes the requested pose itself, so rounding along the path can't leave the
  // camera slightly off.
  applyPose(camera, progress === 1 ? plan.destination : view, look);
  return undefined;
}

function approachClear(traveller: Traveller, plan: TravelPlan): boolean {
  if (!plan.subject) return true;
  if (traveller.getContext?.()?.root !== plan.room.root) return false;
  // Thirteen views, 1/48 of the flight apart, from 0.75 to 1 inclusive.
  return Array.from({ length: 13 }, (_, at) => LAST_QUARTER + at / 48).every((progress) => {
    const view = viewAt(plan, progress, traveller.camera.aspect);
    return view !== undefined && seesSubject(traveller, plan, view);
  });
}

/**
 * Turns a throw into an ordinary refusal, so geometry that fails in mid-flight stops the camera
 * and doesn't break the caller's frame loop.
 */
function orElse<Result>(query: () => Result, failure: Result): Result {
  try {
    return query();
  } catch {
    return failure;
  }
}

/** Flies the camera along swept edges, on its caller's clock. Its messages are for diagnostics. */
export function createCameraTravel(options: CameraTravelOptions) {
  const traveller = { ...options, probeAt: createProbe(options.camera) };
  let active: TravelPlan | undefined;
  // Outlives the active plan, for snapshots.
  let last: TravelPlan | undefined;
  let error: string | undefined;

  return {
    /** Plans and tests the flight; the camera doesn't move yet. */
    start(to: CameraShot, flight: FlightOptions = {}): boolean {
      const plan = orElse(() => planFlight(traveller, to, flight), "房间几何暂时无法验证");
      // A refusal also ends a flight already under way; a success clears the old error.
      [active, error] = typeof plan === "string" ? [undefined, plan] : [plan, undefined];
      last = active ?? last;
      return active !== undefined;
    },
    /** Whether the camera moved. */
    update(dt: number): boolean {
      const plan = active;
      // A zero, negative or non-finite step does nothing and leaves the flight active.
      if (!plan || !Number.isFinite(dt) || dt <= 0) return false;
      const step = Math.min(MAX_STEP, dt);
      error = orElse(() => fly(traveller, plan, step), "房间几何发生变化，镜头移动已停止");
      // Exact equality is enough, because the last step is cut to the duration itself. That frame
      // still answers true, and the next one false.
      if (error || plan.elapsed === plan.duration) active = undefined;
      return !error;
    },
    /** Whether the last quarter of the flight keeps its subject in sight. */
    approachClear: () =>
      orElse(() => active !== undefined && approachClear(traveller, active), false),
    // The camera stays where it is, and the last plan and error remain readable.
    cancel(): boolean {
      const wasActive = active !== undefined;
      active = undefined;
      return wasActive;
    },
    // After a refusal the error belongs to the new request, while the route and times are still
    // those of the last accepted flight.
    snapshot: (): CameraTravelSnapshot => ({
      active: active !== undefined,
      error,
      elapsed: last?.elapsed ?? 0,
      duration: last?.duration ?? 0,
      progress: last ? last.elapsed / last.duration : 0,
      waypoints: last?.path.map((point) => point.toArray()) ?? [],
      routeLength: last?.distance ?? 0,
      maxRouteHeight: last && Math.max(...last.path.map(({ y }) => y)),
      subjectPoints: last?.subjectPoints.map((point) => point.toArray()) ?? [],
      initialSubjectExtent: last?.initialExtent ?? 1,
      focus: options.look?.toArray(),
    }),
    get active() {
      return active !== undefined;
    },
    get error() {
      return error;
    },
  };
}
