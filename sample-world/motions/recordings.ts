import { MathUtils } from "three";
import type { MotionDefinition } from "../../src/lib/game/motion/motion-catalog.ts";
import { mp3 } from "../sound/encode.ts";
import { frames } from "../sound/signal.ts";
import { playLoop } from "./band.ts";
import { tunes } from "./tunes.ts";

/** The codec delays the sound a little, so the file goes on past the end of its loop. */
const SPARE_SECONDS = 0.2;

/** A studio dance's music, with the first beat of its loop at the catalogue's offset. */
export function recording({
  clip,
  sourceDuration: seconds = 0,
  bgm: { offset = 0 },
}: MotionDefinition): Buffer {
  const first = -frames(offset);
  const channels = playLoop(tunes[clip], seconds).map((loop) =>
    new Float32Array(frames(offset + seconds + SPARE_SECONDS)).map(
      (_, at) => loop[MathUtils.euclideanModulo(first + at, loop.length)],
    ),
  );
  return mp3(channels);
}
