/** `value` held between `min` and `max`; NaN stays NaN. */
export function clamp(value: number, min: number, max: number): number {
  return Math.min(max, Math.max(min, value));
}

/** `value` if it is a finite number, else `fallback`. */
export function finiteOr(value: unknown, fallback: number): number {
  return Number.isFinite(value) ? (value as number) : fallback;
}

export type Triple = [x: number, y: number, z: number];

/** Whether `value` is a list of three finite numbers. */
export function isTriple(value: unknown): value is Triple {
  return Array.isArray(value) && value.length === 3 && value.every(Number.isFinite);
}
