import { abortableDelay } from "../../../lib/abort.ts";
import type { MotionDefinition } from "../../../lib/game/motion/motion-definition.ts";
import { displayError } from "../../../localization/display-errors.ts";
import { roamUrl } from "../roam-assets.ts";
import type { DanceFrame } from "./dance-records.ts";

export type DanceRuntime = typeof import("./dance-runtime.ts");

export const NOT_READY = "舞蹈尚未就绪";
const VOLUME = 0.65;
/** Without a speaker, or a gesture, a browser never answers whether the sound may start. */
const WAKING_MS = 1500;

/** A dance's sound: an audio context of its own, a player for recordings and one for scores. */
export function createDanceMusic(
  Context: typeof AudioContext | null | undefined,
  { audible, onInterrupted }: { audible(): boolean; onInterrupted(): void },
) {
  let context: AudioContext | undefined;
  let output: GainNode | undefined;
  let recording: InstanceType<DanceRuntime["DanceRecording"]> | undefined;
  let score: InstanceType<DanceRuntime["DanceScore"]> | undefined;

  function adjustVolume() {
    if (output) output.gain.value = audible() ? VOLUME : 0;
  }

  /** A refusal leaves the dance silent until the next gesture. */
  const resume = async () => context?.resume().catch(() => {});

  return {
    /** Call it inside the visitor's tap, before any wait. Resolves even when the sound stays asleep. */
    wake(): Promise<void> {
      if (Context && !context) {
        context = new Context();
        output = context.createGain();
        output.connect(context.destination);
        context.onstatechange = () => context?.state === "running" || onInterrupted();
      }
      adjustVolume();
      return Promise.race([resume(), abortableDelay(WAKING_MS)]);
    },
    equip({ DanceRecording, DanceScore }: DanceRuntime) {
      if (!context) return;
      const wiring = [() => context, () => output] as const;
      recording ??= new DanceRecording(...wiring);
      score ??= new DanceScore(...wiring);
    },
    /** Without audio a recorded dance plays silently, and a scored one not at all. */
    async prepare({ bgm }: MotionDefinition) {
      if (bgm.asset) await recording?.prepare(roamUrl(bgm.asset));
      else if (bgm.kind !== "original-score" || !score) throw displayError(NOT_READY);
    },
    play(frame: DanceFrame) {
      adjustVolume();
      if ("score" in frame) score?.update(frame.score, audible());
      else recording?.update(frame, audible());
    },
    stop() {
      recording?.stop();
      score?.stop();
    },
    /** Never held up by an earlier try: one that came without a gesture waits for this very one. */
    async unlock() {
      adjustVolume();
      const asleep = context && context.state !== "running" && context.state !== "closed";
      if (asleep && audible()) await resume();
    },
    dispose() {
      recording?.dispose();
      score?.dispose();
      if (!context) return;
      context.onstatechange = null;
      context.close().catch(() => {});
    },
  };
}
