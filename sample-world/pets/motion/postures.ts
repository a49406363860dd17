/** Standing, sitting, lying and crouching; the ways between them; and what an animal does there. */
import type { Anatomy } from "../anatomy.ts";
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

/** Dogs smile; cats keep their mouths shut. */
export const standing = ({ species }: Anatomy): Stance =>
  species === "dog" ? { jaw: 11, tongue: 0.6 } : {};

export function sitting(anatomy: Anatomy): Stance {
  const { spine, halfLength, waist } = anatomy;
  const [hips, chest, squash, arch, z] = [(1.1 * waist) / spine - 1, 0.1, 0.24, 12, -0.24];
  const back = (2 * halfLength * (1 - squash)) / spine;
  const hipsAhead =
    (2 * halfLength) / spine + z - Math.sqrt(Math.max(0, back ** 2 - (chest - hips) ** 2));
  return sum(
    standing(anatomy),
    {
      hips,
      chest,
      squash,
      arch,
      z,
      droop: anatomy.species === "cat" ? 1 : 0.8,
      wrap: anatomy.species === "cat" ? 125 : 50,
    },
    fore({ z: -0.12, x: -0.02 }),
    hind({ x: 0.11, z: hipsAhead + 0.36, fold: -70 }),
  );
}

export function onBelly({ spine, chest, waist, species }: Anatomy): Stance {
  return sum(
    {
      chest: (1.16 * chest) / spine - 1,
      hips: (1.08 * waist) / spine - 1,
      z: -0.12,
      squash: 0.08,
      arch: 5,
      neck: 6,
    },
    { droop: species === "cat" ? 1 : 0.8, wrap: 80 },
    fore({ z: 0.5, fold: -80 }),
    hind({ x: 0.16, z: 0.36, fold: -70 }),
  );
}

/** The forepart upright as on the belly, the hind legs out to one side. */
export function lounging(anatomy: Anatomy): Stance {
  return sum(
    onBelly(anatomy),
    { twist: 55, bend: 10, look: -10 },
    paw("bl", { x: 0.35, z: -0.25, fold: 60 }),
    paw("br", { x: 1.05, z: 0.12, fold: 60 }),
  );
}

export function onSide({ spine, chest }: Anatomy): Stance {
  const low = (1.16 * chest) / spine - 1;
  return sum(
    {
      chest: low,
      hips: low,
      x: -0.15,
      roll: 72,
      arch: 14,
      tilt: 14,
      look: 22,
      neck: 12,
      droop: 1,
      wrap: 60,
    },
    paw("fl", { x: 0.42, z: 0.32, curl: 25 }),
    paw("fr", { x: 0.85, z: 0.02, curl: 25 }),
    paw("bl", { x: 0.45, z: -0.05 }),
    paw("br", { x: 0.85, z: 0.3 }),
  );
}

export const CROUCHING: Stance = sum(
  { chest: -0.38, hips: -0.28, neck: 36, nod: -4, droop: 0.7, ears: 12 },
  fore({ fold: -25 }),
  hind({ fold: -30 }),
);

/** Low in front, high behind: an invitation to play as much as a threat. */
export const ON_GUARD: Stance = sum(
  { chest: -0.3, hips: -0.04, z: -0.12, arch: 12, neck: 18, ears: 35 },
  fore({ x: 0.05, z: 0.1, fold: -25 }),
);

export const asleep = (posture: Stance): Stance =>
  sum(
    posture,
    { neck: 68, nod: 0, lids: 1, ears: 14, wrap: 45 },
    posture.roll! > 50 ? { tilt: 42 } : { look: 24, tilt: -20, bend: 14 },
  );

/** Breath, a tail that never quite rests, and a blink. It ends as it began. */
export function alive({ anatomy, seconds }: Cue, vigour = 1): Act {
  const cycles = (perSecond: number) => Math.max(1, Math.round(perSecond * seconds));
  const cat = anatomy.species === "cat";
  return together(
    pulse(cycles(0.6), { chest: 0.012, squash: -0.008, neck: -1.5 }),
    cat
      ? swing(cycles(0.4), { wag: 10 * vigour, wrap: 12 * vigour })
      : swing(cycles(1.8 * vigour), { wag: 20 * vigour }),
    seconds > 2 ? held(0.8, 0.8 + 0.07 / seconds, { lids: 1 }, 0.1 / seconds) : () => ({}),
  );
}

/** The weight goes first to the end that moves further. */
export function change(from: Stance, to: Stance): Act {
  const falls = (to.chest ?? 0) < (from.chest ?? 0) - 0.3 && !from.hips;
  return together(
    keyed([0, from], [1, to]),
    aside([0.5, falls ? { chest: -0.1, hips: 0.08, nod: 12 } : { nod: 10, neck: 8 }]),
  );
}

export const LOOK_AROUND = together(
  aside(
    [0.14, { look: 42, tilt: -6 }],
    [0.34, { look: 46, nod: -8, tilt: -12 }],
    [0.52, { look: -40, tilt: 5 }],
    [0.76, { look: -44, nod: 6, tilt: 13 }],
    [0.92, {}],
  ),
  during(0.36, 0.46, pulse(20, { flick: 35 }), 0.02),
);

export const YAWN = aside(
  [0.2, {}],
  [0.38, { nod: -30, neck: -8, jaw: 30, tongue: 0.5, lids: 1, ears: 35 }],
  [0.55, { nod: -34, neck: -8, jaw: 34, tongue: 0.7, lids: 1, ears: 40 }],
  [0.7, { nod: 6, lids: 0.5 }],
  [0.85, {}],
);

/** Eyes shut, pressing the head into a hand from one side and the other. */
export const CARESSED = together(
  held(0.18, 0.82, { nod: -20, neck: -6, lids: 1, ears: 25 }, 0.16),
  during(0.1, 0.9, swing(2, { tilt: 20, look: -16 }), 0.15),
);
