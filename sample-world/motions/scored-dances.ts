/** The twelve dances that play to a synthesised score. Each fills its arrangement's beats. */
import { bothWays, type Choreography, mirror, move } from "./notation.ts";

export interface ScoredDance extends Choreography {
  bpm: number;
}

/** Elbows flap over heel digs, then the whole body bends like a fruit. */
const farmyard: ScoredDance = {
  bpm: 124,
  snap: 0.3,
  moves: [
    move(4, {
      feet: "corner+heel/home home/. ./corner+heel ./home",
      arms: "wing tuck wing tuck wing tuck wing tuck",
      dip: "7 3 7 3",
      bounce: "3",
      twist: "18 0 -18 0",
      nod: "10 -8 10 -8 10 -8 10 -8",
    }),
    ...bothWays(
      move(2, {
        feet: "out/home ./in+tap",
        arms: "vee arch",
        sway: "0 -7",
        lean: "5 24",
        dip: "6 2",
        tilt: "0 10",
      }),
    ),
    move(4, {
      feet: "home home+shut/home+open home+open/home+shut home+shut/home+open home+open/home+shut home home+toe .",
      arms: "low/wing wing/low low/wing wing/low low/wing clap vee .",
      dip: "5 9 13 16 17 12 0 1",
      hip: "0 -22 22 -22 22 0 0 0",
      nod: "0 8 5 -12",
    }),
  ],
};

/** Loose-limbed rocking with arms like ropes, and a prowl around on the spot. */
const lazyDragon: ScoredDance = {
  bpm: 108,
  snap: 0,
  moves: [
    ...bothWays(
      move(4, {
        feet: "out/out+tap out+tap/out out/out+tap ./out+lift",
        arms: "low/sweep sweep/low side/across crest/bar",
        sway: "5 -5 6 4",
        twist: "25 -25 35 20",
        lean: "-8 8 -6 10",
        dip: "5",
        bounce: "5",
        tilt: "10 -10 10 0",
      }),
    ),
    move(8, {
      feet: "home home/. ./home home/. ./home home/. ./home home/.",
      face: "0 45 90 135 180 225 270 315",
      arms: "paw/tuck tuck/paw paw/tuck tuck/paw paw/tuck tuck/paw paw/tuck tuck/paw",
      bow: "14",
      dip: "8",
      bounce: "5",
      rock: "9 -9 9 -9 9 -9 9 -9",
    }),
    ...bothWays(
      move(4, {
        feet: "wide/out . . ./in+lift",
        arms: "crest sink crest/sink vee/low",
        lean: "0 0 -14 -20",
        dip: "4 15 8 3",
        bow: "-6 18 0 0",
        bounce: "2",
      }),
    ),
  ],
};

/** Low and sharp: hands that frame the face, hip drops, and a snake through the arms. */
const serpent: ScoredDance = {
  bpm: 100,
  snap: 0.8,
  moves: [
    ...bothWays(
      move(4, {
        feet: "corner+tap/home . . home/.",
        arms: "guard/bar bar/guard cheek/hip temple/hip",
        sway: "-7 0 -7 0 -7 -7 0 3",
        dip: "7 3 7 3 8 8 5 3",
        twist: "-15 15 -20 0",
        look: "20 -20 15 0",
        tilt: "0 0 12 -8",
      }),
    ),
    move(4, {
      feet: "out",
      arms: "crest/sink droop/side sink/crest side/droop crest/sink droop/side sink/crest wall",
      rock: "10 0 -10 0 10 0 -10 0",
      sway: "-6 6 -6 6",
      dip: "8",
      look: "35 -35 35 0",
    }),
    ...bothWays(
      move(2, {
        feet: "wide/out+tap .",
        arms: "thigh/pray stop/pull",
        dip: "17 10",
        bow: "22 0",
        twist: "0 -25",
        look: "0 20",
      }),
    ),
    move(4, {
      feet: "home",
      arms: "pray . arch goal",
      dip: "16 10 2 4",
      sway: "7 -7 7 -7 6 -6 0 0",
      tilt: "-10 10 -10 10 -8 8 0 0",
    }),
  ],
};

