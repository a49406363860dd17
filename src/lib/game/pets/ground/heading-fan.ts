const eitherSide = (...divisors: number[]) =>
  divisors.flatMap((divisor) => [Math.PI / divisor, -Math.PI / divisor]);

const PLAIN_FAN = [0, ...eitherSide(36, 18, 8, 4, 2)];
const FINE_FAN = [0, ...eitherSide(36, 18, 12, 6, 8, 4, 2)];

/** The turns that a pet in a tight place tries, in order. One with measured paws tries finer ones. */
export const roamingOffsets = (nativeFootprint: boolean): readonly number[] =>
  nativeFootprint ? FINE_FAN : PLAIN_FAN;
