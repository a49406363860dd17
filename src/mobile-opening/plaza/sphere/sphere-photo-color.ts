import { clamp, type Triple } from "../../../lib/numbers.ts";

/** In sixths of a turn. */
function hueOf(r: number, g: number, b: number, max: number, chroma: number): number {
  if (max === r) return ((g - b) / chroma + 6) % 6;
  return max === g ? (b - r) / chroma + 2 : (r - g) / chroma + 4;
}

/**
 * A vivid sRGB colour of the strongest hue among these RGBA pixels, since their average would turn
 * a colourful room grey. Null for a neutral picture.
 */
export function dominantPhotoColor(pixels: ArrayLike<number>): Triple | null {
  const bins = Array.from({ length: 12 }, () => ({ weight: 0, count: 0, sum: [0, 0, 0] }));
  for (let at = 0; at + 3 < pixels.length; at += 4) {
    const rgb = [pixels[at] / 255, pixels[at + 1] / 255, pixels[at + 2] / 255];
    const [r, g, b] = rgb;
    const max = Math.max(r, g, b);
    const chroma = max - Math.min(r, g, b);
    const saturation = max > 0 ? chroma / max : 0;
    const lightness = 0.213 * r + 0.715 * g + 0.072 * b;
    if (pixels[at + 3] < 128 || lightness < 0.055 || saturation < 0.18) continue;
    const bin = bins[Math.floor(hueOf(r, g, b, max, chroma) * 2) % 12];
    const weight = (0.12 + 0.88 * saturation) * (1 - 0.75 * Math.abs(lightness - 0.5));
    bin.weight += weight;
    bin.count++;
    bin.sum = bin.sum.map((sum, channel) => sum + rgb[channel] * weight);
  }
  const best = bins.reduce((leader, bin) => (bin.weight > leader.weight ? bin : leader));
  if (best.weight < 0.6 || best.count < 3) return null;

  const mean = best.sum.map((sum) => sum / best.weight);
  const low = Math.min(...mean);
  const peak = Math.max(...mean);
  const saturation = clamp((peak - low) / peak, 0.64, 0.84);
  const spread = Math.max(0.01, peak - low);
  return mean.map((c) => 0.9 * (1 - saturation + (saturation * (c - low)) / spread)) as Triple;
}
