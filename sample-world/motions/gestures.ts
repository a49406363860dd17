/** Small motions that are played once, on the spot. Each begins and ends standing at ease. */
import { type Choreography, type Lines, move } from "./notation.ts";

export interface Gesture extends Choreography {
  /** For those whose length the catalogue doesn't give. */
  seconds?: number;
}

const atEase = move(0.4, { feet: "rest" });

const gesture = (lines: Lines, seconds?: number): Gesture => ({
  moves: [atEase, move(8, { feet: "rest", ...lines }), atEase],
  snap: 0,
  seconds,
});

export const gestures: Record<string, Gesture> = {
  stretch: gesture(
    {
      feet: "rest . rest+toe . rest . . .",
      arms: "down guard up arch arch arch vee low",
      bow: "0 5 -10 -8 -4 -4 -6 3",
      lean: "0 0 0 0 13 -13 0 0",
      nod: "0 8 -16 -14 -6 -6 -8 5",
      sway: "0 0 0 0 -3 3 0 0",
    },
    6.5,
  ),
  unwind: gesture(
    {
      arms: "down loose hip . . . behind down",
      shrug: "0 18 0 -4 18 0 -4 0 0 0 0 0 0 0 0 0",
      twist: "0 0 0 28 -28 0 0 0",
      tilt: "0 0 0 8 -8 20 -18 0",
      bow: "0 4 -5 0 0 0 -9 0",
      sway: "0 0 2 2 -2 -2 0 0",
    },
    7,
  ),
  laugh: gesture(
    {
      arms: "down belly/chin . . belly/thigh . belly/loose down",
      bow: "0 -9 -12 6 22 18 4 0",
      nod: "0 -14 -16 0 8 4 -5 0",
      dip: "0 0 0 2 5 4 1 0",
      shrug: "0 0 10 2 10 2 10 2 10 2 10 2 9 2 8 2 6 1 4 0 0 0",
      tilt: "0 4 8 4 -4 -6 5 0",
    },
    4.2,
  ),
  "rocketbox-f-idle-touch-hair-01": gesture({
    arms: "down down/guard down/temple down/ear down/temple down/ear down/jog down",
    tilt: "0 -3 -9 -5 -10 -5 2 0",
    look: "0 4 10 14 8 14 3 0",
    sway: "0 1 2 2 2 2 1 0",
  }),
  "rocketbox-f-idle-scratch-head-01": gesture({
    arms: "down _ down/guard _ down/crown down/nape down/crown down/nape down/crown down/nape down/crown _ down/guard _ down down",
    tilt: "0 -3 -10 -11 -10 -8 0 0",
    nod: "0 3 9 10 9 5 0 0",
    sway: "0 -1 -2 -2 -2 -2 -1 0",
  }),
  "rocketbox-f-idle-dust-01": gesture({
    arms: "down _ loose/collar loose/near loose/collar loose/near loose/ready belly thigh belly thigh belly thigh loose down down",
    look: "0 24 26 8 0 -6 0 0",
    nod: "0 16 18 20 22 20 6 0",
    bow: "0 0 2 6 12 12 3 0",
  }),
  "rocketbox-f-idle-touch-face-01": gesture({
    arms: "down down/jog down/cheek down/chin down/cheek down/chin down/ready down",
    tilt: "0 -3 -9 -6 -10 -5 0 0",
    look: "0 0 8 12 10 4 0 0",
    nod: "0 2 5 2 5 0 0 0",
    sway: "0 1 2 2 2 2 1 0",
  }),
  "rocketbox-f-idle-shake-arms-01": gesture({
    arms: "down ready press loose press loose press loose low loose/down down/loose loose/down down/loose down",
    rock: "0 0 0 0 0 0 0 0 0 6 -6 6 -5 0",
    shrug: "0 8 2 6 0 0 0 0",
    nod: "0 8 10 8 2 0 0 0",
    dip: "0 1 2 1 2 1 1 0",
  }),
  "rocketbox-f-idle-roll-head-02": gesture({
    nod: "0 22 4 -18 2 22 4 -16 2 0",
    tilt: "0 0 22 0 -22 0 -20 0 18 0",
    lean: "0 0 3 0 -3 0 -3 0 2 0",
    shrug: "0 -3 -3 -3 -3 -3 -3 4 0 0",
  }),
  "rocketbox-f-gestic-listen-accept-01": gesture({
    nod: "0 -6 18 -2 16 0 7 0",
    bow: "0 -1 4 2 4 1 1 0",
    tilt: "0 4 4 0",
    arms: "down loose down down",
  }),
  "rocketbox-f-gestic-shrug-01": gesture({
    arms: "down shrug . . down",
    shrug: "0 20 22 4 0",
    tilt: "0 9 13 5 0",
    nod: "0 -3 -5 2 0",
    sway: "0 -1 -2 -1 0",
  }),
};
