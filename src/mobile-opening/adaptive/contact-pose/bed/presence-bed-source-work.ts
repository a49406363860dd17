/** How much measuring the search for a seat on a bed's edge may do. */
import { abortError } from "../../../../lib/abort.ts";
import { SITTING_GAP } from "./bed-skin.ts";

export interface BedSourceWorkOptions {
  samples: number;
  /** On the clock `now`; milliseconds. */
  deadline?: number;
  now?(): number;
  current?(): boolean;
}

export type BedSourceWork = ReturnType<typeof createBedSourceWork>;

/** The samples and the time that all proposals for one bed share. */
export function createBedSourceWork({
  samples,
  deadline = Infinity,
  now = () => performance.now(),
  current = () => true,
}: BedSourceWorkOptions) {
  const allowed = Math.max(0, Math.floor(samples) || 0);
  let used = 0;
  /** Whether there is time left. */
  function check(): boolean {
    if (!current()) throw abortError("Bed source preparation owner changed");
    return now() < deadline;
  }
  return Object.freeze({
    check,
    take(): boolean {
      if (!check() || used >= allowed) return false;
      used++;
      return true;
    },
    get remaining() {
      return allowed - used;
    },
    get used() {
      return used;
    },
  });
}

/** One measurement of one place on the edge. */
export interface BedSourceRow {
  sourceOwner?: unknown;
  sourceEpoch?: number;
  /** The place had just been moved over the bedding. */
  continuationProjection?: boolean;
  minGap: number;
}

const stop = (reason: string) => ({ continue: false, reason });

/** Beyond its allocation, a place is measured again only while it comes nearer to resting. */
export function inspectBedSourceContinuation(
  history: readonly BedSourceRow[],
  { baseSamples = 6, maxSamples = 16 } = {},
): { continue: boolean; reason: string; residuals?: number[] } {
  if (history.length < baseSamples) return { continue: true, reason: "original-source-allocation" };
  if (history.length >= maxSamples) return stop("source-continuation-ceiling");
  const last = history.at(-1);
  if (!last?.sourceOwner) return stop("source-owner-unavailable");
  if (history.at(-2)?.sourceOwner !== last.sourceOwner) return stop("source-owner-changed");
  const isOther = ({ sourceOwner, sourceEpoch = 0 }: BedSourceRow) =>
    sourceOwner !== last.sourceOwner || sourceEpoch !== (last.sourceEpoch ?? 0);
  const tail = history.slice(history.findLastIndex(isOther) + 1);
  if (tail.length < 3) {
    return last.continuationProjection
      ? { continue: true, reason: "native-projection-current-source-measurement" }
      : stop("source-owner-or-domain-changed");
  }
  const residuals = tail.slice(-3).map(({ minGap }) => Math.abs(SITTING_GAP - minGap));
  if (!residuals.every(Number.isFinite)) return stop("source-residual-invalid");
  return residuals[2] < residuals[1] && residuals[1] < residuals[0]
    ? { continue: true, reason: "current-source-residual-descending", residuals }
    : { ...stop("current-source-stagnant-or-oscillating"), residuals };
}
