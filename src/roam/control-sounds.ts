import { roomSoundEnabled } from "../lib/room-sound.ts";
import { createApprovedAudioBank } from "../mobile-opening/ambience/sound/approved-audio.ts";
import { bindApprovedControls } from "../mobile-opening/ambience/sound/approved-controls.ts";

/** The roaming page's controls sound as the home screen's do, on an engine made at the first press. */
export function bindControlSounds(document: Document): () => void {
  let context: AudioContext | undefined;
  const bank = createApprovedAudioBank({
    context: () => context,
    output: () => context?.destination,
    allowed: () => roomSoundEnabled(),
  });
  const wake = async () => {
    context ??= new AudioContext({ latencyHint: "interactive" });
    await context.resume();
    await bank.warm();
  };
  const unbind = bindApprovedControls({
    document,
    blocked: () => !roomSoundEnabled(),
    warm: () => void wake().catch(() => {}),
    emit: (cue) => void bank.play(cue),
  });
  return () => {
    unbind();
    bank.dispose();
    context?.close().catch(() => {});
  };
}
