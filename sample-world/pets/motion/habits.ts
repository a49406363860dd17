/** What an animal does with its day. Each begins and ends standing, unless it says otherwise. */
import { alive, change, LOOK_AROUND, sitting, standing, YAWN } from "./postures.ts";
import {
  type Act,
  aside,
  type Cue,
  during,
  fore,
  held,
  hind,
  keyed,
  paw,
  pulse,
  type Stance,
  sum,
  swing,
  together,
} from "./stance.ts";

type Habit = (cue: Cue) => Act;

/** Takes a posture for the middle of the clip, and does these things. */
const inPosture = (cue: Cue, posture: Stance, ...acts: Act[]) => {
  const [stand, takes] = [standing(cue.anatomy), 0.75 / cue.seconds];
  return together(
    keyed([0, stand], [takes, posture], [1 - takes, posture], [1, stand]),
    alive(cue, 0.6),
    ...acts,
  );
};

export const whileStanding =
  (...acts: Act[]): Habit =>
  (cue) =>
    together(() => standing(cue.anatomy), alive(cue), ...acts);

/** The mouth is open from this second on, for as long as the recording of a meow. */
const meow = (at: number, { seconds }: Cue) =>
  held(
    (at + 0.12) / seconds,
    (at + 0.5) / seconds,
    { jaw: 24, nod: -14, lids: 0.3 },
    0.2 / seconds,
  );

export const idle = whileStanding(swing(1, { look: 7, tilt: 4 }));
export const lookAround = whileStanding(LOOK_AROUND);
export const yawn = whileStanding(YAWN);
export const call: Habit = (cue) =>
  whileStanding(held(0.2, 0.66, { nod: -12, tilt: 12, look: 12 }, 0.14), meow(2.4, cue))(cue);
export const wonder = whileStanding(
  aside(
    [0.18, { tilt: 24, nod: -10, ears: -12 }],
    [0.42, { tilt: 26, nod: -10, ears: -12 }],
    [0.58, { tilt: -24, nod: -8 }],
    [0.82, { tilt: -26, nod: -8 }],
  ),
);

/** The nose at the floor. */
export const FEEDING: Stance = sum(
  { chest: -0.3, z: -0.08, neck: 78, nod: 42 },
  fore({ fold: -18 }),
);

export const sniff: Habit = (cue) =>
  inPosture(
    cue,
    FEEDING,
    during(0.15, 0.85, together(swing(2, { look: 26 }), pulse(22, { nod: -5 })), 0.1),
  );

/** The forelegs first, with the rump in the air; then each hind leg. */
export const stretch = whileStanding(
  held(
    0.18,
    0.42,
    sum(
      { chest: -0.55, hips: 0.04, z: -0.12, arch: -14, nod: -14, lids: 1, ears: 25 },
      fore({ z: 0.62, fold: -72 }),
    ),
    0.14,
  ),
  held(0.28, 0.38, { jaw: 24, nod: -12 }, 0.06),
  held(
    0.7,
    0.84,
    sum(
      { z: 0.16, hips: -0.12, arch: -8, neck: -8, nod: -14 },
      paw("bl", { z: -0.6, y: 0.26, fold: 70, curl: 100 }),
    ),
    0.12,
  ),
);

export const shake = whileStanding(
  held(0.3, 0.62, { neck: 20, lids: 1, chest: -0.05, hips: -0.04 }),
  during(0.24, 0.56, swing(15, { tilt: 36, look: -12, ears: 30 })),
  during(0.38, 0.72, swing(15, { roll: 7, bend: 7, wag: 30 }, 0.25)),
);

export const howl: Habit = (cue) =>
  inPosture(
    cue,
    { neck: -24, nod: -58, chest: 0.02, hips: -0.08, ears: 30, lids: 1, jaw: 6 },
    held(0.28, 0.7, { jaw: 16 }),
    during(0.25, 0.75, swing(6, { jaw: 4, tilt: 4 })),
  );

export const bark: Habit = (cue) => {
  const woof = sum({ jaw: 30, nod: -18, neck: 12, z: 0.07, chest: 0.03, ears: 22 });
  const woofs = [0.2, 0.3, 0.52, 0.62, 0.72].map((at) => held(at, at + 0.015, woof, 0.03));
  return inPosture(cue, { chest: -0.07, z: -0.05, ears: -10 }, swing(10, { wag: 14 }), ...woofs);
};

/** Licks a forepaw, wipes the face with it, and remarks on the result. */
export const groom: Habit = (cue) =>
  inPosture(
    cue,
    sitting(cue.anatomy),
    held(
      0.2,
      0.68,
      sum(
        { toMouth: 1, neck: 20, nod: 20, look: 14, lids: 1 },
        paw("fl", { fold: -120, curl: -40 }),
      ),
      0.08,
    ),
    during(
      0.19,
      0.5,
      together(pulse(17, { nod: 12, jaw: 14, tongue: 1.2 }), pulse(17, { toMouth: -0.08 })),
      0.02,
    ),
    during(0.5, 0.7, pulse(10, { tilt: -26, nod: 22, look: -14, flick: 40, toMouth: -0.1 }), 0.03),
    meow(5.4, cue),
  );

