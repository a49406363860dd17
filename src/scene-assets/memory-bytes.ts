/** A byte count as a whole number; `name` says in the error which one was unusable. */
export function wholeBytes(value: number, name: string): number {
  if (!Number.isFinite(value) || value < 0) {
    throw new TypeError(`${name} must be a finite nonnegative number`);
  }
  return Math.ceil(value);
}
