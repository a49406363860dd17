/** Gaits and turns in place: a paw on the floor moves back exactly as fast as the animal goes on. */
import { Vector2 } from "three";
import { clamp, ease, mix } from "../../figures/fields.ts";
import { PAWS } from "../anatomy.ts";
import { CROUCHING, standing } from "./postures.ts";
import {
  type Act,
  type Cue,
  paw,
  pulse,
  type Stance,
  sum,
  swing,
  together,
  wave,
} from "./stance.ts";

interface Gait {
  /** When in a stride each paw comes down, in the order of `PAWS`. */
  footfalls: readonly number[];
  /** The least and the greatest share of a stride that a paw spends on the floor. */
  duty: readonly [number, number];
  /** How far a paw can go under the body and how high it is lifted, in heights of the spine. */
  reach: number;
  step: number;
  /** The rest of the body, over one stride. */
  carriage: Act;
}

/** Each hind paw is followed by the forepaw of its side. */
const WALK: Gait = {
  footfalls: [0.25, 0.75, 0, 0.5],
  duty: [0.58, 0.64],
  reach: 0.88,
  step: 0.13,
  carriage: together(
    () => ({ chest: -0.045, hips: -0.03, neck: 10 }),
    swing(2, { hips: 0.014, chest: -0.014, nod: 1.5 }, -0.35),
    swing(1, { bend: 3, look: -3, wag: 12 }),
  ),
};

export const GAITS = {
  walk: WALK,
  crouch: {
    ...WALK,
    step: 0.08,
    carriage: together(() => CROUCHING, swing(1, { bend: 5, look: -5, wag: 6 })),
  },
  /** Diagonal pairs. */
  trot: {
    footfalls: [0, 0.5, 0.5, 0],
    duty: [0.38, 0.46],
    reach: 0.9,
    step: 0.2,
    carriage: together(
      () => ({ chest: -0.06, hips: -0.05, neck: 14, droop: 0.1 }),
      swing(2, { chest: 0.025, hips: 0.025, ears: -8 }, 0.3),
      swing(1, { wag: 10 }),
    ),
  },
  /** The rotary gallop: the back stretches after the hind paws push, and gathers after the forepaws. */
  run: {
    footfalls: [0.58, 0.48, 0, 0.1],
    duty: [0, 0.26],
    reach: 0.95,
    step: 0.32,
    carriage: together(
      () => ({ chest: -0.05, hips: -0.04, arch: 6, neck: 26, ears: 28, droop: 0.4 }),
      swing(1, { chest: 0.11, hips: -0.09, nod: -4, ears: -14, droop: 0.12 }, 0.05),
      swing(1, { squash: 0.11, arch: 9, z: -0.05 }, 0.38),
    ),
  },
} satisfies Record<string, Gait>;

/** A paw in the air, `share` of the way through its step: it trails first, then reaches. */
function airborne(share: number, height: number, front: boolean) {
  const trailing = Math.sin(Math.PI * share ** 0.7) * Math.min(1, height / 0.17);
  return {
    y: height * Math.sin(Math.PI * share) ** 0.8,
    fold: (front ? 62 : 26) * trailing,
    curl: (front ? 70 : 45) * trailing,
  };
}

/** `speed` is in heights of the spine a second; `offset` is the direction, in radians to the left. */
export function striding(
  { anatomy, seconds }: Cue,
  gait: Gait,
  speed: number,
  offset: number,
): Act {
  const strides = Math.max(1, Math.ceil((speed * seconds * gait.duty[0]) / gait.reach));
  const stride = (speed * seconds) / strides;
  const duty = Math.min(gait.duty[1], gait.reach / stride);
  const [left, ahead] = [Math.sin(offset), Math.cos(offset)];
  return (phase) => {
    const paws = PAWS.map((which, index) => {
      const own = (strides * phase - gait.footfalls[index]! + 1) % 1;
      const share = clamp((own - duty) / (1 - duty));
      // In the air it keeps the floor's speed at both ends, so that it neither scuffs nor jerks.
      const overshoot = Math.min(1.6, (1 - duty) / duty) * share * (1 - share) * (1 - 2 * share);
      const along =
        stride * duty * (own < duty ? 0.5 - own / duty : ease(0, 1, share) - 0.5 - overshoot);
      const air = airborne(share, gait.step, index < 2);
      return paw(which, {
        ...air,
        x: along * left,
        z: along * ahead,
        fold: air.fold - 62 * along * ahead,
      });
    });
    return sum(standing(anatomy), gait.carriage(strides * phase), { look: 30 * left }, ...paws);
  };
}

/**
 * Steps in diagonal pairs under a body that the actor turns by `angle` radians. `course` is the
 * share of the turn that is done at a phase.
 */
export function turning(
  { anatomy }: Cue,
  angle: number,
  posture: Stance,
  course = (phase: number) => phase,
): Act {
  const steps = Math.abs(angle) > 2 ? 3 : 2;
  return (phase) => {
    const paws = anatomy.legs.map(({ paw: which, front, side, joints }) => {
      const step = Math.min(steps - 1, Math.floor(steps * phase));
      const leads = front === side * angle > 0;
      const share = clamp(2 * (steps * phase - step) - (leads ? 0 : 1));
      const planted = mix(course(step / steps), course((step + 1) / steps), ease(0, 1, share));
      const rest = new Vector2(joints[3][2], joints[3][0]).divideScalar(anatomy.spine);
      const moved = rest
        .clone()
        .rotateAround(new Vector2(), angle * (planted - course(phase)))
        .sub(rest);
      return paw(which, { ...airborne(share, 0.11, front), x: moved.y, z: moved.x });
    });
    const into = Math.sign(angle) * wave(phase / 2);
    return sum(
      posture,
      {
        look: 28 * into,
        wrap: 30 * into,
        chest: -0.04 * Math.abs(into),
        hips: -0.04 * Math.abs(into),
      },
      ...paws,
    );
  };
}

/** Paddles with the chin held up; `ahead` and `left` say where to, from -1 to 1. */
export function swimming(ahead: number, left: number): Act {
  const paddling: Act = (phase) =>
    sum(
      ...PAWS.map((which, index) => {
        const own = (ahead < 0 ? -2 : 2) * phase + GAITS.trot.footfalls[index]!;
        const [up, forward] = [wave(own), -wave(own + 0.25) * (ahead === 0 ? 0.5 : 1)];
        return index < 2
          ? paw(which, {
              y: 0.36 + 0.16 * up,
              z: 0.25 + 0.22 * forward,
              fold: 35 + 30 * up,
              curl: 60,
            })
          : paw(which, { y: 0.14 + 0.1 * up, z: -0.2 + 0.22 * forward, fold: 30, curl: 50 });
      }),
    );
  const afloat = {
    chest: -0.05,
    hips: -0.25,
    nod: -16,
    ears: 25,
    droop: 0.55,
    bend: 12 * left,
    look: 20 * left,
  };
  return together(() => afloat, paddling, pulse(2, { lift: 0.03 }), swing(1, { wag: 14 }));
}
