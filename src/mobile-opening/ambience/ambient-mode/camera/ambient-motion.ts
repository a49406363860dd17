import { Object3D, type PerspectiveCamera, Vector3 } from "three";
import { clamp } from "../../../../lib/numbers.ts";
import { type AmbientShot, DEFAULT_FOV, SWAY, sightPoint } from "../shots/ambient-shot.ts";
import {
  type Flight,
  type FlightGoal,
  looksBack,
  type Pose,
  startFlight,
} from "./camera-flight.ts";
import { createFrameChain, type FrameScheduling } from "./frame-chain.ts";
import {
  ambientShotAt,
  holdStart,
  LONG_HOLD,
  longHoldOf,
  type ShotTiming,
} from "./shot-schedule.ts";

/** In seconds. A dissolve takes its time twice: to cover the picture and to clear it. */
export const ENTRANCE = 1.8;
const CUT_FADE = 0.35;
const DISSOLVE = 0.18;
const RETURN = 1.2;
const LONGEST_FRAME = 0.1;

/** The tour runs, one composition was chosen, or the visitor steers. */
export type CameraMode = "auto" | "shot" | "free";

export interface AmbientMotionOptions extends FrameScheduling {
  camera: PerspectiveCamera;
  /** The only composition when there are no `shots`. */
  eye?: Vector3;
  look?: Vector3;
  /** Read every frame; the owner may replace entries. */
  shots?: AmbientShot[];
  entranceDuration?: number;
  reduced?: boolean;
  /** Keeps following a living subject under reduced motion. */
  trackSubject?: boolean;
  draw(): void;
  onShot?(shot: AmbientShot, index: number, timing: ShotTiming): void;
  /** 0 is clear, 1 covered. */
  onFade?(value: number): void;
  /** False skips the frame. */
  onFrame?(elapsed: number): boolean;
  onSettled?(): void;
}

