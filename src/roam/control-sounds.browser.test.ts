import { expect, onTestFinished, test, vi } from "vitest";
import { userEvent } from "vitest/browser";
import { setRoomSoundEnabled } from "../lib/room-sound.ts";
import { bindControlSounds } from "./control-sounds.ts";

test("a control of the roaming page sounds, and fetches nothing while sound is off", async () => {
  // A cue that comes late is dropped, so the clock stands still.
  vi.spyOn(performance, "now").mockReturnValue(0);
  const fetched = vi.spyOn(window, "fetch").mockImplementation(async () => new Response("cue"));
  const sound = new AudioBuffer({ length: 800, sampleRate: 8000 });
  vi.spyOn(AudioContext.prototype, "decodeAudioData").mockResolvedValue(sound);
  const started = vi.spyOn(AudioBufferSourceNode.prototype, "start");
  const woken = vi.spyOn(AudioContext.prototype, "resume");
  const button = document.body.appendChild(document.createElement("button"));
  const unbind = bindControlSounds(document);
  onTestFinished(() => {
    unbind();
    button.remove();
    vi.restoreAllMocks();
  });

  setRoomSoundEnabled(false);
  await userEvent.click(button);
  // Most fetches would come later, once the engine is awake.
  expect(woken).not.toHaveBeenCalled();
  expect(fetched).not.toHaveBeenCalled();

  setRoomSoundEnabled(true);
  // The first press may come before the engine runs.
  await expect.poll(() => userEvent.click(button).then(() => started)).toHaveBeenCalled();
});
