import { afterEach, expect, test, vi } from "vitest";
import { createSceneMusic } from "../../ambience/sound/scene-music.ts";
import { createTestHome } from "../test-home.ts";
import { createAudio } from "./audio.ts";

afterEach(() => {
  vi.restoreAllMocks();
  vi.unstubAllGlobals();
});

test("the first touch starts the music when it ends, and a later end leaves it alone", async () => {
  vi.stubGlobal("AudioContext", undefined);
  const { home, ops } = createTestHome(createAudio);
  let isCounted = false;
  const play = vi.fn(async () => {
    if (!isCounted) throw new DOMException("No press yet", "NotAllowedError");
  });
  const AudioClass = class extends Audio {
    override play = play;
  };
  vi.spyOn(home.make, "createSceneMusic").mockImplementation((options) =>
    createSceneMusic({ ...options, AudioClass, hidden: () => false }),
  );
  ops.startAudio();
  home.peers.music?.select({ url: "/mobile-assets/audio/approved-v1/icon.wav" });
  const { musicToggle, viewport } = home.elements;
  const touch = (type: string) => viewport.dispatchEvent(new Event(type, { bubbles: true }));
  const state = () => expect.poll(() => musicToggle.dataset.state);
  touch("pointerdown");
  await state().toBe("paused");
  isCounted = true;
  touch("touchend");
  await state().toBe("playing");
  touch("touchend");
  expect(play).toHaveBeenCalledTimes(2);
});
