const CHANNEL_PHASES = {
  entry:
    "metadata queued running retrying model decode lighting render presence ready degraded error deferred preparing cancelled",
  room: "restore-start restore-settled scene-read-start scene-read-settled pins-start pins-settled retained-root raw-start raw-settled identity-start identity-settled normalize-start normalize-settled parse-start parse-settled atlas-start atlas-settled warmup-start warmup-settled attach-start attach-settled presence-dependencies-start presence-dependencies-settled presence-module-start presence-module-settled presence-admitted load-error load-finished",
  lighting:
    "start skipped pair-start pair-settled render-start render-settled presenter-settled ready not-ready error cancelled",
  gpu: "compile-upload upload-textures upload compile-display ready",
} as const;

type Words<Text extends string> = Text extends `${infer First} ${infer Rest}`
  ? First | Words<Rest>
  : Text;

export type RevealChannel = keyof typeof CHANNEL_PHASES;
export type RevealPhase<C extends RevealChannel> = Words<(typeof CHANNEL_PHASES)[C]>;

const MARK_FIELDS = {
  "preparation-settled": "preparationSettledAt",
  "accepted-frame-submitted": "acceptedFrameSubmittedAt",
  "canvas-unhidden": "canvasUnhiddenAt",
  "loading-cover-hidden": "loadingCoverHiddenAt",
} as const;

export type RevealMark = keyof typeof MARK_FIELDS;

interface VisibilityRecord {
  event: "initial" | "visibilitychange" | "pagehide";
  at: number;
  visibilityState: string;
  hidden: boolean;
  persisted?: boolean;
}

type LoadRecord = {
  generation: number;
  /** Stages are boundaries; their channels overlap and must not be summed. */
  loadStageScope: "phase-boundaries-not-exclusive-costs";
  loadStages: { channel: RevealChannel; phase: string; at: number }[];
  loadStageDropped: number;
  loadStartedAt: number;
  acceptedFrame: number | null;
} & Record<(typeof MARK_FIELDS)[RevealMark], number | null>;

/** Times are milliseconds of the page's monotonic clock. */
export interface RevealTimingSnapshot extends LoadRecord {
  clock: "performance.now";
  timeOrigin: number | null;
  scope: "cpu-observed-render-submission-and-dom-mutation-not-gpu-presentation";
  visibilityState: string;
  hidden: boolean;
  visibilityHistory: VisibilityRecord[];
}

export interface OpeningRevealDiagnostics {
  begin(generation: number): void;
  stage<C extends RevealChannel>(generation: number, channel: C, phase: RevealPhase<C>): void;
  mark(generation: number, phase: RevealMark, details?: { frame?: number }): void;
  snapshot(generation: number): RevealTimingSnapshot | null;
  refresh(generation: number): void;
  dispose(): void;
}

export interface RevealDiagnosticsOptions {
  enabled?: boolean;
  document: Document;
  /** Sends `pagehide`. */
  events: EventTarget;
  now?: () => number;
  timeOrigin?: number | null;
  onChange?: (generation: number, snapshot: RevealTimingSnapshot) => void;
}

const MAX_STAGES = 96;
const MAX_VISIBILITY_RECORDS = 16;

/** Null unless enabled, so that an ordinary start pays nothing. No failure in here reaches the load. */
export function createOpeningRevealDiagnostics({
  enabled = false,
  document,
  events,
  now = () => performance.now(),
  timeOrigin = null,
  onChange,
}: RevealDiagnosticsOptions): OpeningRevealDiagnostics | null {
  if (!enabled) return null;
  let active: LoadRecord | null = null;
  let disposed = false;
  const lastPhases = new Map<string, string>();
  const visibilityHistory: VisibilityRecord[] = [];

  const visibility = () => ({
    visibilityState: document.visibilityState || (document.hidden ? "hidden" : "visible"),
    hidden: document.hidden,
  });

  const snapshot = (generation: number): RevealTimingSnapshot | null => {
    if (active?.generation !== generation) return null;
    return {
      clock: "performance.now",
      timeOrigin,
      scope: "cpu-observed-render-submission-and-dom-mutation-not-gpu-presentation",
      ...active,
      loadStages: active.loadStages.map((stage) => ({ ...stage })),
      ...visibility(),
      visibilityHistory: visibilityHistory.map((record) => ({ ...record })),
    };
  };
  const refresh = (generation: number) => {
    const current = disposed ? null : snapshot(generation);
    if (!current) return;
    try {
      onChange?.(generation, current);
    } catch {
      // Whoever shows the timing must not change who owns the reveal.
    }
  };

  const noteVisibility = (event: VisibilityRecord["event"], persisted?: boolean) => {
    const record = { event, at: now(), ...visibility() };
    visibilityHistory.push(persisted === undefined ? record : { ...record, persisted });
    if (visibilityHistory.length > MAX_VISIBILITY_RECORDS) visibilityHistory.shift();
    if (active) refresh(active.generation);
  };
  const onVisibility = () => noteVisibility("visibilitychange");
  const onPageHide = (event: Event) =>
    noteVisibility("pagehide", (event as PageTransitionEvent).persisted === true);

  noteVisibility("initial");
  document.addEventListener("visibilitychange", onVisibility);
  events.addEventListener("pagehide", onPageHide);

  const accepts = (channel: RevealChannel, phase: string) =>
    lastPhases.get(channel) !== phase &&
    Object.hasOwn(CHANNEL_PHASES, channel) &&
    CHANNEL_PHASES[channel].split(" ").includes(phase);

  return {
    begin(generation) {
      if (disposed) return;
      lastPhases.clear();
      active = {
        generation,
        loadStageScope: "phase-boundaries-not-exclusive-costs",
        loadStages: [],
        loadStageDropped: 0,
        loadStartedAt: now(),
        preparationSettledAt: null,
        acceptedFrameSubmittedAt: null,
        canvasUnhiddenAt: null,
        loadingCoverHiddenAt: null,
        acceptedFrame: null,
      };
      refresh(generation);
    },
    stage(generation, channel, phase) {
      if (disposed || active?.generation !== generation || !accepts(channel, phase)) return;
      const at = now();
      if (!Number.isFinite(at)) return;
      lastPhases.set(channel, phase);
      active.loadStages.push({ channel, phase, at });
      if (active.loadStages.length > MAX_STAGES) {
        active.loadStages.shift();
        active.loadStageDropped += 1;
      }
      refresh(generation);
    },
    mark(generation, phase, { frame } = {}) {
      if (disposed || active?.generation !== generation || !Object.hasOwn(MARK_FIELDS, phase)) {
        return;
      }
      active[MARK_FIELDS[phase]] = now();
      if (phase === "accepted-frame-submitted" && Number.isFinite(frame)) {
        active.acceptedFrame = frame as number;
      }
      refresh(generation);
    },
    snapshot,
    refresh,
    dispose() {
      disposed = true;
      active = null;
      visibilityHistory.length = 0;
      document.removeEventListener("visibilitychange", onVisibility);
      events.removeEventListener("pagehide", onPageHide);
    },
  };
}
