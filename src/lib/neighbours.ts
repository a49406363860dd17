/** Steps from a cell of a grid to those beside it. Searches go through them in this order. */
export const NEIGHBOURS = [
  [1, 0],
  [-1, 0],
  [0, 1],
  [0, -1],
] as const;
