/** Every motion of the catalogue as the file that the page loads. */
import { Vector3 } from "three";
import { CAPTURE_CHAINS, type CapturedMotion } from "../../src/lib/game/motion/captured-motion.ts";
import { danceArrangement } from "../../src/lib/game/motion/dance-arrangements.ts";
import type { MotionDefinition } from "../../src/lib/game/motion/motion-catalog.ts";
import type { Triple } from "../../src/lib/numbers.ts";
import { HEIGHTS } from "../people/skeleton.ts";
import { type Manner, perform, restPlaces } from "./dancer.ts";
import { gestures } from "./gestures.ts";
import type { Choreography } from "./notation.ts";
import { scoredDances } from "./scored-dances.ts";
import { studioChoreographies } from "./studio-dances.ts";

const NAMES = CAPTURE_CHAINS.flat();
const HIP_HEIGHT = HEIGHTS.pelvis - HEIGHTS.ankle;
/** A dance ends in its first pose by itself. It names a seam so that no tail is put after it. */
const SEAM_SECONDS = 0.01;
/** Less in the hips and the head, more in the knees and the shoulders. */
const BOYISH = { sway: 0.6, tilt: 0.5, hip: 0.8, bounce: 1.25, rock: 1.2, twist: 1.1 };

const rounded = (value: number) => Math.round(value * 1e4) / 1e4 + 0;

/** The last bone of a chain continues the one before it. */
const BIND = CAPTURE_CHAINS.flatMap((chain) =>
  chain.map((_, index) => {
    const at = Math.min(index, chain.length - 2);
    const direction = new Vector3().subVectors(
      restPlaces.get(chain[at + 1])!,
      restPlaces.get(chain[at])!,
    );
    return direction.normalize().toArray().map(rounded) as Triple;
  }),
);

function record(
  { clip, loop }: MotionDefinition,
  choreography: Choreography,
  manner: Manner,
): CapturedMotion {
  const frames = perform(choreography, manner);
  // The page takes what the last row has travelled for drift, and spreads its removal over the clip.
  const start = frames[0].shift;
  const samples = [...frames, frames[0]].map(({ shift, turns }) =>
    [
      ...shift.clone().sub(start).divideScalar(HIP_HEIGHT),
      ...NAMES.flatMap((name) => turns[name].toArray()),
    ].map(rounded),
  );
  return {
    id: clip,
    duration: manner.seconds,
    ...(loop && { loopBlend: SEAM_SECONDS }),
    names: NAMES,
    bind: BIND,
    samples,
  };
}

/** A catalogue entry's documents by the stems of their file names. */
export function motionDocuments(definition: MotionDefinition): Record<string, CapturedMotion> {
  const { clip, kind, beats, variants, sourceDuration } = definition;
  if (variants) {
    const danced = (accents: Manner["accents"]) =>
      record(definition, studioChoreographies[clip], { seconds: sourceDuration!, accents });
    return {
      [variants.girl]: { ...danced({}), source: { gender: "Girl" } },
      [variants.boy]: { ...danced(BOYISH), source: { gender: "Boy" } },
    };
  }
  if (kind !== "dance") {
    return {
      [clip]: record(definition, gestures[clip], {
        seconds: sourceDuration ?? gestures[clip].seconds!,
      }),
    };
  }
  const dance = scoredDances[clip];
  return {
    [clip]: record(definition, dance, {
      seconds: (beats * 60) / dance.bpm,
      offset: danceArrangement(clip)!.offset,
    }),
  };
}
