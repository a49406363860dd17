import type { LoadingStageOutcome } from "../../../lib/game/loading-stage-diagnostics.ts";
import { createSerials, keepLast, tasksRequested, tenths, unnoticed } from "./presence-tasks.ts";

const words = (text: string): ReadonlySet<unknown> => new Set(text.split(/\s+/));

const STAGES = words(`resource-wait resource-cache raw-wait raw-download parse decode-queue
  preparation-yield texture-preparation neutral-bounds texture-dependencies model-digest
  actor-construction material-setup actor-materials spawn-contact gpu-warmup actor-commit
  runtime-module`);
const EDGES = words("start end reuse sample");
const SOURCES = words(`resident-cache fetch provider inflight request model raw-cache decoded-cache
  animation-cache coat-reuse promoted-buffer prefetch-buffer`);
const OUTCOMES = words("ready failed cancelled");
const METRICS = words(`wallMs bytes uploaded textures uploadMs maxUploadMs compileMs compiled ready
  timedOut rendered renderMs gpuReady gpuTimedOut gpuWaitFailed gpuWaitMs gpuPolls gpuWaitSkipped`);
const OWNER_NUMBERS = ["generation", "loadGeneration", "resourceOwner"] as const;

type Detail = Readonly<Record<string, unknown>>;

export interface StageEvent extends Detail {
  stage: string;
  edge: string;
  span?: number;
  at?: number;
  wallMs?: number;
  outcome?: LoadingStageOutcome;
}

export interface StageOwner extends Partial<Record<(typeof OWNER_NUMBERS)[number], number>> {
  root?: object;
}

type OwnerReader = () => StageOwner | undefined;
type OwnerFields = Record<string, number | null | undefined>;

/** Called as it is, it is a loader's `onLoadingStage`. */
export interface StageObserver {
  (event: StageEvent): void;
  /** Only the first call of what it answers counts. */
  begin(stage: string, detail?: Detail): (outcome?: LoadingStageOutcome, value?: Detail) => void;
  sample(stage: string, value?: Detail): void;
}

export interface LoadingDiagnosticsOptions {
  viewport: HTMLElement;
  getOwner?: OwnerReader;
  datasetKey?: string;
  now?(): number;
  limit?: number;
}

const isKnownFact = ([name, value]: [string, unknown]) =>
  (name === "source" && SOURCES.has(value)) ||
  (name === "outcome" && OUTCOMES.has(value)) ||
  (METRICS.has(name) && (typeof value === "boolean" || Number.isFinite(value)));

function dropOldest(map: Map<unknown, unknown>, limit: number): boolean {
  return map.size > limit && map.delete(map.keys().next().value);
}

const noYields = () => ({
  count: 0,
  totalWallMs: 0,
  maxWallMs: 0,
  ready: 0,
  failed: 0,
  cancelled: 0,
  ownerChanged: 0,
});

/** A loader yields hundreds of times, so its yields are summed, and the rows keep the other stages. */
function createTrace(limit: number, publish: (json: string) => void) {
  const events: Detail[] = [];
  const yields = new Map<string, ReturnType<typeof noYields>>();
  let droppedEvents = 0;
  let droppedYieldGroups = 0;
  return {
    addYield(group: Detail, { wallMs = 0, outcome }: StageEvent, ownerChanged: boolean) {
      const key = JSON.stringify(group);
      const sum = yields.get(key) ?? { ...group, ...noYields() };
      yields.set(key, sum);
      if (dropOldest(yields, limit)) droppedYieldGroups++;
      sum.count++;
      sum.totalWallMs = tenths(sum.totalWallMs + wallMs);
      sum.maxWallMs = Math.max(sum.maxWallMs, wallMs);
      if (outcome && OUTCOMES.has(outcome)) sum[outcome]++;
      if (ownerChanged) sum.ownerChanged++;
    },
    addRow(row: Detail) {
      if (keepLast(events, row, limit)) droppedEvents++;
      const scope = "overlapping-stage-wall-time-not-gpu-presentation";
      const yieldAggregates = [...yields.values()];
      publish(
        JSON.stringify({ scope, droppedEvents, droppedYieldGroups, yieldAggregates, events }),
      );
    },
  };
}

/** Shows on the page where an actor's loading time goes. There is none without `?presenceTasks`. */
export function createPresenceLoadingDiagnostics({
  viewport,
  getOwner = () => undefined,
  datasetKey = "presenceLoadingStages",
  now = () => performance.now(),
  limit = 128,
}: LoadingDiagnosticsOptions) {
  if (!tasksRequested(viewport)) return undefined;
  const serialOf = createSerials();
  const trace = createTrace(limit, (json) => {
    viewport.dataset[datasetKey] = json;
  });
  /** The loaders count their spans upwards. */
  let lastSpan = 0;

  function ownerFields(owner: StageOwner = {}): OwnerFields {
    const known = OWNER_NUMBERS.filter((name) => Number.isFinite(owner[name]));
    const fields = Object.fromEntries(known.map((name) => [name, owner[name]]));
    return owner.root ? { ...fields, root: serialOf(owner.root) } : fields;
  }

  function observer(kind: string, provider = getOwner): StageObserver {
    const open = new Map<number | undefined, OwnerFields>();

    function record(event: StageEvent) {
      const { stage, edge, span, at = now() } = event;
      if (!STAGES.has(stage) || !EDGES.has(edge)) return;
      const present = ownerFields(provider());
      if (edge === "start" && Number.isFinite(span)) dropOldest(open.set(span, present), limit);
      const first = open.get(span);
      if (edge === "end") open.delete(span);
      const owner = first ?? present;
      const ownerChanged = first && JSON.stringify(first) !== JSON.stringify(present);
      if (stage === "preparation-yield") {
        if (edge === "end") trace.addYield({ kind, stage, ...owner }, event, ownerChanged === true);
        return;
      }
      const facts = Object.fromEntries(Object.entries(event).filter(isKnownFact));
      trace.addRow({ at: tenths(at), kind, stage, edge, ...owner, span, ownerChanged, ...facts });
    }

    const emit = (event: StageEvent) => unnoticed(() => record(event));
    return Object.assign(emit, {
      begin(stage: string, detail: Detail = {}) {
        const span = --lastSpan;
        const begun = now();
        let ended = false;
        emit({ ...detail, stage, edge: "start", span, at: begun });
        return (outcome: LoadingStageOutcome = "ready", value: Detail = {}) => {
          if (ended) return;
          ended = true;
          const wallMs = Math.max(0, now() - begun);
          emit({ ...detail, ...value, stage, edge: "end", span, wallMs, outcome });
        };
      },
      sample: (stage: string, value: Detail = {}) => emit({ ...value, stage, edge: "sample" }),
    });
  }

  return { observer };
}