/** The owner of the camera in the ambient mode. It draws nothing: it asks for frames. */
export function createAmbientMotion(options: AmbientMotionOptions) {
  const { camera, eye, look, draw, reduced = false, entranceDuration = ENTRANCE } = options;
  const shots = options.shots ?? (eye && look ? [{ key: "view", kind: "空间", eye, look }] : []);
  const startFov = camera.fov;
  const entrance = shots[0] && startFlight(camera, shots[0]);
  /** The first composition is cut to, as a chosen one is. */
  const cutsIn = !reduced && shots[0] !== undefined && looksBack(camera, shots[0]);
  const pose: Pose = { eye: new Vector3(), aim: new Vector3(), up: undefined, fov: DEFAULT_FOV };
  const chain = createFrameChain(options, LONGEST_FRAME, tick);
  const animated = !reduced || options.trackSubject;
  let mode: CameraMode = "auto";
  let elapsed = 0;
  let selected = 0;
  let shown = -1;
  let fade = -1;
  /** `next` is the automatic clock's time once the picture is covered. */
  let dissolve: { time: number; next?: number } | undefined = cutsIn ? { time: 0 } : undefined;
  let blend: { time: number; flight: Flight } | undefined;
  /** The hold that begins without a cut, and so without a fade: the first, or a resumed one. */
  let uncutSequence = 0;
  let settled = false;
  let stopped = false;

  function setFade(value: number) {
    if (fade === clamp(value, 0, 1)) return;
    fade = clamp(value, 0, 1);
    options.onFade?.(fade);
  }

  function fadeAt({ sequence, phase, duration }: ShotTiming): number {
    if (dissolve) return 1 - Math.abs(dissolve.time - DISSOLVE) / DISSOLVE;
    if (mode === "shot" || blend || shots.length < 2 || reduced) return 0;
    if (phase > duration - CUT_FADE) return (phase - duration + CUT_FADE) / CUT_FADE;
    return sequence === uncutSequence ? 0 : 1 - phase / CUT_FADE;
  }

  function aimAt(shot: AmbientShot, phase: number, arrived: boolean) {
    const alive = mode === "auto" && !reduced && !shot.steady;
    pose.aim.subVectors(sightPoint(shot), shot.eye);
    pose.eye.copy(shot.eye);
    if (alive) pose.aim.applyAxisAngle(Object3D.DEFAULT_UP, Math.sin(phase / 9) * SWAY);
    if (alive && arrived) pose.eye.x += Math.sin(phase / 13) * 0.035;
    pose.aim.add(pose.eye);
    pose.up = shot.up;
    pose.fov = shot.fov ?? DEFAULT_FOV;
  }

  function place(arrival: number): boolean {
    const { fov } = camera;
    if (!entrance?.(pose, arrival)) return false;
    if (blend) {
      const progress = reduced ? 1 : blend.time / RETURN;
      if (!blend.flight(pose, progress, true)) return false;
      if (progress >= 1) blend = undefined;
    }
    if (camera.fov !== fov) camera.updateProjectionMatrix();
    return true;
  }

  function render() {
    if (options.onFrame?.(elapsed) === false) return;
    if (dissolve?.next && dissolve.time >= DISSOLVE) {
      elapsed = dissolve.next;
      dissolve.next = undefined;
    }
    const chosen = mode === "shot";
    const timing = chosen
      ? { sequence: selected, phase: 0, duration: LONG_HOLD }
      : ambientShotAt(elapsed);
    const index = reduced && !chosen ? 0 : timing.sequence % shots.length;
    const shot = shots[index];
    if (!shot) return;
    setFade(fadeAt(timing));
    if (dissolve && dissolve.time < DISSOLVE) return draw();
    if (index !== shown) {
      shown = index;
      options.onShot?.(shot, index, timing);
    }
    const arrival = chosen || reduced || cutsIn ? 1 : elapsed / Math.max(0.1, entranceDuration);
    aimAt(shot, timing.phase, arrival >= 1);
    if (!place(arrival)) return;
    draw();
    if (arrival >= 1 && !blend && !settled) {
      settled = true;
      options.onSettled?.();
    }
    if (dissolve && dissolve.time >= 2 * DISSOLVE) dissolve = undefined;
  }

  function tick(seconds: number) {
    const clock = dissolve ?? blend;
    if (clock) clock.time += seconds;
    else if (mode === "auto") elapsed += seconds;
    render();
    if (!stopped && animated && (mode === "auto" || dissolve)) chain.next();
  }

  function start() {
    if (stopped || chain.pending || mode === "free") return;
    chain.stop();
    if (!animated || (mode === "shot" && !dissolve)) render();
    else chain.next();
  }

  function switchTo(next: CameraMode) {
    chain.stop();
    mode = next;
    dissolve = blend = undefined;
    setFade(0);
  }

  function blendTo(goal: FlightGoal) {
    if (!stopped) blend = { time: 0, flight: startFlight(camera, goal) };
  }

  return {
    start,
    pause: chain.stop,
    blendTo,
    /** Covers the picture while the camera goes to a composition that its owner has replaced. */
    cut() {
      blend = undefined;
      if (!stopped && !reduced) dissolve = { time: 0 };
    },
    /** Goes on with the tour before its time, by so many views. */
    hasten(views = 1) {
      if (stopped || reduced || mode !== "auto" || dissolve || shots.length < 2) return;
      const { sequence } = ambientShotAt(elapsed);
      // The dissolve takes the place of the fade with which a hold begins.
      dissolve = { time: 0, next: holdStart(sequence + views) + CUT_FADE };
    },
    takeOver() {
      if (!stopped) switchTo("free");
    },
    select(index: number): boolean {
      if (stopped || !Number.isInteger(index) || !shots[index]) return false;
      switchTo("shot");
      selected = index;
      shown = -1;
      if (!reduced) dissolve = { time: 0 };
      start();
      return true;
    },
    /** Blends back to the composition that was left, and gives it a full hold; to rest, a long one. */
    resume({ rests = false } = {}) {
      if (stopped || shots.length === 0) return;
      const index = mode === "shot" ? selected : Math.max(0, shown);
      const { sequence } = ambientShotAt(elapsed);
      const onSchedule = !rests && mode !== "shot" && sequence % shots.length === index;
      uncutSequence = onSchedule ? sequence : longHoldOf(index, shots.length);
      elapsed = Math.max(ENTRANCE, holdStart(uncutSequence));
      switchTo("auto");
      blendTo(shots[index]);
      shown = -1;
      start();
    },
    /** Final. Position and rotation are for the owner to restore. */
    stop({ restoreCamera = true } = {}) {
      if (stopped) return;
      stopped = true;
      switchTo(mode);
      if (!restoreCamera) return;
      camera.fov = startFov;
      camera.updateProjectionMatrix();
    },
    get mode() {
      return mode;
    },
    get currentShotIndex() {
      return mode === "shot" ? selected : shown;
    },
    get elapsed() {
      return elapsed;
    },
  };
}
