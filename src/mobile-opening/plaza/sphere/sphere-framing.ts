/** Vertical, in degrees. */
export const FIELD_OF_VIEW = 34;

/** The globe's radius in a view of this size, and how far above the middle it stands, in pixels. */
export function sphereFraming(width: number, height: number, scale: number) {
  return {
    radius: Math.max(12, Math.min(0.82 * width, 0.5 * height) * 0.5 * scale),
    lift: Math.min(16, 0.02 * height),
  };
}
