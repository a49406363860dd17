import { Euler, Quaternion } from "three";
import type { HumanoidBones } from "./character-rig.ts";
import { createPlanningTokens, type PlanningTokens } from "./planning-tokens.ts";

export interface CharacterIdleLife extends PlanningTokens {
  /** Fades in or out and lays breathing, looks and a shift of weight over the present pose. */
  update(dt: number, enabled: boolean): void;
  /** Undoes the last update; call it before anything samples the next pose. */
  restore(): void;
}

type Rotate = (name: string, x: number, y: number, z: number) => void;

const CYCLE_SECONDS = 13;
const FADE_IN_SECONDS = 0.7;
const FADE_OUT_SECONDS = 0.25;

/** Each bone's breath in radians, and its share of the look and of the lean. */
const SHARES = [
  { name: "Spine", breath: 0.011, look: 0.12, lean: 1 },
  { name: "Spine1", breath: 0.011, look: 0.15, lean: -0.4 },
  { name: "Head", breath: 0.025, look: 1, lean: 0.2 },
];

const pulse = (time: number, start: number, span: number) =>
  time < start || time > start + span ? 0 : Math.sin((Math.PI * (time - start)) / span) ** 2;

export function createCharacterIdleLife(
  bones: HumanoidBones,
  rotate: Rotate = (name, x, y, z) =>
    bones[name]?.quaternion.multiply(new Quaternion().setFromEuler(new Euler(x, y, z))),
): CharacterIdleLife {
  const entries = SHARES.flatMap((share) => {
    const bone = bones[share.name];
    return bone ? [{ ...share, bone, basis: bone.quaternion.clone() }] : [];
  });
  const state = { elapsed: 0, weight: 0, applied: false };
  return {
    ...createPlanningTokens(() => {
      const scalars = { ...state };
      const bases = entries.map(({ basis }) => basis.clone());
      return () => {
        Object.assign(state, scalars);
        for (const [at, { basis }] of entries.entries()) basis.copy(bases[at]);
      };
    }),
    restore() {
      if (!state.applied) return;
      for (const { bone, basis } of entries) bone.quaternion.copy(basis);
      state.applied = false;
    },
    update(dt, enabled) {
      if (!enabled && state.weight <= 0) {
        state.elapsed = 0;
        return;
      }
      const step = Math.max(0, dt);
      if (enabled) state.elapsed += step;
      state.weight = enabled
        ? Math.min(1, state.weight + step / FADE_IN_SECONDS)
        : Math.max(0, state.weight - step / FADE_OUT_SECONDS);
      const { elapsed, weight } = state;
      const time = elapsed % CYCLE_SECONDS;
      const breath = Math.sin(1.35 * elapsed) * weight;
      const look = (0.3 * pulse(time, 1.2, 3.5) - 0.24 * pulse(time, 7.1, 3.8)) * weight;
      const lean = 0.036 * (pulse(time, 2.2, 4) - pulse(time, 8.2, 4)) * weight;
      for (const entry of entries) {
        entry.basis.copy(entry.bone.quaternion);
        rotate(entry.name, entry.breath * breath, entry.look * look, entry.lean * lean);
      }
      state.applied = true;
    },
  };
}
