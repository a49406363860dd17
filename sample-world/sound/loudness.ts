import { biquad, filter, frames, type Signal } from "./signal.ts";

/** The shelf of ITU-R BS.1770 at 44.1 kHz, which stands for the listener's head. */
const HEAD = [1.530841, -2.65098, 1.169079, -1.663655, 0.712595];

const mean = (values: number[]) => values.reduce((sum, value) => sum + value, 0) / values.length;
const lufs = (power: number) => -0.691 + 10 * Math.log10(power);

/** Integrated loudness in LUFS after ITU-R BS.1770; a sound below 0.4 s counts as one block. */
export function loudness(channels: readonly Signal[]): number {
  const weighted = channels.map((channel) => filter(biquad(channel, HEAD), "high", 38, 0.5));
  const size = Math.min(frames(0.4), channels[0].length);
  const blocks: number[] = [];
  for (let start = 0; start + size <= channels[0].length; start += frames(0.1)) {
    let energy = 0;
    for (const channel of weighted)
      for (let at = start; at < start + size; at++) energy += channel[at] * channel[at];
    blocks.push(energy / size);
  }
  const audible = blocks.filter((power) => lufs(power) > -70);
  if (audible.length === 0) return Number.NEGATIVE_INFINITY;
  const gate = mean(audible) / 10;
  return lufs(mean(audible.filter((power) => power > gate)));
}

export function peak(channels: readonly Signal[]): number {
  let highest = 0;
  for (const channel of channels)
    for (const sample of channel) highest = Math.max(highest, Math.abs(sample));
  return highest;
}

/** The sound at this loudness, or quieter where its peak would pass `ceiling`. */
export function levelled<T extends Signal[]>(channels: T, targetLufs: number, ceiling = 0.85): T {
  const gain = Math.min(10 ** ((targetLufs - loudness(channels)) / 20), ceiling / peak(channels));
  return channels.map((channel) => channel.map((sample) => sample * gain)) as T;
}
