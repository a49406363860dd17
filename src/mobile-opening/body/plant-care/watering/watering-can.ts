import { Group, type Object3D } from "three";
import { loadCanModel } from "./can-model.ts";
import { canOrigin, type GripFrame } from "./grip-frame.ts";
import { disposeWateringProp, normalizeWateringProp } from "./presence-watering-prop.ts";
import { createStream, type WaterStream } from "./water-stream.ts";

export interface WateringCanOptions {
  isCurrent?(): boolean;
  /** The can has arrived, or never will. */
  onChange?(): void;
  /** Gives the can the resident's light, before it is first drawn. */
  dressProp?(prop: Object3D): void;
  /** Compiles can and water before they are shown, neither of which is in a scene yet. */
  warmProp?(can: Object3D, water: Object3D, signal: AbortSignal): Promise<unknown>;
  propUrl?: string;
  fetchResource?: typeof fetch;
  /** In place of the request. Whoever asks owns the model. */
  loadProp?(signal: AbortSignal): Promise<Object3D>;
}

export type WateringCan = ReturnType<typeof createWateringCan>;

/** The can and its water in the scene. It is loaded once; a failure is final. */
export function createWateringCan(name: string, options: WateringCanOptions) {
  const life = new AbortController();
  const mount = new Group();
  mount.name = name;
  mount.visible = mount.matrixAutoUpdate = false;
  let stream: WaterStream | null = null;
  let pending: Promise<void> | null = null;
  let error: string | null = null;

  const isCurrent = () => !life.signal.aborted && options.isCurrent?.() !== false;

  async function load(host: Object3D): Promise<void> {
    let model: Object3D | undefined;
    try {
      model = await (options.loadProp?.(life.signal) ??
        loadCanModel(life.signal, options.fetchResource, options.propUrl));
      if (isCurrent()) {
        const { root } = normalizeWateringProp(model);
        options.dressProp?.(root);
        stream = await addWarmed(root, host);
      }
    } catch (failure) {
      if (isCurrent()) error = failure instanceof Error ? failure.message : "prop-load-failed";
    }
    pending = null;
    if (!stream) disposeWateringProp(model);
    if (isCurrent()) options.onChange?.();
  }

  /** Null when the can's owner has gone meanwhile. One that can't be warmed is shown all the same. */
  async function addWarmed(can: Object3D, host: Object3D): Promise<WaterStream | null> {
    const water = createStream(host);
    // Only what is in no scene yet can be warmed.
    water.root.removeFromParent();
    await options.warmProp?.(can, water.root, life.signal).catch(() => {});
    if (isCurrent()) {
      host.add(mount.add(can), water.root);
      return water;
    }
    water.dispose();
    return null;
  }

  return {
    mount,
    isCurrent,
    get error() {
      return error;
    },
    /** There once the can is. */
    get stream() {
      return stream;
    },
    prepare(host: Object3D): Promise<void> | null {
      if (!stream && !error && isCurrent()) pending ??= load(host);
      return pending;
    },
    /** Below `size` 1 it is shrunk towards its handle: it comes from nowhere and goes there. */
    show(frame: GripFrame, size: number): void {
      const origin = canOrigin(frame).lerp(frame.grip, 1 - size);
      mount.matrix.compose(origin, frame.rotation, mount.scale.setScalar(size));
      if (mount.parent) mount.matrix.premultiply(mount.parent.matrixWorld.clone().invert());
      mount.updateMatrixWorld(true);
      mount.visible = size > 0;
    },
    hide(): void {
      mount.visible = false;
      stream?.clear();
    },
    dispose(): void {
      life.abort();
      disposeWateringProp(mount);
      mount.clear();
      stream?.dispose();
      stream = null;
    },
  };
}
