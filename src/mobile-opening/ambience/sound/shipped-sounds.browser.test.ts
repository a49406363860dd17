import { expect, it } from "vitest";

/** Only the names are used: the files are served from the root. */
const files = Object.keys(import.meta.glob("/public/**/*.{mp3,wav,m4a}"));

/** Below this a phone's loudspeaker plays nothing that one hears. */
const AUDIBLE_PEAK = 0.05;

async function peakOf(file: string): Promise<number> {
  const response = await fetch(file.replace("/public", ""));
  const sound = await new OfflineAudioContext(1, 1, 44_100).decodeAudioData(
    await response.arrayBuffer(),
  );
  let peak = 0;
  for (let channel = 0; channel < sound.numberOfChannels; channel++)
    for (const sample of sound.getChannelData(channel)) peak = Math.max(peak, Math.abs(sample));
  return peak;
}

it.each(files)("%s can be heard", async (file) => {
  expect(await peakOf(file)).toBeGreaterThan(AUDIBLE_PEAK);
});
