/** Which act plays each motion of the tables that does not travel. */
import { swimming } from "./gaits.ts";
import * as habits from "./habits.ts";
import * as leaps from "./leaps.ts";
import {
  alive,
  asleep,
  CARESSED,
  CROUCHING,
  change,
  LOOK_AROUND,
  lounging,
  ON_GUARD,
  onBelly,
  onSide,
  sitting,
  standing,
  YAWN,
} from "./postures.ts";
import {
  type Act,
  type Cue,
  during,
  keyed,
  otherSide,
  pulse,
  type Stance,
  swing,
  together,
} from "./stance.ts";

/**
 * The patterns have no g flag, so exec keeps no position between calls and a table can be searched
 * again for each motion. The groups of the match reach the act as its second argument.
 */
type Entry = readonly [ids: RegExp, act: (cue: Cue, match: RegExpExecArray) => Act];

/**
 * Searched before LIFE, so /^Idle_5/ takes a cat's Idle_5_loop too and the play bow never reaches
 * it.
 */
const CAT: Entry[] = [
  [/^Idle_2/, habits.call],
  [/^Idle_3/, habits.wonder],
  [/^Idle_4/, habits.lookAround],
  [/^Idle_5/, habits.stretch],
  [/^Idle_6/, habits.sniff],
  [/^Idle_7/, habits.yawn],
  [/^Attack_F/, () => leaps.swipe(0)],
];

/**
 * Idle_5 is absent on purpose of the order: a dog's loop falls through to LIFE, its start and end
 * to POSTURES. `leaps.pounce` is already an act, so it needs the wrapper; without it, actFor would
 * pass it a cue as the phase.
 */
const DOG: Entry[] = [
  [/^Idle_2/, habits.wonder],
  [/^Idle_3/, habits.shake],
  [/^Idle_4/, habits.sniff],
  [/^Idle_6/, habits.howl],
  [/^Idle_7/, habits.stretch],
  [/^Attack_F/, () => leaps.pounce],
];

/** The families of motions that have a start, loops and an end. */
function postureOf({ anatomy }: Cue, family: string): Stance {
  // The first match wins. Lie_belly and Lie_side must meet their own patterns before /^Lie/, which
  // would turn both into lounging.
  const postures: [RegExp, Stance][] = [
    [/^Sit|sit$/, sitting(anatomy)],
    [/[bB]elly|^lie$/, onBelly(anatomy)],
    [/side/i, onSide(anatomy)],
    [/^Lie/, lounging(anatomy)],
    [/^Crouch/, CROUCHING],
    [/^Combat/, ON_GUARD],
    [/^Digging/, habits.DIGGING],
    [/^Idle_5/, habits.PLAY_BOW],
  ];
  const [, posture] = postures.find(([ids]) => ids.test(family)) ?? [];
  // A family that no pattern knows stands and raises no error.
  return posture ?? standing(anatomy);
}

/**
 * The dials of all acts are added to the posture, not put in its place. `vigour` changes the tail
 * alone; breath and blink stay the same.
 */
const holding = (cue: Cue, posture: Stance, vigour: number, ...acts: Act[]) =>
  together(() => posture, alive(cue, vigour), ...acts);
/**
 * Acts are written for the left. R mirrors them, while F or a missing side leaves them as they
 * are.
 */
const sided = (side: string | undefined, left: Act) => (side === "R" ? otherSide(left) : left);
/**
 * FL gives 1, BR gives -1, and a code with neither letter, or with both, gives 0.
 */
const sideOf = (code = "") => Number(code.includes("L")) - Number(code.includes("R"));

/**
 * Longer names stand before their prefixes: /^Eat/ would swallow EatDrink_start and Eat_tear, and
 * /^Pick_up/ would swallow Pick_up_idle. Put_down plays pickUp backwards, so a change to one
 * changes both.
 */
const LIFE: Entry[] = [
  [/^(Idle_1|idle)$/, habits.idle],
  [/^bark$/i, habits.bark],
  [/^Lick/, habits.groom],
  [/^Scratching/, habits.scratch],
  [/^Caress_(\w+)/, (cue, [, family]) => holding(cue, postureOf(cue, family!), 1, CARESSED)],
  [/^EatDrink_start/, habits.lowerHead],
  [/^EatDrink_end/, habits.raiseHead],
  [/^Eat_tear/, habits.tear],
  [/^Eat/, habits.eat],
  [/^Drink/, habits.drink],
  [/^Defecate/, habits.squat],
  [/^Pissing/, habits.cockLeg],
  [/^SharpenClaws_Horiz/, habits.clawFloor],
  [/^SharpenClaws_Vert/, habits.clawPost],
  [/^Digging_loop/, habits.dig],
  [/^Idle_5_loop/, (cue) => holding(cue, habits.PLAY_BOW, 1.5, swing(2, { yaw: 4, look: -4 }))],
  [/^Pick_up_idle/, (cue) => holding(cue, habits.CARRYING, 1.3, swing(1, { tilt: 10 }))],
  [/^Pick_up/, habits.pickUp],
  [/^Put_down/, (cue) => (phase) => habits.pickUp(cue)(1 - phase)],
];

/**
 * JumpStart_Down must precede JumpStart. The digit of JumpUp sets the effort in thirds: JumpUp1
 * gives 1/3, and no digit counts as 2, giving 2/3.
 */
