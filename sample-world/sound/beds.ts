/** What is heard through a room's window. Each bed repeats without a seam. */
import { BED_LOOP } from "../../src/mobile-opening/ambience/sound/sound-assets.ts";
import { between, type Random } from "../random.ts";
import { ring } from "./instruments.ts";
import { levelled } from "./loudness.ts";
import { reverb } from "./reverb.ts";
import { add, fade, filter, frames, noise, render, type Signal, shape, TURN } from "./signal.ts";

const SECONDS = BED_LOOP.end - BED_LOOP.start;

/** Noise in a band that swells `swells` times a loop. Filtered twice round, its end fits its start. */
function wash(random: Random, [low, high]: number[], swells: number, depth: number): Signal {
  const once = noise(SECONDS, random);
  const twice = render(2 * SECONDS, (time) => once[frames(time) % once.length]);
  const band = filter(filter(twice, "high", low), "low", high).slice(once.length);
  return shape(band, (time) => 1 + depth * Math.sin((TURN * swells * time) / SECONDS));
}

/** A whistle that glides between two frequencies. */
function chirp(from: number, to: number, seconds: number): Signal {
  const glide = (to - from) / (2 * seconds);
  const tone = render(seconds, (time) => Math.sin(TURN * (from + glide * time) * time));
  return fade(tone, 0.4 * seconds, 0.6 * seconds);
}

const outside = (calls: Signal) =>
  reverb([calls, calls], { seconds: 1.2, wet: 0.5, loop: true })[0];

function day(random: Random): Signal {
  const birds = new Float32Array(frames(SECONDS));
  for (const start of [0.8, 4.1, 5.4, 9.7, 13.2]) {
    const pitch = between(random, 2500, 3900);
    const gain = between(random, 0.015, 0.04);
    let at = start;
    for (let left = between(random, 2, 6); left > 0; left--) {
      const seconds = between(random, 0.06, 0.15);
      add(birds, chirp(pitch, pitch * between(random, 0.78, 1.3), seconds), { at, gain });
      at += seconds + between(random, 0.04, 0.12);
    }
  }
  const bed = outside(birds);
  add(bed, wash(random, [90, 520], 2, 0.3), { gain: 0.25 });
  add(bed, wash(random, [1200, 3800], 3, 0.6), { gain: 0.012 });
  return bed;
}

function night(random: Random): Signal {
  const crickets = new Float32Array(frames(SECONDS));
  for (const [pitch, calls, gain] of [
    [4100, 19, 0.014],
    [3650, 13, 0.008],
  ])
    for (let call = 0; call < calls; call++) {
      if (random() < 0.2) continue;
      const start = ((call + 0.2 * random()) * SECONDS) / calls;
      for (let pulse = 0; pulse < 4; pulse++)
        add(crickets, chirp(pitch, pitch - 90, 0.028), {
          at: start + 0.04 * pulse,
          gain,
          wrap: true,
        });
    }
  const bed = outside(crickets);
  add(bed, wash(random, [70, 300], 1, 0.25), { gain: 0.2 });
  return bed;
}

function rain(random: Random): Signal {
  const drops = new Float32Array(frames(SECONDS));
  for (let count = 0; count < 900; count++) {
    const drop = ring([[between(random, 900, 4200), 1, between(random, 0.002, 0.007)]], 0.05);
    add(drops, drop, { at: random() * SECONDS, gain: 0.16 * random() ** 4, wrap: true });
  }
  const bed = outside(drops);
  add(bed, wash(random, [500, 4200], 2, 0.12), { gain: 0.09 });
  add(bed, wash(random, [90, 600], 3, 0.15), { gain: 0.2 });
  return bed;
}

/** The loop with a little of itself before and after, so that a decoder's delay shifts no seam into it. */
function withMargins(loop: Signal): Signal {
  const [even] = levelled([loop], -24);
  const lead = even.length - frames(BED_LOOP.start);
  return render(BED_LOOP.end + BED_LOOP.start, (time) => even[(frames(time) + lead) % even.length]);
}

export const beds = {
  day: (random: Random) => withMargins(day(random)),
  night: (random: Random) => withMargins(night(random)),
  rain: (random: Random) => withMargins(rain(random)),
};