/** Relaxed side steps with rolling forearms, finger snaps and a lean back. */
const sweetStep: ScoredDance = {
  bpm: 112,
  snap: 0.25,
  moves: [
    ...bothWays(
      move(4, {
        feet: "out/home ./in+tap ./home home+tap/.",
        arms: "over/under far/near under/over near/far over/under far/near offer/hip .",
        sway: "3 6 -3 -6",
        twist: "10 22 -5 -20",
        dip: "4",
        bounce: "4",
      }),
    ),
    ...bothWays(
      move(4, {
        feet: "home/back home+lift/. home/. ./home",
        arms: "chin/hip offer/hip hello/hip ready",
        bow: "-4 -12 4 8",
        twist: "-18 -24 10 0",
        look: "15 22 0 0",
        dip: "3 6 4 7",
        bounce: "3",
      }),
    ),
    ...bothWays(
      move(4, {
        feet: "out/home ./curtsy+tap ./home home/.",
        arms: "apart goal/across apart clap",
        lean: "0 -14 0 0",
        dip: "3 12 3 6",
        sway: "0 4 0 -3",
        bounce: "2",
      }),
    ),
    move(4, {
      feet: "out",
      arms: "collar/hip hip/collar hip vee",
      rock: "10 -10 10 -10 10 -10 0 0",
      bow: "12 4 -10 -6",
      dip: "10 8 6 2",
    }),
  ],
};

/** A carefree stroll forward and back that waves all worries away. */
const neverMind: ScoredDance = {
  bpm: 104,
  snap: 0.1,
  moves: [
    ...bothWays(
      move(4, {
        feet: "ahead/home ./ahead+kick ./home home/.",
        arms: "behind/swing swing/behind loose shrug",
        twist: "14 -16 0 0",
        shrug: "0 0 0 16",
        tilt: "0 -6 0 14",
        dip: "4",
        bounce: "4",
      }),
    ),
    ...bothWays(
      move(4, {
        feet: "out/out+tap out+tap/out out/out+tap ./home+flick",
        arms: "hello/bye bye/hello vee/arch vee/hip",
        lean: "12 -12 14 8",
        sway: "3 -3 4 3",
        look: "8 -8 10 -15",
        dip: "4",
        bounce: "4",
      }),
    ),
  ],
};

/** Swagger: stamps, brushed shoulders, crossed arms and a raised roof. */
const swagger: ScoredDance = {
  bpm: 96,
  snap: 0.9,
  moves: [
    ...bothWays(
      move(4, {
        feet: "out/home . . out+knee/. out/. . . .",
        arms: "loose/collar loose/offer loose/collar guard press . over/under .",
        look: "35 30 0 -20",
        dip: "6 6 4 2 14 12 6 6",
        bow: "0 0 16 -10",
        twist: "15 10 0 -22",
        bounce: "2",
      }),
    ),
    move(4, {
      feet: "out",
      arms: "roof goal roof goal roof goal roof goal",
      sway: "7 -7 7 -7",
      twist: "20 -20 20 -20",
      dip: "7",
      bounce: "6",
    }),
    move(4, {
      feet: "cross/home home/. ./cross ./home",
      arms: "hip/front pull front/hip over/under",
      twist: "22 0 -22 0",
      bow: "8 0 8 -12",
      dip: "9 4 9 4",
      nod: "0 0 0 -10",
      bounce: "2",
    }),
  ],
};

const waddle = move(4, {
  feet: "home+open/home+lift home+lift/home+open home+open/home+lift home+lift/home+open",
  arms: "flipper/fin fin/flipper flipper/fin fin/flipper",
  lean: "13 -13 13 -13",
  tilt: "8 -8 8 -8",
  sway: "-2 2 -2 2",
  dip: "1",
});

/** Stiff little flippers: a waddle, heels out to the sides, a turn and a belly slide on one leg. */
const penguin: ScoredDance = {
  bpm: 120,
  snap: 0.2,
  moves: [
    waddle,
    ...bothWays(
      move(4, {
        feet: "out+heel/home home/. out+heel/. home/.",
        arms: "fin flipper fin flipper fin flipper fin flipper",
        lean: "-14 0 -14 0",
        look: "30 0 30 0",
        dip: "6 1 6 1",
      }),
    ),
    move(8, {
      feet: "home home/. ./home home/. ./home home/. ./home home/.",
      face: "0 45 90 135 180 225 270 315",
      arms: "flipper",
      lean: "-12 12 -12 12 -12 12 -12 12",
      dip: "1",
      bounce: "2",
    }),
    move(4, {
      feet: "home ./back+flick . ./home",
      arms: "flipper behind fin behind fin behind fin flipper",
      bow: "5 38 42 5",
      nod: "0 -25 -28 0",
      dip: "5 5 7 3",
    }),
    move(4, {
      feet: "home home+toe home home+toe",
      arms: "flipper side flipper side flipper side flipper fin",
      dip: "13 0 13 0",
      look: "20 -20 20 -20 15 -15 0 0",
      nod: "8 -14 8 -14",
    }),
  ],
};

