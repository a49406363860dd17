import type { Material, WebGLRenderer } from "three";
import { abortError } from "../../lib/abort.ts";

export interface CompiledProgramCapture {
  /** "renderer" when the programs of the compiled materials alone could not be told apart. */
  scope: "compiled-materials" | "renderer";
  fallbackReason:
    | "compile-materials-unavailable"
    | "material-properties-unavailable"
    | "material-programs-unavailable"
    | "material-properties-unreadable"
    | null;
  materialCount: number | null;
  programs: WebGLProgram[];
}

/** What completion queries said about one program; holds no handle and no source. */
export interface ProgramDiagnostic {
  id: string | null;
  queries: number;
  pendingQueries: number;
  firstComplete: boolean | null;
  lastComplete: boolean | null;
  /** Milliseconds from the start of the observation to the first complete answer. */
  firstReadyMs: number | null;
}

type Variants = Map<string, { program: WebGLProgram }>;
type ProgramOwner = Pick<WebGLRenderer, "info"> & Partial<Pick<WebGLRenderer, "properties">>;

/**
 * The native programs of exactly the compiled materials, with every variant of each. Take them
 * before any wait, since the renderer may replace its records afterwards.
 */
export function captureCompiledPrograms(
  renderer: ProgramOwner,
  materials: unknown,
): CompiledProgramCapture {
  const fallback = (
    fallbackReason: CompiledProgramCapture["fallbackReason"],
  ): CompiledProgramCapture => {
    const known = (renderer.info?.programs ?? []) as unknown as { program: WebGLProgram }[];
    const programs = [...new Set(known.map(({ program }) => program))];
    return { scope: "renderer", fallbackReason, materialCount: null, programs };
  };
  if (!(materials instanceof Set)) return fallback("compile-materials-unavailable");
  const { properties } = renderer;
  if (typeof properties?.get !== "function") return fallback("material-properties-unavailable");
  const programs = new Set<WebGLProgram>();
  try {
    for (const material of materials as Set<Material>) {
      const variants = (properties.get(material) as { programs?: Variants }).programs;
      if (!variants?.size) return fallback("material-programs-unavailable");
      for (const { program } of variants.values()) programs.add(program);
    }
  } catch {
    return fallback("material-properties-unreadable");
  }
  return {
    scope: "compiled-materials",
    fallbackReason: null,
    materialCount: materials.size,
    programs: [...programs],
  };
}

const programIds = new WeakMap<object, string>();
let lastProgramId = 0;

/** One id for each program and page, so that its rows of several stages can be matched. */
function programId(program: unknown): string | null {
  if (!(program instanceof Object)) return null;
  const id = programIds.get(program) ?? `program-${++lastProgramId}`;
  programIds.set(program, id);
  return id;
}

export function createProgramDiagnostics(programs: readonly unknown[]): ProgramDiagnostic[] {
  return programs.map((program) => ({
    id: programId(program),
    queries: 0,
    pendingQueries: 0,
    firstComplete: null,
    lastComplete: null,
    firstReadyMs: null,
  }));
}

/** Counts one completion query, `elapsed` milliseconds after the observation began. */
export function recordProgramCompletion(
  row: ProgramDiagnostic,
  complete: boolean,
  elapsed: number,
): void {
  row.queries++;
  row.firstComplete ??= complete;
  row.lastComplete = complete;
  if (complete) row.firstReadyMs ??= elapsed;
  else row.pendingQueries++;
}

export interface ProgramStageReport extends Omit<CompiledProgramCapture, "programs"> {
  phase: "compile-upload" | "compile-display" | "compile-actor";
  programCount: number;
  programs: ProgramDiagnostic[];
  polls: number;
  flushCalls: number;
  flushMs: number;
  validationQueries: number;
  isProgramQueries: 0;
  isProgramMs: 0;
  completionQueries: number;
  completionQueryMs: number;
  parallelMs: number;
  /** Some program was still compiling when the budget was spent. */
  timedOut: boolean;
}

export interface ProgramObserver {
  gl: WebGLRenderingContext | WebGL2RenderingContext;
  completionStatus: number;
  budgetMs: number;
  /** Fails when the GPU context or the owner is gone. */
  check: () => void;
  pause: () => Promise<void>;
  now: () => number;
}

/**
 * Submits the stage's work once all handles are known to be valid, then asks without blocking until
 * every program is linked or the budget is spent.
 */
export async function observePrograms(
  { gl, completionStatus, budgetMs, check, pause, now }: ProgramObserver,
  phase: ProgramStageReport["phase"],
  { programs, ...capture }: CompiledProgramCapture,
  submit?: (validate: () => void) => Promise<void>,
): Promise<ProgramStageReport> {
  const stage: ProgramStageReport = {
    phase,
    ...capture,
    programCount: programs.length,
    programs: createProgramDiagnostics(programs),
    polls: 0,
    flushCalls: 0,
    flushMs: 0,
    validationQueries: 0,
    isProgramQueries: 0,
    isProgramMs: 0,
    completionQueries: 0,
    completionQueryMs: 0,
    parallelMs: 0,
    timedOut: false,
  };
  const isComplete = (program: WebGLProgram | undefined): boolean => {
    check();
    const answer: unknown = program && gl.getProgramParameter(program, completionStatus);
    check();
    if (typeof answer !== "boolean") throw abortError("房间预热程序已失效");
    return answer;
  };
  const validate = () => {
    stage.validationQueries += programs.length;
    programs.forEach(isComplete);
  };
  const poll = (begun: number) => {
    stage.polls++;
    return programs.map((program, index) => {
      const asked = now();
      const complete = isComplete(program);
      stage.completionQueries++;
      stage.completionQueryMs += now() - asked;
      recordProgramCompletion(stage.programs[index]!, complete, now() - begun);
      return complete;
    });
  };

  check();
  const flushed = now();
  gl.flush();
  stage.flushCalls++;
  stage.flushMs = now() - flushed;
  validate();
  await submit?.(validate);
  check();
  const begun = now();
  while (!poll(begun).every(Boolean)) {
    stage.timedOut = now() >= begun + budgetMs;
    if (stage.timedOut) break;
    await pause();
  }
  stage.parallelMs = now() - begun;
  return stage;
}
