import type { Host } from "../host/host.ts";
import { createSerials, keepLast, tenths } from "./presence-tasks.ts";

const KEPT_RECORDS = 64;

export type StartupTrace = (phase: string, detail?: object) => void;

/** Notes each step of a host's start-ups, with who owned the host at that moment. */
export function createStartupTrace(
  getHost: () => Pick<Host, "options" | "status" | "startup" | "resident">,
): StartupTrace {
  const records: object[] = [];
  const serialOf = createSerials();
  return (phase, detail) => {
    const { options, status, startup, resident } = getHost();
    const context = options.getContext();
    const record = {
      at: tenths(performance.now()),
      phase,
      generation: startup.generation,
      loadGeneration: context.loadGeneration,
      root: serialOf(context.root),
      attached: serialOf(resident?.stage.root),
      pending: serialOf(startup.pending),
      blocked: context.blocked,
      admissionBlocked: context.presenceBlocked,
      preparing: context.presencePreparing,
      humanTask: startup.running?.token ?? null,
      wrapperTask: startup.joinable?.generation ?? null,
      ...detail,
    };
    keepLast(records, record, KEPT_RECORDS);
    status.json("presenceStartupTasks", records);
  };
}