const JUMPS: Entry[] = [
  [/^Jump_?Place/, () => leaps.leap(0.8, "tucked")],
  [/^Jump(Fw|_F)/, () => leaps.leap(0.65, "flying")],
  [/^Jump_?Run/, () => leaps.leap(0.45, "flying")],
  [/^JumpAir_horiz/i, (cue) => leaps.flight(cue, 0, true)],
  [
    /^JumpAir_(high|low|up)(_F)?/i,
    (cue, [, kind, ahead]) =>
      leaps.flight(cue, { low: 0.2, high: 0.6 }[kind!] ?? 1, ahead !== undefined),
  ],
  [/^JumpStart_Down/, () => leaps.dropOff],
  [/^JumpStart/, () => leaps.takeOff],
  [/^JumpLand/, () => leaps.land],
  [/^JumpUp(\d)?/, (_, [, height = 2]) => leaps.scramble(Number(height) / 3)],
  [/^Fall/, () => leaps.fall],
];

/**
 * On entering, the strokes fade in from 0.35 to 0.8 while the crouch fades out. Their end at 2
 * lies past the clip, so they are still at full strength when it ends.
 */
const SWIMMING: Entry[] = [
  [
    /^Swim_enter/i,
    () =>
      together(keyed([0, {}], [0.35, CROUCHING], [0.8, {}]), during(0.35, 2, swimming(1, 0), 0.45)),
  ],
  [/^Swim_idle/i, () => swimming(0, 0)],
  [/^Swim_Turn_?([LR])/, (_, [, side]) => swimming(0, 2 * sideOf(side))],
  [/^Swim_([A-Z]+)_/, (_, [, code]) => swimming(code!.includes("B") ? -1 : 1, sideOf(code))],
];

/**
 * Keyed by the letter that /Hit_([FMB])/ captures. F drives the shoulders back, B drives them
 * forward and M pushes them to the right.
 */
const HITS: Record<string, Stance> = {
  F: { z: -0.24, chest: 0.02, hips: -0.2, neck: -20, nod: -16, look: 20 },
  M: { x: -0.14, bend: 20, chest: -0.16, hips: -0.16, look: 20 },
  B: { z: 0.16, hips: -0.36, arch: 14, look: 55 },
};

/**
 * Flinches and swipes are added to ON_GUARD, so their dials stack: a guarded hit on M lowers the
 * chest by 0.3 + 0.16. `collapse` rolls the legs to the left, which is a fall to the right; L
 * therefore mirrors it once, and R twice, which restores it.
 */
const SCUFFLES: Entry[] = [
  [/^Attack_Bite/, () => leaps.bite],
  [
    /^Attack_(J|Crouch)/,
    () => together(leaps.leap(0.4, "flying"), pulse(1, { jaw: 28, ears: 20 })),
  ],
  [/^Attack_down/, () => leaps.pounce],
  [/^Attack_([LR])/, (_, [, side]) => sided(side, leaps.swipe(0.4))],
  [
    /^Co_attack_([FLR])/,
    (_, [, side]) => together(() => ON_GUARD, sided(side, leaps.swipe(side === "F" ? 0 : 0.4))),
  ],
  [
    /^(Co_)?Hit_([FMB])/,
    (_, [, guarded, where]) =>
      together(() => (guarded ? ON_GUARD : {}), leaps.flinch(HITS[where!]!)),
  ],
  // The legs point away from the side that it falls to.
  [
    /^(Combat_)?(?:Die|Death)_([LR])/,
    (cue, [, guarded, side]) =>
      sided(side, otherSide(leaps.collapse(cue, guarded ? ON_GUARD : {}))),
  ],
];

/**
 * Sleep patterns come first, since /^(\w+)_start/ would also match Lie_sleep_start; likewise
 * _loop_2 and _loop_3 precede _loop. The first group of Trans is greedy and splits at the last
 * underscore: Trans_Sit_Lie_belly gives Sit_Lie and belly, which postureOf still reads as sitting
 * and lying on the belly.
 */
const POSTURES: Entry[] = [
  [/^Trans_(\w+)_(\w+)/, (cue, [, from, to]) => change(postureOf(cue, from!), postureOf(cue, to!))],
  [
    /^(\w+)_sleep_start/i,
    (cue, [, family]) => keyed([0, postureOf(cue, family!)], [1, asleep(postureOf(cue, family!))]),
  ],
  [
    /^(\w+)_sleep_end/i,
    (cue, [, family]) => keyed([0, asleep(postureOf(cue, family!))], [1, postureOf(cue, family!)]),
  ],
  [
    /^(\w+)_sleep/i,
    (cue, [, family]) =>
      together(
        () => asleep(postureOf(cue, family!)),
        pulse(1, { chest: 0.012, hips: 0.012, nod: -1 }),
      ),
  ],
  [/^(\w+)_start/, (cue, [, family]) => change(standing(cue.anatomy), postureOf(cue, family!))],
  [/^(\w+)_end/, (cue, [, family]) => change(postureOf(cue, family!), standing(cue.anatomy))],
  [/^(\w+)_loop_2/, (cue, [, family]) => holding(cue, postureOf(cue, family!), 0.6, LOOK_AROUND)],
  [/^(\w+)_loop_3/, (cue, [, family]) => holding(cue, postureOf(cue, family!), 0.6, YAWN)],
  [/^(\w+)_loop/, (cue, [, family]) => holding(cue, postureOf(cue, family!), 0.6)],
];

/** The first entry that matches holds. */
export function actFor(id: string, cue: Cue): Act {
  const own = cue.anatomy.species === "cat" ? CAT : DOG;
  // POSTURES stays last because its endings are broad: /^(\w+)_loop/ would take Digging_loop away
  // from LIFE.
  for (const [ids, act] of [...own, ...LIFE, ...JUMPS, ...SWIMMING, ...SCUFFLES, ...POSTURES]) {
    const match = ids.exec(id);
    if (match) return act(cue, match);
  }
  throw new RangeError(`No act plays the motion "${id}"`);
}
