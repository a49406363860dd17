import {
  createSphereMotion,
  releaseSphereDrag,
  SPHERE_AMBIENT,
  type SphereMotion,
} from "./sphere-motion.ts";

/** What the sphere's input, frames and owner share: whether it runs, and how it stands and moves. */
export class SphereState {
  visible = false;
  paused = false;
  destroyed = false;
  contextLost = false;
  blurred = false;
  pageSuspended = false;
  /** Why nothing can be drawn; empty while all is well. */
  error = "";

  motion: SphereMotion = createSphereMotion();
  /** Fingers and mouse buttons that are down, in the order in which they came. */
  readonly pointers = new Map<number, { x: number; y: number }>();
  /** When a one-finger drag last turned the globe. */
  lastDragAt = -Infinity;
  /** Starts at the pause's end, so that a new globe begins to turn at once. */
  idleMs: number = SPHERE_AMBIENT.pauseMs;
  shuffle: { start: number; swapped: boolean } | null = null;
  zoom = 1;
  /** 0 on the globe, 1 on the map. */
  unfold = 0;
  lastPickId = "";

  readonly reducedMotion = matchMedia("(prefers-reduced-motion: reduce)");

  get active() {
    const away = document.hidden || this.blurred || this.pageSuspended;
    return this.visible && !this.paused && !this.destroyed && !this.contextLost && !away;
  }

  get motionAllowed() {
    return !this.reducedMotion.matches;
  }

  /** Neither the visitor nor a shuffle moves the globe. */
  get resting() {
    return this.motion.phase === "idle" && this.pointers.size === 0 && !this.shuffle;
  }

  /** The globe is left to itself and may turn and swap panels. */
  get ambient() {
    const waited = this.idleMs > SPHERE_AMBIENT.pauseMs;
    return this.motionAllowed && this.resting && this.unfold === 0 && waited;
  }

  /** Ends a drag or a coasting where it is. */
  brake() {
    this.motion = releaseSphereDrag(this.motion, { cancelled: true });
  }
}
