import { clamp } from "../../lib/numbers.ts";

const LINE_PX = 16;

/** The zoom that one wheel event asks for: below 1 for a turn down. A page is `pageHeight` px. */
export function wheelZoomRatio(
  { deltaY, deltaMode }: Pick<WheelEvent, "deltaY" | "deltaMode">,
  pageHeight: number,
): number {
  const pixels = deltaY * ([1, LINE_PX, pageHeight][deltaMode] ?? 1);
  return Math.exp(-0.0025 * clamp(pixels, -150, 150));
}
