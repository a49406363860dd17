import { expect, it } from "vitest";
import { discoveryDiceSamples } from "./discovery-dice-audio.ts";

it("makes one second that is silent before the landing and loudest just after it", () => {
  const samples = discoveryDiceSamples().map(Math.abs);
  const peak = Math.max(...samples);
  expect([samples.length, discoveryDiceSamples(48_000).length]).toEqual([44_100, 48_000]);
  expect(samples.findIndex((sample, at) => at > 28_000 && sample > 0)).toBe(30_871);
  expect(samples.indexOf(peak) / 44_100).toBeCloseTo(0.7, 1);
  expect(peak).toBeCloseTo(0.47, 1);
});
