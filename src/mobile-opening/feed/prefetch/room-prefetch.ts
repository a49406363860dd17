import { abortError, isAbortError } from "../../../lib/abort.ts";
import { MIB } from "../../../lib/bytes.ts";
import type { SceneResult } from "../../room-files/scene-result.ts";
import type { RoomEntry } from "../plaza-rooms.ts";
import {
  createPrefetchRunner,
  type PrefetchBudget,
  type PrefetchJob,
  type PrefetchJobOptions,
  type PrefetchStage,
  remainingBytes,
  sceneArtifact,
} from "./prefetch-job.ts";
import {
  MAX_ROOMS,
  type PrefetchPolicy,
  prefetchSource,
  roomPrefetchPolicy,
} from "./prefetch-policy.ts";

export {
  initialLightingState,
  type PrefetchPolicy,
  roomPrefetchPolicy,
  upcomingRooms,
} from "./prefetch-policy.ts";

const MAX_WINDOW_BYTES = 48 * MIB;
const QUIET_MS = 650;

export type RoomPrefetchState = {
  /** The room being prepared. */
  active: string | null;
  promoted: boolean;
  stage: PrefetchStage | null;
  paused: boolean;
  queued: string[];
  completed: string[];
  /** The scene is warm, an optional step is not. */
  partial: string[];
  skipped: string[];
  failed: string[];
  downloadedBytes: number;
  cachedBytes: number;
  budgetBytes: number;
};

type Outcomes = Pick<RoomPrefetchState, "completed" | "partial" | "skipped" | "failed">;

export type RoomPrefetchOptions = PrefetchJobOptions & {
  /** Whether the visitor is idle. */
  canRun?: () => boolean;
  onState?: (state: RoomPrefetchState) => void;
  /** Calm before each job and after each activity, milliseconds. */
  delayMs?: number;
  setTimer?: (callback: () => void, ms: number) => unknown;
  clearTimer?: (timer: never) => void;
};

const noOutcomes = (): Outcomes => ({ completed: [], partial: [], skipped: [], failed: [] });

function createJob(
  room: RoomEntry,
  rank: number,
  position: number,
  budget: PrefetchBudget,
): PrefetchJob {
  return {
    room,
    rank,
    position,
    budget,
    abort: new AbortController(),
    promoted: false,
    stage: "lookup",
    sceneReady: false,
    partial: false,
    overBudget: false,
  };
}

/**
 * Downloads the files of the rooms that come next while the visitor is idle: compressed public bytes
 * only, one job and one request at a time. The foreground load reads the scene again and takes over
 * what is here.
 */
