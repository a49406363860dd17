// Not built yet: still pictures of the room that stand over the canvas during a cut.

export interface TransitionCover {
  element: HTMLElement;
  /** The picture was taken. */
  readonly ready: boolean;
  dispose(): void;
}

export interface SceneTransitionCoversOptions {
  canvas: HTMLCanvasElement;
  /** The room is shown and may be pictured. */
  current(): boolean;
  /** The opaque colour behind the transparent canvas. */
  getBackground(): string;
}

export function createSceneTransitionCovers(_options: SceneTransitionCoversOptions) {
  return {
    /** Covers nothing, but must not fail a room whose cast comes late. */
    create: (
      _host: HTMLElement,
      _options?: { current?(): boolean },
    ): TransitionCover | undefined => ({
      element: document.createElement("canvas"),
      ready: true,
      dispose() {},
    }),
    afterDraw() {},
    clear() {},
    dispose() {},
    pending: false,
  };
}

export type SceneTransitionCovers = ReturnType<typeof createSceneTransitionCovers>;
