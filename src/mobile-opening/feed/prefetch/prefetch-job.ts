import { abortError, isAbortError } from "../../../lib/abort.ts";
import { sha256Hex } from "../../../lib/digest.ts";
import { readActionPlanDescriptor } from "../../room-files/action-plan-descriptor.ts";
import {
  isImmutableOpeningActionPlanAsset,
  isImmutableOpeningAsset,
} from "../../room-files/opening-assets.ts";
import type { BakedRoomManifest, TextureBindings } from "../../room-files/room-manifest.ts";
import type { SceneResult } from "../../room-files/scene-result.ts";
import type { RoomEntry, RoomSource } from "../plaza-rooms.ts";
import { atlasUrl, type SceneRecord } from "../scene-records.ts";
import type { NextCompanionOptions } from "./next-companions.ts";
import { initialLightingState, prefetchSource } from "./prefetch-policy.ts";

const MAX_ATLASES = 32;

/** The bytes of one prefetch window, shared by its jobs. */
export type PrefetchBudget = {
  bytes: number;
  cached: number;
  /** Bytes of the first room's scene, which the second room must not push out. */
  protectedSceneBytes: number;
  max: number;
};

export type PrefetchStage = "lookup" | "metadata" | "model" | "atlas" | "actions" | "companions";

/** One upcoming room of a window. */
export type PrefetchJob = {
  readonly room: RoomEntry;
  /** 0 for the next room, 1 for the one after it. */
  readonly rank: number;
  /** Position of the time slider. */
  readonly position: number;
  readonly budget: PrefetchBudget;
  readonly abort: AbortController;
  /** The visitor went to this very room while its files were downloading. */
  promoted: boolean;
  stage: PrefetchStage;
  artifact?: string;
  expectedArtifact?: string;
  /** The model and the first atlases are at hand. */
  sceneReady: boolean;
  /** An optional step did not complete. */
  partial: boolean;
  overBudget: boolean;
  /** Set once only the cast is left to do. */
  companionRoom?: RoomEntry;
};

export type PrefetchProgress = {
  loaded: number;
  total?: number;
  fromCache?: boolean;
  cached?: boolean;
};

export type PrefetchReadOptions = {
  signal: AbortSignal;
  type: "blob";
  priority: "low";
  onProgress: (progress: PrefetchProgress) => void;
};

type ReadBlob = (url: string, options: PrefetchReadOptions) => Promise<Blob>;

export type PrefetchAssets = {
  /** Completes once the reader holds the bytes. */
  read: ReadBlob;
  canPrefetch?: () => Promise<boolean> | boolean;
  isCached?: (url: string) => boolean;
  diagnostics?: () => { capacityBytes?: number | null };
};

export type PrefetchJobOptions = {
  assets: PrefetchAssets;
  readScene: (
    source: RoomSource,
    options: { signal: AbortSignal; priority: "low" },
  ) => Promise<SceneRecord>;
  readResource: ReadBlob;
  /** The cast step; left out without it. */
  prepareCompanions?: (
    room: RoomEntry,
    options: NextCompanionOptions,
  ) => Promise<{ status: string; bytes?: number }>;
};

export type PrefetchJobOwner = {
  /** Whether the job may still go on; a replaced job may not. */
  isLive: (job: PrefetchJob) => boolean;
  /** Whether the job's cast bytes are still wanted. */
  isWanted: (job: PrefetchJob) => boolean;
  /** Completes when the visitor is idle; false when the job was promoted instead. */
  waitForIdle: (job: PrefetchJob) => Promise<boolean>;
  changed: () => void;
  /** Nothing can be retained: no further room of the window is worth a download. */
  stopWindow: () => void;
};

/** "deferred" asks for another turn, for the cast, after all queued rooms. */
export type PrefetchOutcome = boolean | "deferred";

/** The files that make a scene the same one in two reads. */
export function sceneArtifact({ model_url, manifest_url, bindings_url }: SceneResult): string {
  return JSON.stringify([model_url, manifest_url, bindings_url]);
}

