/** Between two notices, px. */
const GAP = 8;

/** Without a room, its sentence and button stand in its place and not in the stack. */
const IN_ROOMS_PLACE = '#viewport[aria-busy="false"]:not([data-load-state="ready"]) > *';

/**
 * Stacks what floats above the clock, from the lowest up: each learns through `--raise` how high those
 * below it reach, and through `--height` its own height. They lie in different parts of the page and come
 * and go by themselves.
 */
export function stackNotices(notices: readonly HTMLElement[]): void {
  function arrange() {
    let raise = 0;
    // All are measured before one is moved: a height read in between would lay the page out again.
    const heights = notices.map(({ offsetHeight }) => offsetHeight);
    for (const [at, notice] of notices.entries()) {
      notice.style.setProperty("--raise", `${raise}px`);
      notice.style.setProperty("--height", `${heights[at]}px`);
      if (heights[at] > 0 && !notice.matches(IN_ROOMS_PLACE)) raise += heights[at] + GAP;
    }
  }
  const sizes = new ResizeObserver(arrange);
  for (const notice of notices) sizes.observe(notice);
}
