/** The two bounded waits of an actor's warm-up. Neither fails when its time runs out. */
import { abortError } from "../../../lib/abort.ts";
import {
  type CompiledProgramCapture,
  createProgramDiagnostics,
  recordProgramCompletion,
} from "../../room-files/compiled-programs.ts";
import type { GpuObservation } from "./gpu-observation.ts";

export const warmupCancelled = () => abortError("人物预热已取消");

export interface WarmupPace {
  gl: WebGL2RenderingContext;
  now(): number;
  /** Fails when the owner or the GPU context is gone. */
  check(): void;
  /** Lets the page paint, then checks. */
  pause(): Promise<void>;
}

/** Submits the compilation of the captured programs; `poll` and `wait` ask without blocking. */
export function watchPrograms(
  { gl, now, check, pause }: WarmupPace,
  completionStatus: number,
  { programs, ...capture }: CompiledProgramCapture,
) {
  if (programs.some((program) => !program)) throw warmupCancelled();
  const flushed = now();
  gl.flush();
  const stage = {
    phase: "compile-actor" as const,
    ...capture,
    programCount: programs.length,
    programs: createProgramDiagnostics(programs),
    polls: 0,
    flushCalls: 1,
    flushMs: now() - flushed,
    completionQueries: 0,
    completionQueryMs: 0,
    parallelMs: 0,
    timedOut: false,
  };
  check();
  let begun: number | undefined;
  let ready = false;

  function poll() {
    check();
    begun ??= now();
    stage.polls++;
    ready = true;
    for (const [index, program] of programs.entries()) {
      const asked = now();
      const complete: unknown = gl.getProgramParameter(program, completionStatus);
      if (typeof complete !== "boolean") throw warmupCancelled();
      stage.completionQueries++;
      stage.completionQueryMs += now() - asked;
      recordProgramCompletion(stage.programs[index], complete, now() - begun);
      ready &&= complete;
    }
    return ready;
  }

  /** The limit counts from the first poll. Answers whether every program is linked. */
  async function wait(limitMs: number, observation?: GpuObservation) {
    if (ready) return true;
    begun ??= now();
    while (!poll()) {
      stage.timedOut = now() >= begun + limitMs || observation?.remaining() === 0;
      if (stage.timedOut) break;
      await pause();
    }
    stage.parallelMs = now() - begun;
    return ready;
  }

  return { stage, poll, wait };
}

export type ProgramWatch = ReturnType<typeof watchPrograms>;

export const noFenceWait = () => ({
  /** Null while nothing was asked. */
  gpuReady: null as boolean | null,
  gpuTimedOut: false,
  gpuWaitFailed: false,
  gpuWaitMs: 0,
  gpuPolls: 0,
  gpuStatus: null as number | null,
  /** Others had spent the reveal's budget already. */
  gpuWaitSkipped: false,
});

export async function awaitFence(
  { gl, now, check, pause }: WarmupPace,
  fence: WebGLSync | null,
  limitMs: number,
  observation: GpuObservation,
) {
  const begun = now();
  const wait = { ...noFenceWait(), gpuReady: false, gpuWaitFailed: !fence };
  while (fence) {
    check();
    const status = gl.clientWaitSync(fence, 0, 0);
    check();
    wait.gpuPolls++;
    wait.gpuStatus = status;
    wait.gpuReady = status === gl.ALREADY_SIGNALED || status === gl.CONDITION_SATISFIED;
    if (status !== gl.TIMEOUT_EXPIRED) {
      wait.gpuWaitFailed = !wait.gpuReady;
      break;
    }
    if (now() >= begun + limitMs || observation.remaining() === 0) {
      wait.gpuTimedOut = true;
      wait.gpuWaitSkipped = observation.initialRemainingMs === 0;
      break;
    }
    await pause();
  }
  return { ...wait, gpuWaitMs: now() - begun };
}
