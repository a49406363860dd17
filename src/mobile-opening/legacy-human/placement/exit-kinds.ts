/** How the point in front of a target was found. A "point-fallback-exit" is never walked to. */
export const EXIT_KINDS = [
  "home-placement",
  "local-placement",
  "local-walking",
  "point-fallback-exit",
] as const;

export type ExitKind = (typeof EXIT_KINDS)[number];
