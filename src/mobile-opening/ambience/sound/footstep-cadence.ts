import type { FloorMaterial, SurfaceSource } from "../../presence/sound-frames.ts";

/** The distance that a walk begins with, so that its first step comes early. All in metres. */
const HEAD_START = 0.43;
const WALKING_STRIDE = 0.57;
const RUNNING_STRIDE = 0.82;
/** Less in one frame is standing, more is a jump to another place. */
const MIN_TRAVEL = 0.0001;
const MAX_TRAVEL = 0.5;
const PAUSE_MS = 300;

export type EmitStep = (surface: FloorMaterial, running: boolean, perspective: number) => boolean;

export const surfaceOf = (source: SurfaceSource): FloorMaterial =>
  (typeof source === "function" ? source() : source) ?? "wood";

/** One step for each stride of travel over the ground. */
export function createFootstepCadence(emit: EmitStep) {
  let distance = HEAD_START;
  let lastTravel = Number.NEGATIVE_INFINITY;

  function reset() {
    distance = HEAD_START;
  }

  return {
    reset,
    advance(
      moved: number,
      surface: SurfaceSource = "wood",
      running = false,
      grounded = true,
      perspective = 1,
    ) {
      const now = performance.now();
      const travels = grounded && moved > MIN_TRAVEL && moved <= MAX_TRAVEL;
      if (!travels || now - lastTravel > PAUSE_MS) reset();
      if (!travels) return false;
      lastTravel = now;
      distance += moved;
      const stride = running ? RUNNING_STRIDE : WALKING_STRIDE;
      if (distance < stride) return false;
      distance %= stride;
      return emit(surfaceOf(surface), running, perspective);
    },
  };
}