const bellPulse = move(4, {
  feet: "out . out+toe .",
  arms: "sink droop crest vee",
  dip: "19 10 0 0",
  bow: "18 4 -8 -4",
  nod: "12 0 -14 -4",
});
const drift = move(4, {
  feet: "out/home ./curtsy+toe wide/. ./join+tap",
  arms: "crest/sink sink/crest crest/sink droop/arch",
  lean: "-8 8 -6 18",
  dip: "4 10 6 2",
  look: "20 10 25 10",
});

/** Weightless: it pulses like a bell, drifts with the current and trails its arms. */
const jelly: ScoredDance = {
  bpm: 116,
  snap: 0,
  moves: [
    bellPulse,
    bellPulse,
    ...bothWays(drift),
    ...bothWays(
      move(4, {
        feet: "out",
        arms: "vee/arch up arch/vee up",
        sway: "-8 0 8 0",
        lean: "18 0 -18 0",
        bow: "0 12 0 -10",
        dip: "5 14 5 2",
      }),
    ),
    ...bothWays(
      move(4, {
        feet: "home/out+kick ./out out+kick/. home/.",
        arms: "crest/droop sink droop/crest sink",
        lean: "16 0 -16 0",
        dip: "3 12 3 12",
      }),
    ),
    move(8, {
      feet: "home+toe home+toe/. ./home+toe home+toe/. ./home+toe home+toe/. ./home+toe home+toe/.",
      face: "0 45 90 135 180 225 270 315",
      arms: "crest sink crest sink crest sink crest sink",
      dip: "1 7 1 7 1 7 1 7",
    }),
    ...bothWays(
      move(4, {
        feet: "out",
        arms: "paw/press press/paw paw/press press/paw droop/sink sink/droop crest/sink sink",
        hip: "18 -18 18 -18 18 -18 18 0",
        dip: "4 12 18 8",
        rock: "8 -8 8 -8 8 -8 8 0",
      }),
    ),
  ],
};

/** Heavy bounce close to the floor: a steering wheel, rowing elbows and deep lunges. */
const lowRider: ScoredDance = {
  bpm: 92,
  snap: 0.5,
  moves: [
    ...bothWays(
      move(4, {
        feet: "wide/out . ./out+tap .",
        arms: "front/hip across/hip front/hip side/hip",
        dip: "13",
        bounce: "5",
        lean: "-8 -14 -8 -14",
        twist: "-20 -28 -10 15",
        bow: "-6",
        look: "20 25 15 30",
      }),
    ),
    ...bothWays(
      move(4, {
        feet: "rear/home ./back+tap ./home home/.",
        arms: "press pull press pull press pull guard scare",
        twist: "30 30 0 0",
        bow: "20 12 18 4",
        dip: "10",
        bounce: "5",
      }),
    ),
    ...bothWays(
      move(4, {
        feet: "wide . . ./out",
        arms: "thigh/scare thigh/goal thigh/scare over/under",
        sway: "10 11 10 0",
        dip: "17 15 17 8",
        bow: "22 18 22 -6",
        look: "-30 -30 -30 0",
        bounce: "3",
      }),
    ),
  ],
};

/** Street steps: kick and cross, an arm wave, a quick spin and a freeze. */
const street: ScoredDance = {
  bpm: 102,
  snap: 0.55,
  moves: [
    ...bothWays(
      move(4, {
        feet: "home+kick/home cross/. ./rear+tap . ./home+knee ./out out/. .",
        arms: "behind/front chest low . guard scare/goal goal/scare side",
        twist: "20 -20 10 0",
        dip: "3 8 12 10 3 10 8 7",
        bow: "-5 15 0 5",
      }),
    ),
    move(4, {
      feet: "out",
      arms: "wall/side crest/side sink/side side side/sink side/crest side/wall chest",
      rock: "0 4 14 0 -14 -4 0 0",
      look: "45 20 -25 -45",
      sway: "5 3 -3 -5",
      dip: "8",
    }),
    move(4, {
      feet: "home home/. ./home home/. ./home home/. ./home .",
      face: "0 60 130 200 270 340 0 0",
      arms: "across/side chest chest low",
      dip: "8 3 3 10",
    }),
    ...bothWays(
      move(4, {
        feet: "out+open/out+shut out+shut/out+open out+open/out+shut out+shut/out+open out/corner+heel . . ./out",
        arms: "jog/pull pull/jog jog/pull pull/jog brim/low . . .",
        hip: "20 -20 20 -20 0 0 0 0",
        dip: "9 9 14 13",
        lean: "0 0 12 12",
        nod: "0 0 16 14",
      }),
    ),
  ],
};

