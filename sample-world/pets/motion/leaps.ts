/** Jumps and scuffles. The actor flies the arc of a real jump; only whole leaps rise by themselves. */
import { clamp } from "../../figures/fields.ts";
import { onSide } from "./postures.ts";
import {
  type Act,
  aside,
  type Cue,
  fore,
  held,
  hind,
  keyed,
  paw,
  type Stance,
  sum,
  times,
  together,
} from "./stance.ts";

const COILED = sum(
  { chest: -0.3, hips: -0.36, z: -0.08, arch: 10, squash: 0.08, nod: -12, droop: 0.4 },
  hind({ fold: -40 }),
);
/** The forepaws are off the floor, the hind legs still push. */
const PUSHING = sum(
  { chest: 0.42, hips: -0.02, z: 0.1, nod: -12, ears: 20, droop: 0.5 },
  fore({ y: 0.72, z: 0.32, fold: 55, curl: 70 }),
  hind({ fold: 35 }),
);
const FLYING = sum(
  { chest: 0.08, hips: 0.06, squash: -0.07, arch: 3, neck: 18, ears: 28, droop: 0.4 },
  fore({ y: 0.52, z: 0.58, fold: -45, curl: 15 }),
  hind({ y: 0.42, z: -0.62, fold: 80, curl: 110 }),
);
const TUCKED = sum(
  { arch: 16, squash: 0.1, ears: 20, droop: 0.3 },
  fore({ y: 0.34, z: 0.1, fold: 60, curl: 70 }),
  hind({ y: 0.3, z: 0.18, curl: 40 }),
);
/** The forepaws meet the floor first. */
const REACHING = sum(
  { chest: -0.02, hips: 0.3, arch: 8, nod: 14, ears: -10 },
  hind({ y: 0.5, z: 0.12, fold: 25, curl: 50 }),
);
const CUSHIONED = sum(
  { chest: -0.3, hips: -0.22, neck: 16, nod: 8, arch: 8 },
  fore({ fold: -25 }),
  hind({ fold: -30 }),
);

export const takeOff = keyed([0, {}], [0.5, COILED], [1, PUSHING]);
export const dropOff = keyed(
  [0, {}],
  [0.55, sum(COILED, { chest: -0.15, hips: 0.2, neck: 40, nod: 40 })],
  [1, sum(FLYING, { chest: -0.2, nod: 20 })],
);
export const land = keyed([0, REACHING], [0.35, CUSHIONED], [1, {}]);
export const fall = keyed([0, TUCKED], [1, REACHING]);

/** Hooks the forepaws over an edge and draws the hind legs after; `effort` from 0 to 1. */
export const scramble = (effort: number) =>
  keyed(
    [
      0,
      sum(
        { chest: -0.1, hips: -0.3 - 0.3 * effort, z: -0.3, nod: -10 },
        hind({ y: 0.02, z: -0.5, fold: 50 }),
      ),
    ],
    [
      0.35,
      sum(
        CUSHIONED,
        { hips: -0.15 * effort },
        paw("bl", { y: 0.2 }),
        paw("br", { y: 0.05, z: -0.4, fold: 40 }),
      ),
    ],
    [0.65, CUSHIONED],
    [1, {}],
  );

/** `climb` is how steeply the body points up, from 0 to 1. A flight that repeats never comes down. */
export function flight({ loop }: Cue, climb: number, forward: boolean): Act {
  const rising = sum(FLYING, { chest: 0.35 * climb, hips: -0.1 * climb }, fore({ y: 0.4 * climb }));
  const top = forward ? FLYING : TUCKED;
  return loop
    ? keyed([0, rising], [0.65, top], [1, rising])
    : keyed([0, PUSHING], [0.3, rising], [0.62, top], [1, REACHING]);
}

/** A whole leap on the spot, `height` in heights of the spine. */
export function leap(height: number, top: "tucked" | "flying"): Act {
  const arc: Act = (phase) => {
    const share = clamp((phase - 0.33) / 0.37);
    return { lift: 4 * height * share * (1 - share) };
  };
  return together(
    arc,
    aside(
      [0.22, COILED],
      [0.33, PUSHING],
      [0.5, top === "tucked" ? TUCKED : FLYING],
      [0.7, REACHING],
      [0.8, CUSHIONED],
    ),
  );
}

const FIERCE: Stance = { ears: 40, jaw: 22 };

export const bite = aside(
  [0.25, { z: -0.18, chest: -0.14, hips: -0.1, ears: 30 }],
  [0.45, { ...FIERCE, z: 0.2, chest: -0.12, hips: -0.06, neck: 40, jaw: 34 }],
  [0.56, { z: 0.22, chest: -0.14, hips: -0.06, neck: 44, ears: 30, tilt: 14 }],
  [0.7, { neck: 20, tilt: -14, z: 0.08 }],
);

/** A swipe of the left forepaw, aimed `across` heights of the spine to the left. */
export function swipe(across: number): Act {
  const aim = { ...FIERCE, look: 60 * across, bend: 16 * across, hips: -0.2 };
  return aside(
    [
      0.3,
      sum(
        aim,
        { chest: 0.06, z: -0.14, tilt: 12 },
        paw("fl", { x: 0.25, y: 0.95, z: 0.3, fold: -110, curl: -50 }),
      ),
    ],
    [
      0.48,
      sum(
        aim,
        { chest: -0.1, z: 0.08, tilt: -10 },
        paw("fl", { x: across - 0.1, y: 0.4, z: 0.72, fold: -65, curl: 15 }),
      ),
    ],
    [0.7, sum(times(0.5, aim), paw("fl", { y: 0.15, z: 0.2, curl: 30 }))],
  );
}

/** Rears up and comes down with both forepaws on one spot. */
export const pounce = aside(
  [0.28, COILED],
  [0.5, sum(PUSHING, FIERCE, { nod: 25 })],
  [
    0.66,
    sum(
      { chest: -0.42, z: 0.12, neck: 30, nod: 28, ears: 30 },
      fore({ y: 0.001, z: 0.45, fold: -50 }),
    ),
  ],
);

export const flinch = (away: Stance) =>
  together(
    aside([0.2, away], [0.45, times(0.7, away)]),
    held(0.12, 0.4, { lids: 1, ears: 45, droop: 0.6 }),
  );

/** Sinks on its side and stays there. */
export const collapse = ({ anatomy }: Cue, from: Stance) =>
  keyed(
    [0, from],
    [0.3, { chest: -0.2, hips: -0.3, roll: 12, nod: -20, lids: 0.6, ears: 30 }],
    [0.8, sum(onSide(anatomy), { lids: 1, neck: 30, tilt: 20 })],
    [1, sum(onSide(anatomy), { lids: 1, neck: 66, tilt: 46, jaw: 10, tongue: 1 })],
  );
