/** Pixels that one frame may fill, so that a large window stays as quick as a phone. */
const FILL_BUDGET = 1_800_000;

/** The drawing buffer's pixel ratio for a viewport of `width` x `height` CSS pixels. */
export function openingPixelRatio(
  width: number,
  height: number,
  { focus = false, nativeRatio = globalThis.devicePixelRatio } = {},
): number {
  const native = Number.isFinite(nativeRatio) ? nativeRatio : 2;
  const cap = focus ? Math.min(3, Math.max(2, native)) : 2;
  return Math.min(cap, Math.sqrt(FILL_BUDGET / Math.max(1, width * height)));
}