export const scratch: Habit = (cue) =>
  inPosture(
    cue,
    sitting(cue.anatomy),
    held(
      0.27,
      0.74,
      sum(
        { toEar: 1, chest: -0.14, bend: 16, look: 18, tilt: -30, neck: 14, lids: 1, flick: 30 },
        paw("bl", { fold: -50, curl: -80 }),
      ),
    ),
    during(0.26, 0.76, swing(Math.round(4.5 * cue.seconds), { toEar: 0.16, tilt: 3, flick: 12 })),
  );

export const lowerHead: Habit = ({ anatomy }) => change(standing(anatomy), FEEDING);
export const raiseHead: Habit = ({ anatomy }) =>
  together(
    change(FEEDING, standing(anatomy)),
    during(0.55, 0.95, pulse(5, { tongue: 0.8, jaw: 8 })),
  );

/** These three begin and end with the nose at the bowl. */
const atBowl =
  (...acts: Act[]): Habit =>
  (cue) =>
    together(() => FEEDING, alive(cue, 0.6), ...acts);
export const eat = atBowl(pulse(10, { jaw: 18, nod: -4 }), pulse(2, { neck: -16, nod: -14 }));
export const drink = atBowl(
  pulse(13, { jaw: 12, tongue: 1.5, nod: 3 }),
  held(0.1, 0.9, { lids: 0.5 }),
);
export const tear = atBowl(
  pulse(3, { z: -0.2, neck: -24, hips: -0.1, ears: 30 }),
  during(0.1, 0.9, swing(12, { look: 18, tilt: 14 })),
);

export const squat: Habit = (cue) =>
  inPosture(
    cue,
    sum(
      { hips: -0.4, arch: 26, squash: 0.14, z: -0.05, ears: 25, lids: 0.4, nod: 6 },
      hind({ x: 0.12, z: 0.36, fold: -35 }),
    ),
    during(0.3, 0.7, swing(16, { wag: 4 })),
  );

export const cockLeg: Habit = (cue) =>
  inPosture(
    cue,
    sum(
      { roll: 10, x: -0.04, look: -25, lids: 0.4 },
      paw("bl", { x: 0.62, y: 0.75, z: -0.25, fold: 35, curl: 40 }),
    ),
  );

/** The forepaws by turns: out through the air, and back along the surface. */
const raking = (cycles: number, back: { y: number; z: number }, off: { y: number; z: number }) =>
  together(
    ...(["fl", "fr"] as const).flatMap((which, index) => [
      swing(cycles, paw(which, back), index / 2),
      pulse(cycles, paw(which, { ...off, curl: 35 }), index / 2),
    ]),
  );

export const DIGGING: Stance = sum(
  { chest: -0.28, hips: 0.02, neck: 42, nod: 30, ears: 10 },
  fore({ z: 0.15 }),
);
export const dig: Habit = (cue) =>
  together(
    () => DIGGING,
    alive(cue),
    raking(5, { y: 0, z: -0.28 }, { y: 0.2, z: 0 }),
    swing(5, { bend: 3 }),
  );

export const clawFloor: Habit = (cue) =>
  inPosture(
    cue,
    sum(
      { chest: -0.48, hips: 0.03, z: -0.15, arch: -10, nod: 10, ears: 20 },
      fore({ z: 0.5, fold: -55 }),
    ),
    during(0.17, 0.83, raking(8, { y: 0, z: -0.14 }, { y: 0.13, z: 0 })),
  );

export const clawPost: Habit = (cue) =>
  inPosture(
    cue,
    sum(
      { chest: 0.8, hips: -0.25, z: -0.5, nod: -22, neck: -8, droop: 0.7, ears: 15 },
      fore({ y: 1.85, z: 0.25, fold: -130, curl: -85 }),
      hind({ z: 0.15, fold: -30 }),
    ),
    during(0.17, 0.83, raking(8, { y: -0.2, z: 0 }, { y: 0, z: -0.12 })),
  );

/** The jaws closed round something. */
export const CARRYING: Stance = { jaw: 9, nod: -8, neck: -4 };
export const pickUp: Habit = ({ anatomy }) =>
  keyed(
    [0, standing(anatomy)],
    [0.4, sum(FEEDING, { jaw: 26 })],
    [0.55, sum(FEEDING, { jaw: 9 })],
    [1, CARRYING],
  );

/** Rump up, elbows down. */
export const PLAY_BOW: Stance = sum(
  { chest: -0.55, z: -0.12, arch: -8, nod: -10, jaw: 16, tongue: 1 },
  fore({ x: 0.06, z: 0.45, fold: -75 }),
);
