/** Scored dances that act something out. */
import { bothWays, mirror, move, type ScoredDance } from "./notation.ts";

/** Elbows flap over heel digs, then the whole body bends like a fruit. */
export const farmyard: ScoredDance = {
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
export const lazyDragon: ScoredDance = {
  bpm: 108,
  snap: 0,
  moves: [
    ...bothWays(
      move(4, {
        feet: "out/out+tap out+tap/out out/out+tap ./out+lift",
        arms: "low/sweep sweep/low side/across up/bar",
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
        arms: "paw thigh sky/behind up/behind",
        lean: "0 0 -14 -20",
        dip: "4 15 8 3",
        bow: "-6 18 0 0",
        bounce: "2",
      }),
    ),
  ],
};

/** A carefree stroll forward and back that waves all worries away. */
export const neverMind: ScoredDance = {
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

const waddle = move(4, {
  feet: "home+open/home+lift home+lift/home+open home+open/home+lift home+lift/home+open",
  arms: "flipper/fin fin/flipper flipper/fin fin/flipper",
  lean: "13 -13 13 -13",
  tilt: "8 -8 8 -8",
  sway: "-2 2 -2 2",
  dip: "1",
});

/** Stiff little flippers: a waddle, heels out to the sides, a turn and a belly slide on one leg. */
export const penguin: ScoredDance = {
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
export const jelly: ScoredDance = {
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
export const hoedown: ScoredDance = {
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
        arms: "pull/jog jog/pull over/under over/under",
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