export function remainingBytes({ max, bytes }: PrefetchBudget): number {
  return Math.max(0, max - bytes);
}

/** Warms one room after another; every request of a job waits until the visitor is idle. */
export function createPrefetchRunner(
  { assets, readScene, readResource, prepareCompanions }: PrefetchJobOptions,
  owner: PrefetchJobOwner,
) {
  function checkLive(job: PrefetchJob): void {
    if (!owner.isLive(job)) throw abortError();
  }

  /** Awaits one step of a job and drops its result when the job was replaced meanwhile. */
  async function step<T>(job: PrefetchJob, operation: Promise<T>): Promise<T> {
    const value = await operation;
    checkLive(job);
    return value;
  }

  function enter(job: PrefetchJob, stage: PrefetchStage): void {
    checkLive(job);
    job.stage = stage;
    owner.changed();
  }

  /**
   * Counts one request's bytes against the window's budget and cancels the job that would exceed it.
   * `mixed` is for a request that stands for several files, some of them cached.
   */
  function createMeter(job: PrefetchJob, mixed = false): (progress: PrefetchProgress) => void {
    const seen = { bytes: 0, cached: 0 };
    let wholeCached = false;
    return (progress) => {
      if (!owner.isLive(job)) return;
      const { budget } = job;
      const loaded = Math.max(0, progress.loaded);
      const hit = Boolean(progress.fromCache || progress.cached);
      wholeCached ||= hit;
      const kind = (mixed ? hit : wholeCached) ? "cached" : "bytes";
      budget[kind] += Math.max(0, loaded - seen[kind]);
      seen[kind] = Math.max(seen[kind], loaded);
      const announced = kind === "bytes" ? Math.max(0, (progress.total ?? 0) - loaded) : 0;
      if (budget.bytes + announced <= budget.max) return;
      job.overBudget = true;
      job.abort.abort(abortError("Prefetch budget exceeded"));
    };
  }

  async function readMetered(job: PrefetchJob, read: ReadBlob, url: string): Promise<Blob> {
    const meter = createMeter(job);
    const { signal } = job.abort;
    const reading = read(url, { signal, type: "blob", priority: "low", onProgress: meter });
    const blob = await step(job, reading);
    meter({ loaded: blob.size, total: blob.size });
    checkLive(job);
    return blob;
  }

  async function readDocument(job: PrefetchJob, url: string): Promise<unknown> {
    await owner.waitForIdle(job);
    enter(job, "metadata");
    const blob = await readMetered(job, readResource, url);
    return JSON.parse(await step(job, blob.text()));
  }

  /** The scene, when it is one whose files can be kept. */
  async function lookUp(job: PrefetchJob, source: RoomSource): Promise<SceneResult | null> {
    const { room } = job;
    const scene = await step(job, readScene(source, { signal: job.abort.signal, priority: "low" }));
    const proven =
      source === room.source ||
      (scene.id === source.id &&
        room.id === source.id &&
        room.source.id === source.id &&
        room.publicationId === source.publicationId);
    if (!proven || scene.state !== "ready") return null;
    return isImmutableOpeningAsset(scene.result.model_url) ? scene.result : null;
  }

  /** The model and the atlases of the light that the room opens with. */
  async function sceneFiles(job: PrefetchJob, result: SceneResult): Promise<string[] | null> {
    const { manifest_url, bindings_url } = result;
    const manifest = (await readDocument(job, manifest_url)) as BakedRoomManifest;
    const bindings = bindings_url
      ? ((await readDocument(job, bindings_url)) as TextureBindings)
      : null;
    const state = initialLightingState(manifest, result, job.position);
    const { atlases } = manifest;
    if (!state || !Array.isArray(atlases) || atlases.length > MAX_ATLASES) return null;
    const files = [
      result.model_url,
      ...atlases.map((atlas) =>
        atlasUrl(manifest, bindings, state, atlas, manifest_url, bindings_url),
      ),
    ];
    return files.every(isImmutableOpeningAsset) ? [...new Set(files)] : null;
  }

  /** Reads a file into the caches; null when they cannot hold it. */
  async function warm(job: PrefetchJob, url: string): Promise<Blob | null> {
    const blob = await readMetered(job, assets.read, url);
    if (assets.isCached && !assets.isCached(url)) {
      owner.stopWindow();
      return null;
    }
    if (job.rank === 0) job.budget.protectedSceneBytes += blob.size;
    owner.changed();
    return blob;
  }

  /** The optional furniture action plan; its loss never costs the room. */
  async function warmActionPlan(job: PrefetchJob, result: SceneResult, model: Blob): Promise<void> {
    const url = actionPlanUrl(result, remainingBytes(job.budget));
    if (!url) return;
    try {
      const digest = await step(job, model.arrayBuffer().then(sha256Hex));
      const plan = result.furniture_action_plan as { model_sha256: string };
      if (digest !== plan.model_sha256 || !(await owner.waitForIdle(job))) return;
      enter(job, "actions");
      const blob = await readMetered(job, assets.read, url);
      if (job.rank === 0) job.budget.protectedSceneBytes += blob.size;
    } catch (error) {
      checkLive(job);
      if (isAbortError(error)) throw error;
      job.partial = true;
    }
  }

  async function warmScene(job: PrefetchJob, result: SceneResult): Promise<boolean> {
    const files = await sceneFiles(job, result);
    if (!files) return false;
    for (const [index, url] of files.entries()) {
      if (!(await owner.waitForIdle(job)) || remainingBytes(job.budget) === 0) return false;
      enter(job, index === 0 ? "model" : "atlas");
      const blob = await warm(job, url);
      if (!blob) return false;
      if (index === 0) await warmActionPlan(job, result, blob);
    }
    return true;
  }

  async function warmCompanions(job: PrefetchJob, room: RoomEntry): Promise<true> {
    if (!prepareCompanions || !(await owner.waitForIdle(job))) return true;
    enter(job, "companions");
    const meter = createMeter(job, true);
    try {
      const { status, bytes } = await step(
        job,
        prepareCompanions(room, {
          signal: job.abort.signal,
          current: () => owner.isWanted(job),
          waitForIdle: () => owner.waitForIdle(job),
          remainingBytes: remainingBytes(job.budget),
          rank: job.rank,
          windowToken: job.budget,
          onProgress: meter,
        }),
      );
      if (Number.isFinite(bytes)) meter({ loaded: bytes! });
      checkLive(job);
      if (status !== "complete") job.partial = true;
    } catch (error) {
      checkLive(job);
      if (isAbortError(error)) throw error;
      job.partial = true;
    }
    return true;
  }

  /** Does a job's next turn: first its scene, then, in a turn of its own, its cast. */
  return async function prepare(job: PrefetchJob): Promise<PrefetchOutcome> {
    if (job.companionRoom) return warmCompanions(job, job.companionRoom);
    if (assets.canPrefetch && !(await step(job, Promise.resolve(assets.canPrefetch())))) {
      owner.stopWindow();
      return false;
    }
    const { room } = job;
    const source = prefetchSource(room);
    if (!source || !(await owner.waitForIdle(job))) return false;
    enter(job, "lookup");
    const result = await lookUp(job, source);
    if (!result) return false;
    job.artifact = sceneArtifact(result);
    if (job.expectedArtifact && job.expectedArtifact !== job.artifact) return false;
    if (!(await warmScene(job, result))) return false;
    job.sceneReady = true;
    if (job.promoted || !prepareCompanions) return true;
    job.companionRoom = source === room.source ? room : { ...room, source };
    return "deferred";
  };
}

/** The address of a scene's action plan, when it is a plan for this very model that fits the budget. */
function actionPlanUrl(result: SceneResult, budget: number): string | null {
  const plan = readActionPlanDescriptor(result.furniture_action_plan, result.model_url);
  const fits = plan && plan.bytes <= budget && isImmutableOpeningActionPlanAsset(plan.url);
  return fits ? plan.url : null;
}
