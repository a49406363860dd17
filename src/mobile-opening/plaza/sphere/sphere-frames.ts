import { createFramePacer } from "../../../every-page/mobile-frame-pacing.ts";
import { clamp } from "../../../lib/numbers.ts";
import type { Globe } from "./sphere-globe.ts";
import {
  advanceSphereAmbient,
  advanceSphereMotion,
  MAX_STEP_MS,
  speedOf,
  sphereShuffleFrame,
} from "./sphere-motion.ts";
import type { AmbientPanels } from "./sphere-panels.ts";
import type { SphereState } from "./sphere-state.ts";

/** A finger that has rested this long makes no wind. */
const RESTING_FINGER_MS = 100;

export interface FrameOwner {
  canDraw(): boolean;
  draw(now: number): void;
  /** A shuffle has reached the moment for its new rooms. */
  swapBatch(): void;
  reportSpeed(speed: number): void;
  publish(throttled: boolean): void;
}

/** The sphere's one chain of frames: 60 a second in motion, 30 at rest, none while nothing changes. */
export class SphereFrames {
  private readonly pacer = createFramePacer();
  private handle: number | null = null;
  private lastFrameAt = 0;

  constructor(
    private readonly state: SphereState,
    private readonly globe: Globe,
    private readonly panels: AmbientPanels,
    private readonly owner: FrameOwner,
  ) {}

  get pending() {
    return this.handle !== null;
  }

  /** During an unfold the plaza's frames draw the sphere. */
  private get mayRun() {
    return this.state.active && this.owner.canDraw() && !this.globe.mapSurface;
  }

  request() {
    if (this.schedule()) this.lastFrameAt = performance.now();
  }

  cancel() {
    if (this.handle !== null) cancelAnimationFrame(this.handle);
    this.handle = null;
    this.pacer.reset();
  }

  private schedule(): boolean {
    if (this.pending || !this.mayRun) return false;
    this.handle = requestAnimationFrame((now) => this.tick(now));
    return true;
  }

  private tick(now: number) {
    const { state, globe } = this;
    this.handle = null;
    if (!this.mayRun) return;
    if (state.motionAllowed && !this.pacer.accept(now, state.resting ? 30 : 60)) {
      this.schedule();
      return;
    }
    const stepMs = clamp(now - this.lastFrameAt, 0, MAX_STEP_MS);
    this.advanceShuffle(now);
    this.lastFrameAt = now;
    this.advance(now, stepMs);
    this.owner.draw(now);

    const alive = globe.batch.length > 0 && state.motionAllowed;
    if (alive || state.shuffle || state.motion.phase === "inertia" || globe.atlas?.dirty) {
      this.schedule();
    }
    // No later frame would tell of the chain's last one.
    this.owner.publish(this.pending);
  }

  private advanceShuffle(now: number) {
    const { shuffle } = this.state;
    if (!shuffle) return;
    const { swap, complete } = sphereShuffleFrame(now - shuffle.start);
    if (swap && !shuffle.swapped) {
      this.owner.swapBatch();
      this.state.shuffle = { ...shuffle, swapped: true };
    }
    if (complete) this.state.shuffle = null;
  }

  private advance(now: number, stepMs: number) {
    const { state, globe, panels } = this;
    const onGlobe = state.unfold === 0;
    if (onGlobe) state.motion = advanceSphereMotion(state.motion, stepMs);
    const turned = state.motion.phase === "inertia" || now - state.lastDragAt < RESTING_FINGER_MS;
    this.owner.reportSpeed(onGlobe && !state.shuffle && turned ? speedOf(state.motion) : 0);

    if (state.motionAllowed) globe.seconds += stepMs / 1000;
    else panels.end();
    state.idleMs = state.resting ? state.idleMs + stepMs : 0;
    state.motion = advanceSphereAmbient(state.motion, stepMs, state.idleMs, state.ambient);
    if (state.ambient) panels.advance(stepMs, state.motion.quaternion);
  }
}
