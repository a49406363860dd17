/** The six dances that play to a recording. Each fills the beats of its catalogue entry. */
import { bothWays, type Choreography, mirror, move } from "./notation.ts";

/** A cheerleader's number: flicked heels, waves, paws and a heart over the head. */
const cheer: Choreography = {
  snap: 0.6,
  moves: [
    ...bothWays(
      move(4, {
        feet: "home/home+flick ./home home+flick/. home/.",
        arms: "up/hip guard hip/up guard",
        lean: "-10 0 10 0",
        tilt: "-10 0 10 0",
        dip: "1 8 1 8",
      }),
    ),
    ...bothWays(
      move(4, {
        feet: "out/home ./in+tap . ./in+knee",
        arms: "hello bye hello bye paw/tuck tuck/paw cheek .",
        lean: "8 12 6 -10",
        tilt: "8 12 -10 -14",
        dip: "4",
        bounce: "4",
      }),
    ),
    ...bothWays(
      move(4, {
        feet: "corner/home ./corner home/. ./home",
        arms: "vee/hip vee goal up",
        sway: "5 -5 3 0",
        dip: "6",
        bounce: "3",
        nod: "-8 -10 0 6",
      }),
    ),
    move(4, {
      feet: "home+knee/home home/. ./home+knee ./home home+knee/. home/. ./home+knee ./home",
      arms: "pull/jog jog/pull pull/jog jog/pull",
      bow: "8",
      dip: "2 6 2 6 2 6 2 6",
    }),
    move(4, {
      feet: "home out+heel/. . home/.",
      arms: "chest arch . ready",
      lean: "0 16 18 0",
      sway: "0 -5 -6 0",
      dip: "13 5 6 6",
      tilt: "0 10 14 0",
    }),
  ],
};

/** A festival dance with long sleeves: gliding steps, a fan drawn through the air, a slow turn. */
const lantern: Choreography = {
  snap: 0.05,
  moves: [
    ...bothWays(
      move(4, {
        feet: "cross/home . ./out+tap .",
        arms: "sweep/low across/sink crest/chest vee/temple",
        twist: "-25 -15 15 25",
        dip: "10 9 5 3",
        look: "-15 -10 20 30",
        nod: "12 4 -8 -14",
        lean: "0 0 -6 -10",
      }),
    ),
    ...bothWays(
      move(4, {
        feet: "ahead+tap/home home/. ./behind+tap .",
        arms: "brim/droop apart clap offer/bar",
        dip: "6 3 11 14",
        twist: "-18 0 10 28",
        tilt: "12 0 -6 -14",
        lean: "8 0 0 -10",
      }),
    ),
    move(8, {
      feet: "home home/. ./home home/. ./home home/. ./home home/.",
      face: "0 45 90 135 180 225 270 315",
      arms: "arch/droop _ droop/arch _ arch/droop _ side _",
      lean: "-10 10 -10 0",
      dip: "6",
      bounce: "2",
    }),
    move(4, {
      feet: "rest+shut rest+open rest+shut rest+open",
      arms: "paw/bar bar/paw brim/chest chest/brim",
      dip: "9",
      tilt: "12 -12 12 -12",
      sway: "4 -4 4 -4",
    }),
    move(4, {
      feet: "home ./behind+tap . ./home",
      arms: "vee side pray pray",
      dip: "1 10 17 7",
      bow: "-8 6 24 6",
      nod: "-12 0 14 0",
    }),
  ],
};

/** A form in time: punches from a deep stance, a pushing palm, a crane and a kick. */
const tigerAndCrane: Choreography = {
  snap: 1,
  moves: [
    move(4, {
      feet: "wide",
      arms: "pull front/pull pull/front front/pull",
      twist: "0 -24 24 -24",
      look: "0 10 -10 10",
      dip: "19",
    }),
    ...bothWays(
      move(4, {
        feet: "wide",
        arms: "over/under chest/bar wall/roof .",
        sway: "-6 -4 12 12",
        twist: "-30 -20 22 22",
        look: "0 20 50 50",
        dip: "14 17 17 18",
      }),
    ),
    ...bothWays(
      move(4, {
        feet: "home/home+knee . ./home+high ./back",
        arms: "crest . guard/low stop/pull",
        dip: "3 6 3 12",
        bow: "0 5 -14 8",
        twist: "0 0 0 -25",
        look: "0 0 0 12",
      }),
    ),
    ...bothWays(
      move(4, {
        feet: "wide/out . ./corner+tap .",
        arms: "sweep/bar side/across guard/press stop/near",
        sway: "-6 8 0 0",
        twist: "-30 30 0 -20",
        dip: "15 14 13 16",
        lean: "-6 6 0 0",
      }),
    ),
    move(4, {
      feet: "home . . wide/.",
      arms: "vee pray . press",
      dip: "1 2 4 12",
      bow: "-6 0 26 0",
      nod: "-10 0 12 0",
    }),
  ],
};

