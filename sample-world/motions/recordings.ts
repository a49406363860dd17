import { MathUtils } from "three";
import type { MotionDefinition } from "../../src/lib/game/motion/motion-catalog.ts";
import { mp3 } from "../sound/encode.ts";
import { frames } from "../sound/signal.ts";
import { playLoop } from "./band.ts";
import { tunes } from "./tunes.ts";

/** Samples of silence that encoder and decoder together put before an MP3's sound. */
const CODEC_DELAY = 1105;
const SPARE_SECONDS = 0.2;

/** A studio dance's music, with the first beat of its loop at the catalogue's offset. */
export function recording({
  clip,
  sourceDuration: seconds = 0,
  bgm: { offset = 0 },
}: MotionDefinition): Buffer {
  const first = CODEC_DELAY - frames(offset);
  const channels = playLoop(tunes[clip], seconds).map((loop) =>
    new Float32Array(frames(offset + seconds + SPARE_SECONDS)).map(
      (_, at) => loop[MathUtils.euclideanModulo(first + at, loop.length)],
    ),
  );
  return mp3(channels);
}
