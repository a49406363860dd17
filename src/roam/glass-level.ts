/** Frosted glass costs drawing time: the root's `data-zul-glass` tells the styles how much to use. */
import { onPageEvent } from "../lib/page-events.ts";

export type GlassLevel = "full" | "light";

export interface Cadence {
  fps: number;
  /** The 95th percentile of the time between frames. */
  p95Ms: number;
  /** Milliseconds on the page's monotonic clock. */
  at: number;
  targetFps?: number;
  source?: string;
  /** False when the report covers too few frames to count. */
  active?: boolean;
}

/** How long frames must be slow, or fast, without a break before the level follows. */
const PATIENCE_MS = { slow: 3000, fast: 20_000 };
const MAX_GAP_MS = 5000;
const REPORT_EVERY_MS = 900;
const ATTRIBUTE = "data-zul-glass";

function paceOf(fps: number, p95Ms: number, targetFps: number) {
  const frameMs = 1000 / targetFps;
  if (fps < 0.9 * targetFps || p95Ms > 1.5 * frameMs) return "slow";
  return fps >= 0.96 * targetFps && p95Ms < 1.15 * frameMs ? "fast" : undefined;
}

export function createGlassLevelSampler(initial: GlassLevel = "light", best: GlassLevel = "full") {
  const bestLevel = best === "light" ? "light" : "full";
  let level: GlassLevel = initial === "light" ? "light" : bestLevel;
  let last: { series: string; at: number } | undefined;
  let run: { pace: "slow" | "fast"; ms: number } | undefined;

  function reset() {
    last = run = undefined;
  }

  function count({ fps, p95Ms, at, targetFps = 60, source = "renderer", active }: Cadence) {
    const sound = [fps, p95Ms, at].every(Number.isFinite) && fps > 0 && p95Ms > 0;
    if (active === false || !sound || (targetFps !== 30 && targetFps !== 60)) return reset();
    const series = `${source}:${targetFps}`;
    const ms = last?.series === series ? at - last.at : 0;
    last = { series, at };
    const pace = ms > 0 && ms <= MAX_GAP_MS ? paceOf(fps, p95Ms, targetFps) : undefined;
    run = pace && { pace, ms: ms + (run?.pace === pace ? run.ms : 0) };
    if (run && run.ms >= PATIENCE_MS[run.pace]) level = run.pace === "slow" ? "light" : bestLevel;
  }

  return {
    reset,
    level: () => level,
    sample(cadence: Cadence): GlassLevel {
      count(cadence);
      return level;
    },
  };
}

/** "flat" where blur is impossible or unwanted; with `adaptive`, "light" while frames are slow. */
export function installGlassLevel(
  document: Document,
  window: Window & typeof globalThis,
  { adaptive = false } = {},
): () => void {
  const root = document.documentElement;
  if (root.hasAttribute(ATTRIBUTE)) return () => {};
  const life = new AbortController();
  const { signal } = life;
  const solid = window.matchMedia("(prefers-reduced-transparency: reduce)");
  const blurs = ["backdrop-filter", "-webkit-backdrop-filter"].some((property) =>
    window.CSS?.supports(property, "blur(1px)"),
  );
  const sampler = createGlassLevelSampler("full", "full");
  let heardAt = -Infinity;

  const apply = () => {
    const level = blurs && !solid.matches ? sampler.level() : "flat";
    if (root.getAttribute(ATTRIBUTE) !== level) root.setAttribute(ATTRIBUTE, level);
  };
  const hear = (report: object) => {
    const at = window.performance.now();
    if (document.hidden || at - heardAt < REPORT_EVERY_MS) return;
    heardAt = at;
    sampler.sample({ ...report, at } as Cadence);
    apply();
  };
  const startOver = () => {
    sampler.reset();
    heardAt = -Infinity;
  };

  solid.addEventListener("change", apply, { signal });
  if (adaptive) onPageEvent("marquil:render-cadence", hear, { signal, target: window });
  document.addEventListener("visibilitychange", startOver, { signal });
  apply();
  return () => {
    life.abort();
    root.removeAttribute(ATTRIBUTE);
  };
}
