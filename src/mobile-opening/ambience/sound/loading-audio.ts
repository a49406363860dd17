import { roomSoundEnabled } from "../../../lib/room-sound.ts";
import { type Cue, createApprovedAudioBank } from "./approved-audio.ts";
import { MASTER_GAIN, openMaster } from "./sound-engine.ts";

/** The cue starts at the first of these beats, so that a room that is there at once makes none. */
const BEAT_MS = 400;
const FADE_MS = 400;

/** The cue that plays while a room loads, once the visitor has pressed something. */
export function acquireLoadingAudio(view: Window) {
  const life = new AbortController();
  let engine: ReturnType<typeof openMaster> | undefined;
  let volume = 1;
  let pressed = false;
  /** Whether the load that owns the cue still wants it. */
  let wanted: (() => boolean) | undefined;
  let timer: ReturnType<typeof setTimeout> | undefined;
  const bank = createApprovedAudioBank({
    context: () => engine?.context,
    output: () => engine?.master,
    allowed: () => wanted?.() === true,
  });

  for (const type of ["pointerdown", "keydown"])
    view.addEventListener(type, ({ isTrusted }) => (pressed ||= isTrusted), {
      capture: true,
      signal: life.signal,
    });

  function glideTo(level: number) {
    engine?.master.gain.setTargetAtTime(level, engine.context.currentTime, FADE_MS / 5000);
  }

  async function play(cue: Cue) {
    engine ??= openMaster(AudioContext, volume);
    glideTo(MASTER_GAIN * volume);
    await engine.context.resume();
    await bank.play(cue);
  }

  function watch(start?: Cue) {
    timer = setTimeout(() => {
      if (!wanted?.()) return end();
      if (start) play(start).catch(() => {});
      watch();
    }, BEAT_MS);
  }

  function end() {
    clearTimeout(timer);
    wanted = undefined;
    glideTo(0);
    timer = setTimeout(() => {
      bank.stop();
      engine?.context.suspend().catch(() => {});
    }, FADE_MS);
  }

  return {
    /** 0 to 1. */
    setVolume(next: number) {
      volume = next;
      if (wanted) glideTo(MASTER_GAIN * volume);
    },
    /** Plays while `current` holds; the result stops it. */
    begin(cue: "space-entry", { current }: { current(): boolean }): () => void {
      const own = () => pressed && !life.signal.aborted && roomSoundEnabled() && current();
      clearTimeout(timer);
      wanted = own;
      watch(cue);
      return () => {
        if (wanted === own) end();
      };
    },
    release() {
      life.abort();
      clearTimeout(timer);
      bank.dispose();
      engine?.context.close().catch(() => {});
      engine = undefined;
    },
  };
}
