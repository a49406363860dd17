import {
  createPresenceFrameLoop,
  type PresenceFrameLoop,
  type PresenceFrameLoopOptions,
} from "./frame-loop.ts";

export interface PresenceFrameGroup {
  create(options: PresenceFrameLoopOptions): PresenceFrameLoop;
  dispose(): void;
}

/** The loops of the hosts in one room. The browser runs them in the same frames, so they share draws. */
export function createPresenceFrameGroup(): PresenceFrameGroup {
  const loops: PresenceFrameLoop[] = [];
  let disposed = false;
  return {
    create(options) {
      const visible = () => !disposed && options.visible();
      const loop = createPresenceFrameLoop({ ...options, visible });
      loops.push(loop);
      return loop;
    },
    dispose() {
      disposed = true;
      for (const loop of loops.splice(0)) loop.pause();
    },
  };
}