export function createRoomPrefetch({
  canRun = () => true,
  onState,
  delayMs = QUIET_MS,
  setTimer = setTimeout,
  clearTimer = clearTimeout as (timer: never) => void,
  ...jobOptions
}: RoomPrefetchOptions) {
  let queue: PrefetchJob[] = [];
  let active: PrefetchJob | null = null;
  /** Jobs that ended well: their cast bytes stay held until the next window. */
  const retained = new Set<PrefetchJob>();
  const sleepers = new Set<() => void>();
  let outcomes = noOutcomes();
  let budget: PrefetchBudget | null = null;
  let signature: string | null = null;
  let focusedId: string | null = null;
  let debounce: { timer: unknown } | null = null;
  let quiet: { timer: unknown } | null = null;
  let paused = false;
  let disposed = false;

  const snapshot = (): RoomPrefetchState => ({
    active: active?.room.id ?? null,
    promoted: active?.promoted ?? false,
    stage: active?.stage ?? null,
    paused,
    queued: queue.map((job) => job.room.id),
    completed: [...outcomes.completed],
    partial: [...outcomes.partial],
    skipped: [...outcomes.skipped],
    failed: [...outcomes.failed],
    downloadedBytes: budget?.bytes ?? 0,
    cachedBytes: budget?.cached ?? 0,
    budgetBytes: budget?.max ?? 0,
  });
  const publish = () => onState?.(snapshot());
  const isIdle = () => !paused && !quiet && canRun();
  const isCancelled = (job: PrefetchJob) => disposed || job.abort.signal.aborted;

  const prepare = createPrefetchRunner(jobOptions, {
    isLive: (job) => active === job && !isCancelled(job),
    isWanted: (job) => !isCancelled(job) && !job.promoted && (active === job || retained.has(job)),
    waitForIdle,
    changed: publish,
    stopWindow() {
      queue = [];
    },
  });

  function stopTimers(): void {
    if (debounce) clearTimer(debounce.timer as never);
    if (quiet) clearTimer(quiet.timer as never);
    debounce = null;
    quiet = null;
  }

  function wake(): void {
    for (const resolve of [...sleepers]) resolve();
  }

  function armDebounce(): void {
    if (disposed || paused || quiet || debounce || active || queue.length === 0) return;
    const timer = setTimer(() => {
      debounce = null;
      pump();
    }, delayMs);
    debounce = { timer };
  }

  /** Every activity of the visitor is followed by at least one such interval without work. */
  function startQuiet(): void {
    if (disposed || paused || quiet) return;
    if (debounce) clearTimer(debounce.timer as never);
    debounce = null;
    const timer = setTimer(() => {
      quiet = null;
      wake();
      pump();
    }, delayMs);
    quiet = { timer };
  }

  function sleep({ abort }: PrefetchJob): Promise<void> {
    return new Promise((resolve) => {
      const end = () => {
        sleepers.delete(end);
        abort.signal.removeEventListener("abort", end);
        resolve();
      };
      sleepers.add(end);
      abort.signal.addEventListener("abort", end);
    });
  }

  async function waitForIdle(job: PrefetchJob): Promise<boolean> {
    for (;;) {
      if (isCancelled(job) || active !== job) throw abortError();
      if (job.promoted) return false;
      if (isIdle()) return true;
      startQuiet();
      await sleep(job);
    }
  }

  function releaseRetained(): void {
    const jobs = [...retained];
    retained.clear();
    for (const job of jobs) job.abort.abort(abortError());
  }

  function endQueue(jobs: PrefetchJob[]): void {
    for (const job of jobs) outcomes[job.sceneReady ? "partial" : "skipped"].push(job.room.id);
    queue = queue.filter((job) => !jobs.includes(job));
    publish();
  }

  /** Whether the second room's files might push the first one's out of the storage. */
  function lacksCapacity(job: PrefetchJob): boolean {
    if (job.rank === 0 || job.sceneReady) return false;
    const capacity = jobOptions.assets.diagnostics?.().capacityBytes;
    const needed = job.budget.protectedSceneBytes + remainingBytes(job.budget);
    return typeof capacity === "number" && Number.isFinite(capacity) && capacity < needed;
  }

  function pump(): void {
    if (disposed || debounce || active || queue.length === 0) return;
    if (!isIdle()) {
      startQuiet();
      return;
    }
    if (budget && remainingBytes(budget) === 0) endQueue(queue);
    else if (lacksCapacity(queue[0]!)) endQueue(queue.filter((job) => !job.sceneReady));
    const job = queue.shift();
    if (job) void run(job);
  }

  async function run(job: PrefetchJob): Promise<void> {
    active = job;
    publish();
    try {
      const outcome = await prepare(job);
      if (active !== job || isCancelled(job) || job.budget !== budget) return;
      if (outcome === "deferred") queue.push(job);
      else outcomes[!outcome ? "skipped" : job.partial ? "partial" : "completed"].push(job.room.id);
      if (outcome && !job.promoted) retained.add(job);
    } catch (error) {
      if (active !== job || job.budget !== budget) return;
      if (job.overBudget) outcomes[job.sceneReady ? "partial" : "skipped"].push(job.room.id);
      else if (!job.abort.signal.aborted && !isAbortError(error)) outcomes.failed.push(job.room.id);
    } finally {
      if (!retained.has(job)) job.abort.abort(abortError());
      if (active === job) {
        active = null;
        publish();
        armDebounce();
      }
    }
  }

  /** Forgets the window; its running job goes on only when `keepsActive` says so. */
  function clearWindow(keepsActive: (job: PrefetchJob) => boolean): void {
    signature = null;
    queue = [];
    stopTimers();
    releaseRetained();
    if (active && !keepsActive(active)) active.abort.abort(abortError());
  }

  function schedule(
    rooms: readonly RoomEntry[],
    position: number,
    policy: PrefetchPolicy = roomPrefetchPolicy(),
  ): void {
    if (disposed) return;
    const distinct = new Map(rooms.map((room) => [room?.id, room]));
    const targets = [...distinct.values()]
      .filter((room) => room?.id && room.id !== focusedId)
      .slice(0, Math.min(MAX_ROOMS, policy.count));
    const sources = targets.map((room) => [room.id, prefetchSource(room)]);
    const next = JSON.stringify([sources, Math.round(position), policy.maxBytes]);
    if (next === signature) return;
    clearWindow((job) => job.promoted);
    signature = next;
    outcomes = noOutcomes();
    const max = Math.max(0, Math.min(MAX_WINDOW_BYTES, Number(policy.maxBytes) || 0));
    const window = { bytes: 0, cached: 0, protectedSceneBytes: 0, max };
    budget = window;
    queue = targets.map((room, rank) => createJob(room, rank, position, window));
    armDebounce();
    publish();
  }

  return {
    snapshot,
    /** Warms the given rooms, the next one first. An unchanged window keeps its running work. */
    schedule,
    /** The visitor goes to `room`: a download for it goes on and is shared, all else ends. */
    focus(room: RoomEntry): void {
      focusedId = room.id;
      const downloads = ({ room: { id }, stage }: PrefetchJob) =>
        id === room.id && (stage === "model" || stage === "actions" || stage === "atlas");
      clearWindow(downloads);
      outcomes = noOutcomes();
      if (active && downloads(active)) active.promoted = true;
      wake();
      publish();
    },
    /** Tells which files the foreground load found; a promoted download of others ends. */
    confirm(room: RoomEntry, result: SceneResult): void {
      const job = active;
      if (!job?.promoted || job.room.id !== room.id) return;
      job.expectedArtifact = sceneArtifact(result);
      if (job.artifact === job.expectedArtifact) return;
      active = null;
      job.abort.abort(abortError());
      publish();
      pump();
    },
    /** Starts no further request until `resume`; one in flight may finish. */
    pause(): void {
      paused = true;
      stopTimers();
      publish();
    },
    resume(): void {
      if (disposed) return;
      paused = false;
      startQuiet();
      publish();
    },
    cancel(): void {
      clearWindow(() => false);
      publish();
    },
    dispose(): void {
      disposed = true;
      clearWindow(() => false);
      publish();
    },
  };
}
