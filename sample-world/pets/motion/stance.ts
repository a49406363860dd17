/** A pose in an animator's terms, as numbers that can be added and blended. All are 0 at rest. */
import { clamp, ease, mix } from "../../figures/fields.ts";
import { type Anatomy, PAWS, type Paw } from "../anatomy.ts";

/** Lengths are shares of the spine's height, angles are degrees, and sideways is to the left. */
interface Dials {
  /** Where the shoulders are. */
  x: number;
  z: number;
  /** Heights. The floor stops both. */
  chest: number;
  hips: number;
  /** Raises the paws with the body. */
  lift: number;
  /** The share by which the back is shorter. */
  squash: number;
  /** The back, rounded upwards and curled sideways. */
  arch: number;
  bend: number;
  yaw: number;
  /** Turns the legs to the left. */
  roll: number;
  /** The same for the hindquarters alone. */
  twist: number;
  /** Lowers the neck, as far as the floor lets the head. */
  neck: number;
  /** The head: down, sideways and askew, whatever the body's slope. */
  nod: number;
  look: number;
  tilt: number;
  jaw: number;
  /** From 0 to 1: out, and closed. */
  tongue: number;
  lids: number;
  /** Laid back; `flick` only on the left. */
  ears: number;
  flick: number;
  /** From 0 for the tail as the breed carries it to 1 for hanging. */
  droop: number;
  /** The tail, curled sideways along its length and swung at its root. */
  wrap: number;
  wag: number;
  /** From 0 to 1: the left forepaw goes to the mouth, the left hind paw behind the ear. */
  toMouth: number;
  toEar: number;
}

/** From a paw's place at rest. `fold` leans the bone above it forward, `curl` lowers the toes. */
type PawDials = Partial<Record<"x" | "y" | "z" | "fold" | "curl", number>>;
type Dial = keyof Dials | `${Paw}.${keyof PawDials}`;
export type Stance = Partial<Record<Dial, number>>;

/** A stance for each share of a clip from 0 to 1. */
export type Act = (phase: number) => Stance;

/** What an act is made for. */
export interface Cue {
  anatomy: Anatomy;
  seconds: number;
  loop: boolean;
}

const dialsOf = (stance: Stance) => Object.entries(stance) as [Dial, number][];

export function sum(...stances: Stance[]): Stance {
  const total: Stance = {};
  for (const [dial, value] of stances.flatMap(dialsOf)) total[dial] = (total[dial] ?? 0) + value;
  return total;
}

export const times = (share: number, stance: Stance): Stance =>
  Object.fromEntries(dialsOf(stance).map(([dial, value]) => [dial, share * value]));

export const paw = (which: Paw, dials: PawDials): Stance =>
  Object.fromEntries(Object.entries(dials).map(([dial, value]) => [`${which}.${dial}`, value]));

/** Both paws of a pair; `x` is outwards. */
const pair = (left: Paw, right: Paw) => (dials: PawDials) =>
  sum(paw(left, dials), paw(right, { ...dials, x: -(dials.x ?? 0) }));
export const fore = pair("fl", "fr");
export const hind = pair("bl", "br");

const SIDEWAYS = /^(x|bend|yaw|roll|twist|look|tilt|wrap|wag|..\.x)$/;

export function otherSide(act: Act): Act {
  const swapped = (dial: string) =>
    dial.replace(/[lr](?=\.)/, (side) => (side === "l" ? "r" : "l"));
  return (phase) =>
    Object.fromEntries(
      dialsOf(act(phase)).map(([dial, value]) => [
        swapped(dial),
        SIDEWAYS.test(dial) ? -value : value,
      ]),
    );
}

export const together =
  (...acts: Act[]): Act =>
  (phase) =>
    sum(...acts.map((act) => act(phase)));

/** From one stance to another. Paws that change place are lifted, left before right. */
function between(from: Stance, to: Stance, share: number): Stance {
  const eased = ease(0, 1, share);
  const stance = sum(times(1 - eased, from), times(eased, to));
  for (const which of PAWS) {
    const [x, y, z] = [`${which}.x`, `${which}.y`, `${which}.z`] as const;
    const way = Math.hypot((to[x] ?? 0) - (from[x] ?? 0), (to[z] ?? 0) - (from[z] ?? 0));
    if (way === 0 || from[y] || to[y]) continue;
    const step = clamp((share - (which[1] === "l" ? 0 : 0.25)) / 0.75);
    for (const dial of [x, z]) stance[dial] = mix(from[dial] ?? 0, to[dial] ?? 0, ease(0, 1, step));
    stance[y] = Math.min(0.09, 0.4 * way) * Math.sin(Math.PI * step);
  }
  return stance;
}

export type Key = readonly [phase: number, stance: Stance];

/** Through the keys; before the first and after the last, it holds them. */
export function keyed(...keys: Key[]): Act {
  return (phase) => {
    const next = keys.findIndex(([at]) => at > phase);
    if (next <= 0) return keys.at(next)![1];
    const [[start, from], [end, to]] = [keys[next - 1]!, keys[next]!];
    return between(from, to, (phase - start) / (end - start));
  };
}

/** Keys that begin and end at rest. */
export const aside = (...keys: Key[]) => keyed([0, {}], ...keys, [1, {}]);

/** A stance that is taken, held from one phase to another, and left. */
export const held = (from: number, to: number, stance: Stance, fade = 0.1) =>
  keyed([from - fade, {}], [from, stance], [to, stance], [to + fade, {}]);

export const wave = (phase: number) => Math.sin(2 * Math.PI * phase);

/** To and fro about rest, `cycles` times in the clip. */
export const swing =
  (cycles: number, stance: Stance, ahead = 0): Act =>
  (phase) =>
    times(wave(cycles * phase + ahead), stance);

/** From rest to the stance and back, `cycles` times in the clip. */
export const pulse =
  (cycles: number, stance: Stance, ahead = 0): Act =>
  (phase) =>
    times(0.5 - 0.5 * wave(cycles * phase + ahead + 0.25), stance);

/** An act that is seen only between two phases. */
export const during =
  (from: number, to: number, act: Act, fade = 0.05): Act =>
  (phase) =>
    times(ease(from, from + fade, phase) * ease(to, to - fade, phase), act(phase));
