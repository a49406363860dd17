export type LoadingStageOutcome = "ready" | "failed" | "cancelled";

/** What a loader adds to a report, such as where bytes came from and how many they were. */
export type LoadingStageDetail = Readonly<Record<string, unknown>>;

export interface LoadingStageEvent extends LoadingStageDetail {
  stage: string;
  edge: "start" | "end" | "reuse";
  /** Pairs a start with its end. */
  span?: number;
  /** The clock's reading, in milliseconds. */
  at: number;
  wallMs?: number;
  outcome?: LoadingStageOutcome;
  source?: string;
  bytes?: number;
}

export type LoadingStageObserver = (event: LoadingStageEvent) => void;

/** Only its first call counts, so clean-up code may call it whatever happened before. */
export type EndLoadingStage = (outcome?: LoadingStageOutcome, end?: LoadingStageDetail) => void;

export interface LoadingStageDiagnostics {
  begin(stage: string, detail?: LoadingStageDetail): EndLoadingStage;
  reuse(stage: string, source: string, bytes?: number): void;
}

/** One sequence for all reporters, so that the spans of one trace never collide. */
let lastSpan = 0;

/** A reporter of the stages of a load, or none without an observer. Reporting never fails a load. */
export function createLoadingStageDiagnostics(
  observer: LoadingStageObserver | null | undefined,
  now: () => number = () => performance.now(),
): LoadingStageDiagnostics | undefined {
  if (typeof observer !== "function") return undefined;
  const readClock = () => {
    try {
      return now();
    } catch {
      return 0;
    }
  };
  const report = (event: LoadingStageEvent) => {
    try {
      observer(event);
    } catch {}
  };
  return {
    begin(stage, detail = {}) {
      const span = ++lastSpan;
      const started = readClock();
      let ended = false;
      report({ stage, edge: "start", span, at: started, ...detail });
      return (outcome = "ready", end = {}) => {
        if (ended) return;
        ended = true;
        const at = readClock();
        const wallMs = Math.max(0, at - started);
        report({ stage, edge: "end", span, at, wallMs, outcome, ...detail, ...end });
      };
    },
    reuse: (stage, source, bytes) =>
      report({ stage, edge: "reuse", at: readClock(), source, bytes }),
  };
}
