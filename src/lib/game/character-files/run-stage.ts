import type { LoadingStageDiagnostics } from "../loading-stage-diagnostics.ts";

export type RunStage = <T>(stage: string, work: () => T | Promise<T>) => Promise<T>;

/** Runs the steps of one load as loading stages, which a failure ends as failed or cancelled. */
export function stageRunner(
  stages: LoadingStageDiagnostics | undefined,
  signal?: AbortSignal,
): RunStage {
  return async (stage, work) => {
    const end = stages?.begin(stage);
    try {
      const result = await work();
      end?.();
      return result;
    } finally {
      end?.(signal?.aborted ? "cancelled" : "failed");
    }
  };
}
