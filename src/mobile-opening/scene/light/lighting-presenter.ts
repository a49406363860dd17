import type { Texture } from "three";
import { isAbortError } from "../../../lib/abort.ts";
import type { AtlasResidency } from "../../room-files/atlas-residency.ts";
import type { PresentedLightingSample } from "./lighting.ts";

export interface LightingPresenterOptions {
  /** Absent where the platform can't decode image bitmaps; then every sample commits at once. */
  residency?: Pick<AtlasResidency, "activate"> & Partial<Pick<AtlasResidency, "activationStatus">>;
  /** Binds the sample to the room. Its textures are on the GPU by then. */
  commit(sample: PresentedLightingSample): void;
  /** A failed activation of the live residency. The previous sample stays bound. */
  onError?(error: unknown): void;
  /** After every activation, whether it succeeded or not. */
  onSettled?(): void;
}

export interface LightingPresenter {
  /** Resolves true when the activation that this call started or joined has committed. */
  present(sample: PresentedLightingSample): Promise<boolean>;
  /** Resolves once nothing runs and nothing waits; false when disposed meanwhile. */
  settled(): Promise<boolean>;
  dispose(): void;
}

function texturesOf({ fromMaps, toMaps }: PresentedLightingSample): Texture[] {
  return [...fromMaps.values(), ...toMaps.values()];
}

/**
 * Commits a lighting sample only when both its atlas sets are on the GPU. One activation runs at a
 * time and one sample waits, so scrubbing the time of day never queues decodes.
 */
export function createLightingPresenter(options: LightingPresenterOptions): LightingPresenter {
  const { residency, commit, onError, onSettled } = options;
  let pending: PresentedLightingSample | undefined;
  let running: Promise<boolean> | undefined;
  let disposed = false;

  /** Commits `sample`, or the one that came after it when that needs no further texture. */
  function apply(sample: PresentedLightingSample, textures: readonly Texture[]) {
    if (disposed) return;
    let shown = sample;
    if (pending && texturesOf(pending).every((texture) => textures.includes(texture))) {
      shown = pending;
      pending = undefined;
    }
    commit(shown);
  }

  function report(operation: Promise<boolean>, error: unknown) {
    const status = residency?.activationStatus?.(operation);
    if (!disposed && (status ? status === "current" : !isAbortError(error))) onError?.(error);
  }

  function finish() {
    running = undefined;
    if (disposed) return;
    onSettled?.();
    void drain();
  }

  function drain(): Promise<boolean> {
    if (running || !pending || disposed) return running ?? Promise.resolve(false);
    const sample = pending;
    pending = undefined;
    const textures = texturesOf(sample);
    if (!residency) {
      apply(sample, textures);
      return Promise.resolve(true);
    }
    const operation = residency.activate(textures, () => apply(sample, textures));
    const result = operation.then(
      () => true,
      (error) => {
        report(operation, error);
        return false;
      },
    );
    running = result;
    void result.then(finish);
    return result;
  }

  return {
    present(sample) {
      if (disposed) return Promise.resolve(false);
      pending = sample;
      return drain();
    },
    async settled() {
      while (running || pending) await drain();
      return !disposed;
    },
    dispose() {
      disposed = true;
      pending = undefined;
    },
  };
}