/** Disco: pointing across the body, hip bumps and a grapevine with a clap. */
const disco: ScoredDance = {
  bpm: 118,
  snap: 0.45,
  moves: [
    ...bothWays(
      move(4, {
        feet: "out+tap/out out/out+tap out+tap/out out/out+tap",
        arms: "vee/hip sweep/hip vee/hip sweep/hip",
        sway: "-7 6 -7 6",
        twist: "14 -20 14 -20",
        look: "25 -15 25 -15",
        nod: "-16 12 -16 12",
        dip: "3 8 3 8",
      }),
    ),
    ...bothWays(
      move(4, {
        feet: "out/home ./curtsy+toe wide/. ./join+tap",
        arms: "side chest apart clap",
        twist: "0 -15 0 18",
        dip: "4",
        bounce: "4",
        tilt: "0 0 0 12",
      }),
    ),
    ...bothWays(
      move(4, {
        feet: "home/out+tap",
        arms: "front/nape offer/nape side/nape hip",
        sway: "8 1 8 1 8 1 8 0",
        twist: "-20 0 20 0",
        look: "-15 10 35 0",
        dip: "5",
        bounce: "2",
      }),
    ),
  ],
};

const heelToe = move(4, {
  feet: "corner+heel/home back+tap/. home+knee/. home/.",
  arms: "hip hip apart clap",
  bow: "-8 14 0 4",
  twist: "-14 10 0 0",
  dip: "7 8 2 6",
  bounce: "2",
});
const canter = move(4, {
  feet: "out/home+lift ./in out+lift/. out/. ./in+knee . ./home+lift ./home",
  arms: "swing/behind behind/swing swing/behind goal/hip",
  twist: "20 25 20 0",
  dip: "8 4 2 9 3 3 5 8",
  look: "20 20 20 0",
});
const hatTip = move(4, {
  feet: "out/home ./curtsy+tap . ./home",
  arms: "brim/hip brim/behind offer/behind hip",
  bow: "0 20 26 0",
  dip: "3 11 14 4",
  nod: "0 12 -6 0",
});

/** A barn dance: heel and toe, a sideways canter, slapped knees and a tip of the hat. */
const hoedown: ScoredDance = {
  bpm: 128,
  snap: 0.35,
  moves: [
    ...bothWays(heelToe),
    ...bothWays(canter),
    ...bothWays(
      move(4, {
        feet: "home+knee/home home/. ./home+flick ./home",
        arms: "goal/thigh ready vee/behind ready",
        twist: "22 0 -22 0",
        bow: "14 0 0 0",
        look: "0 0 -30 0",
        dip: "3 8 3 8",
      }),
    ),
    ...bothWays(hatTip),
    move(8, {
      feet: "home home/. ./home home/. ./home home/. ./home home/.",
      face: "0 45 90 135 180 225 270 315",
      arms: "goal/hip vee/hip goal/hip vee/hip goal/hip vee/hip goal/hip vee/hip",
      dip: "4",
      bounce: "6",
      lean: "6",
    }),
    ...bothWays(
      move(4, {
        feet: "home+open home+shut home+open home ./ahead+kick ./home ahead+kick/. home/.",
        arms: "wing tuck over/under over/under",
        dip: "9 7 9 7 4 9 4 9",
        bow: "6 6 -8 -8",
      }),
    ),
    mirror(canter),
    canter,
    move(4, {
      feet: "out",
      arms: "thigh clap stop/pull clap pull/stop clap thigh clap",
      dip: "12 5 6 5 6 5 12 5",
      twist: "0 0 -20 0 20 0 0 0",
      bow: "20 0 0 10",
    }),
    move(4, {
      feet: "home+knee/home wide/. ./out+tap ./home",
      arms: "guard vee/low . hip",
      lean: "0 -12 -14 0",
      dip: "2 12 9 5",
      look: "0 20 20 0",
    }),
  ],
};

export const scoredDances: Record<string, ScoredDance> = {
  "chicken-banana": farmyard,
  toothless: lazyDragon,
  mamushi: serpent,
  sugar: sweetStep,
  "khong-sao-ca": neverMind,
  "im-legit": swagger,
  penguins: penguin,
  jellyfish: jelly,
  "gang-gang": lowRider,
  freestyle: street,
  "sugar-v2": disco,
  gangnam: hoedown,
};
