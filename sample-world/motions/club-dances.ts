/** Scored dances of the street and the dance floor. */
import { bothWays, move, type ScoredDance } from "./notation.ts";

/** Low and sharp: hands that frame the face, hip drops, and a snake through the arms. */
export const serpent: ScoredDance = {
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
export const sweetStep: ScoredDance = {
  bpm: 112,
  snap: 0.25,
  moves: [
    ...bothWays(
      move(4, {
        feet: "out/home ./in+tap ./home home+tap/.",
        arms: "over/under far/near under/over near/far over/under far/near offer/nape .",
        sway: "3 6 -3 -6",
        twist: "24 38 -18 -34",
        lean: "-8 -15 8 15",
        dip: "4",
        bounce: "4",
      }),
    ),
    ...bothWays(
      move(4, {
        feet: "home/back home+lift/. home/. ./home",
        arms: "chin/belly offer/belly hello/belly cheek",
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
        arms: "shrug crown/across shrug chin",
        lean: "0 -14 0 0",
        dip: "3 12 3 6",
        sway: "0 4 0 -3",
        bounce: "2",
      }),
    ),
    move(4, {
      feet: "out",
      arms: "collar/temple temple/collar ear nape",
      rock: "10 -10 10 -10 10 -10 0 0",
      bow: "12 4 -10 -6",
      dip: "10 8 6 2",
    }),
  ],
};

/** Swagger: stamps, brushed shoulders, crossed arms and a raised roof. */
export const swagger: ScoredDance = {
  bpm: 96,
  snap: 0.9,
  moves: [
    ...bothWays(
      move(4, {
        feet: "out/home . . out+knee/. out/. . . .",
        arms: "loose/collar loose/offer loose/collar brim/bar wall/bar . bar/collar .",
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
      arms: "scare/sky wing sky/scare bar/collar",
      twist: "22 0 -22 0",
      bow: "8 0 8 -12",
      dip: "9 4 9 4",
      nod: "0 0 0 -10",
      bounce: "2",
    }),
  ],
};

/** Heavy bounce close to the floor: a steering wheel, rowing elbows and deep lunges. */
export const lowRider: ScoredDance = {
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
export const street: ScoredDance = {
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
export const disco: ScoredDance = {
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
