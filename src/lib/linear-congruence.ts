/** Numbers from 0 to below 1 that are the same at every start: for scenery, never for chance. */
export function linearCongruence(seed: number): () => number {
  let state = seed;
  return () => {
    state = (Math.imul(state, 1664525) + 1013904223) >>> 0;
    return state / 2 ** 32;
  };
}
