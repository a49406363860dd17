import type { ResidentSoundFrame } from "../../presence/sound-frames.ts";
import { createFootstepCadence, type EmitStep, surfaceOf } from "./footstep-cadence.ts";

const PERSPECTIVE = 0.9;

/** By action: the sound at its start, and the one that recurs from `first` on, `every` so many seconds. */
const OPENING_FOLEY = [
  ["transition:", "settle"],
  ["stretch:", "cloth"],
  ["tired:", "cloth"],
];
const RECURRING_FOLEY = [
  { action: "read:", sound: "paper", first: 6.3, every: 10 },
  { action: "plant:", sound: "cloth", first: 1.1, every: 7 },
  { action: "stretch:", sound: "cloth", first: 0.5, every: 8 },
];

/** Turns the resident's frames into footsteps and foley. */
export function createResidentSounds(step: EmitStep, foley: (name: string) => void) {
  const cadence = createFootstepCadence(step);
  let last = { mode: "", phase: 0, step: -1 };

  function walk({ moved, stepCycle = 0, surface = "wood" }: ResidentSoundFrame) {
    if (Number.isFinite(moved)) {
      cadence.advance(moved!, surface, false, true, PERSPECTIVE);
      return;
    }
    const index = Math.floor(stepCycle * 2);
    if (index !== last.step) step(surfaceOf(surface), false, PERSPECTIVE);
    last.step = index;
  }

  return {
    update(frame: ResidentSoundFrame) {
      const { mode = "", phase = 0 } = frame;
      if (mode !== last.mode) {
        last = { mode, phase: 0, step: -1 };
        for (const [action, sound] of OPENING_FOLEY) if (mode.startsWith(action)) foley(sound);
      }
      if (mode === "walk") walk(frame);
      else cadence.reset();
      for (const { action, sound, first, every } of RECURRING_FOLEY) {
        const count = (seconds: number) => Math.floor((seconds - first) / every);
        if (mode.startsWith(action) && count(phase) > count(last.phase)) foley(sound);
      }
      last.phase = phase;
    },
    reset() {
      cadence.reset();
      last = { mode: "", phase: 0, step: -1 };
    },
  };
}