/** All in the feet: running on the spot, swivels, dodges and a shiver. */
const quickFeet: Choreography = {
  snap: 0.3,
  moves: [
    move(4, {
      feet: "ahead/back+tap ./home+knee back+tap/ahead home+knee/. ahead/back+tap ./home+knee back+tap/ahead home+knee/.",
      arms: "pull/jog jog/pull pull/jog jog/pull",
      bow: "12",
      twist: "12 -12 12 -12",
      dip: "9 4 9 4 9 4 9 4",
    }),
    ...bothWays(
      move(4, {
        feet: "wide/home . ./join+tap ./join+kick ./out . home+flick/. home/.",
        arms: "low/chest side/across guard low",
        lean: "18 -6 -16 0",
        twist: "25 10 -25 0",
        dip: "15 5 12 5",
        bow: "14 0 10 0",
      }),
    ),
    ...bothWays(
      move(4, {
        feet: "home+open/out+tap home+shut/home+knee home+open/out+tap home+shut/home+knee home+open/out+tap home/home+knee ./cross .",
        arms: "ready/low jog/loose ready/low chest",
        hip: "12 -12 12 -12 12 -12 10 10",
        dip: "8",
        look: "-25 -25 -25 0",
      }),
    ),
    move(4, {
      feet: "out",
      arms: "scare loose paw low",
      rock: "12 -12 12 -12 12 -12 12 -12 12 -12 0 0",
      twist: "12 -12 12 -12 12 -12 12 -12 12 -12 0 0",
      dip: "8 16 13 4",
      bow: "10 26 14 -6",
    }),
  ],
};

const powerChord = move(4, {
  feet: "corner/rear",
  arms: "offer/belly offer/thigh offer/belly offer/thigh offer/belly offer/thigh offer/up offer/low",
  dip: "11",
  bounce: "4",
  bow: "16 10 -8 -16",
  nod: "16 -6 16 -6 16 -6 -16 -10",
  twist: "18",
});
const shadowBox = move(4, {
  feet: "ahead/back . ./back+toe ./back",
  arms: "front/guard guard front/guard guard guard/front guard guard guard/sky",
  twist: "-25 -10 -25 -10 28 0 -10 25",
  dip: "7 7 8 17",
  lean: "0 0 0 -14",
  bounce: "3",
});

/** Rock on a stage: a strut, an air guitar, drums, a boxer's jabs and a fist in the air. */
const rockStar: Choreography = {
  snap: 0.75,
  moves: [
    ...bothWays(
      move(4, {
        feet: "cross/home ./out+tap ./cross out+tap/.",
        arms: "behind/jog low jog/behind low",
        rock: "10 -6 -10 6",
        twist: "20 0 -20 0",
        look: "-10 -35 10 35",
        dip: "8 5 8 5",
      }),
    ),
    powerChord,
    powerChord,
    ...bothWays(
      move(4, {
        feet: "out . . out+heel/.",
        arms: "press/jog jog/press press/jog jog/press press/jog jog/press goal offer",
        twist: "-28 -10 12 28",
        dip: "9",
        bounce: "4",
        nod: "10 -4 10 -4 10 -4 -12 12",
      }),
    ),
    ...bothWays(shadowBox),
    ...bothWays(
      move(4, {
        feet: "out/out+tap",
        arms: "up/hip goal/hip up/hip goal/hip up/hip goal/hip front/hip .",
        sway: "5",
        lean: "-8",
        dip: "4",
        bounce: "5",
      }),
    ),
    move(4, {
      feet: "home home/. ./home home/. ./home home/. ./home .",
      face: "0 60 130 200 270 340 0 0",
      arms: "side over/under over/under ready",
      dip: "7 3 3 9",
    }),
    move(4, {
      feet: "wide . . home/.",
      arms: "low vee . guard",
      dip: "17 7 8 5",
      bow: "26 -16 -18 0",
      nod: "16 -18 -20 0",
    }),
  ],
};

const wand = move(4, {
  feet: "out/home ./behind+tap . ./home",
  arms: "sweep/low offer/low side/low vee/fin sky/fin across/fin front/hip .",
  twist: "-15 20 5 -15",
  look: "-5 25 10 5",
  nod: "10 -12 -14 0",
  dip: "7 5 2 5",
});
const balance = move(4, {
  feet: "out/home ./curtsy+toe out+toe/. out/.",
  arms: "side/chest crest/across droop/chest low",
  lean: "6 14 8 0",
  dip: "9 3 1 7",
  tilt: "6 14 8 0",
});
const twirl = move(8, {
  feet: "home+toe home+toe/. ./home+toe home+toe/. ./home+toe home+toe/. ./home+toe home+toe/.",
  face: "0 45 90 135 180 225 270 315",
  arms: "far side vee arch arch arch vee side",
  dip: "2",
  nod: "-8",
});

/** A little ballet with a wand: circles in the air, an arabesque, twirls and a curtsy. */
const spell: Choreography = {
  snap: 0.1,
  moves: [
    ...bothWays(wand),
    ...bothWays(balance),
    twirl,
    ...bothWays(
      move(4, {
        feet: "ahead/home ./back+flick . ./home",
        arms: "far sky/low sky/side low",
        bow: "4 22 26 0",
        nod: "0 -20 -24 0",
        dip: "9 1 1 8",
        twist: "0 -12 -14 0",
      }),
    ),
    ...bothWays(
      move(4, {
        feet: "cross+tap/home out+tap/. home+knee/. home/.",
        arms: "cheek offer chin/hip hello/hip",
        tilt: "14 -8 12 -8",
        sway: "-4 -5 -3 4",
        dip: "6 5 1 5",
        bounce: "2",
      }),
    ),
    mirror(twirl),
    move(4, {
      feet: "home . home+toe .",
      arms: "pray near up vee",
      dip: "6 18 0 0",
      bow: "6 22 -6 -10",
      nod: "8 18 -14 -16",
    }),
    move(4, {
      feet: "home ./behind+tap . ./home",
      arms: "side fin . low",
      dip: "2 13 17 5",
      bow: "0 14 20 0",
      tilt: "0 8 12 0",
    }),
  ],
};

export const studioChoreographies: Record<string, Choreography> = {
  "studio-pjsk": cheer,
  "studio-gokuraku": lantern,
  "studio-kungfu": tigerAndCrane,
  "studio-shuffle": quickFeet,
  "studio-beat-it": rockStar,
  "studio-magic-melody": spell,
};
