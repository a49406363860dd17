/** Steps of the plastic ratio: a two-dimensional sequence that stays even at any length. */
export const STEP_A = 0.7548776662466927;
export const STEP_B = 0.5698402909980532;

/** Mixes a number into 32 well-spread bits. */
export function scramble(value: number): number {
  let x = (value + 0x9e3779b9) | 0;
  x = Math.imul(x ^ (x >>> 16), 0x21f0aaad);
  x = Math.imul(x ^ (x >>> 15), 0x735a2d97);
  return (x ^ (x >>> 15)) >>> 0;
}

/** A number in 0..1 that belongs to a lumel and a purpose; the same in every run. */
export function share(lumel: number, purpose: number): number {
  return scramble(Math.imul(lumel, 0x9e3779b1) ^ Math.imul(purpose, 0x85ebca6b)) / 4294967296;
}

export function fraction(value: number): number {
  return value - Math.floor(value);
}
