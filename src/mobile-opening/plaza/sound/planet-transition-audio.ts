import { startVoice, type Voice } from "../../ambience/sound/voice.ts";
import type { VoiceSetting } from "./planet-wind.ts";
import { createSoundFile } from "./sound-file.ts";

export type FoldDirection = "to-planet" | "to-gallery";

const LEVEL = 0.7;
/** A sound that comes later than this no longer belongs to the fold that is seen. */
const LATE_MS = 400;

/** The sounds of the fold between map and planet; one at a time. */
export function createPlanetTransitionAudio(setting: VoiceSetting) {
  const life = new AbortController();
  const file = (direction: FoldDirection) =>
    createSoundFile({
      ...setting,
      url: new URL(`${direction}.mp3`, setting.base).href,
      maxBytes: 200_000,
      maxSeconds: 4,
      signal: life.signal,
    });
  const files = { "to-planet": file("to-planet"), "to-gallery": file("to-gallery") };
  let voice: Voice | undefined;
  let revision = 0;
  let played = 0;

  function stop() {
    revision++;
    voice?.release();
  }

  return {
    warm: () => Promise.all(Object.values(files).map(({ read }) => read())),
    /** True when a sound started. A slow one joins the fold where it has got to. */
    async play(direction: FoldDirection): Promise<boolean> {
      stop();
      if (!setting.allowed() || !setting.context()) return false;
      const asked = { revision, at: setting.now() };
      const buffer = await files[direction].read();
      const lateMs = setting.now() - asked.at;
      const output = setting.output();
      if (!buffer || asked.revision !== revision || lateMs > LATE_MS) return false;
      if (output?.context.state !== "running" || !setting.allowed()) return false;
      voice = startVoice(output, buffer, {
        gain: LEVEL * setting.getVolume(),
        offset: lateMs / 1000,
        onRelease: () => (voice = undefined),
      });
      if (voice) played++;
      return voice !== undefined;
    },
    stop,
    dispose() {
      stop();
      life.abort();
    },
    get diagnostics() {
      return { active: voice !== undefined, played };
    },
  };
}
