/** A still picture of the room, on the page's own colour, that stands over the canvas during a cut. */
export interface TransitionCover {
  /** Its user sets its opacity. */
  readonly element: HTMLElement;
  /** The picture was taken. */
  readonly ready: boolean;
  readonly failed: boolean;
  /** No draw is waited for. */
  readonly drawReady: boolean;
  /** Whether the next draw will replace the picture. */
  waitForDraw(options?: { replaceSnapshot?: boolean }): boolean;
  acknowledgeDraw(): void;
  capture(): void;
  release(): void;
}

export interface SceneTransitionCoversOptions {
  canvas: HTMLCanvasElement;
  /** The room is shown and may be pictured. */
  current?(): boolean;
  /** The opaque colour behind the transparent canvas. */
  getBackground?(): string;
}

export type SceneTransitionCovers = ReturnType<typeof createSceneTransitionCovers>;

const RGB = /^rgb\(\s*(\d+(?:\.\d+)?)\s*,\s*(\d+(?:\.\d+)?)\s*,\s*(\d+(?:\.\d+)?)\s*\)$/;

function isOpaque(colour: string): boolean {
  const channels = RGB.exec(colour)?.slice(1);
  return channels?.every((value) => Number(value) <= 255) ?? /^#[0-9a-f]{6}$/i.test(colour);
}

/** Puts a cover's element over the whole host, unseen as yet. */
export function layCover<Cover extends HTMLElement>(host: HTMLElement, element: Cover): Cover {
  element.className = "furniture-return-cover";
  element.setAttribute("aria-hidden", "true");
  element.style.cssText =
    "position:absolute;inset:0;width:100%;height:100%;z-index:40;pointer-events:none;opacity:0";
  return host.appendChild(element);
}

/** Only right after a render, in the same task: later the room's buffer is empty. */
function copyFrame(
  copy: HTMLCanvasElement,
  { canvas, getBackground }: SceneTransitionCoversOptions,
) {
  const { width, height } = canvas;
  const background = getBackground?.() ?? "";
  if (!width || !height || !isOpaque(background)) throw new Error("Snapshot backdrop unavailable");
  Object.assign(copy, { width, height });
  const context = copy.getContext("2d", { alpha: false });
  if (!context) throw new Error("Snapshot canvas unavailable");
  context.fillStyle = background;
  context.fillRect(0, 0, width, height);
  context.drawImage(canvas, 0, 0);
}

function createCover(
  host: HTMLElement,
  options: SceneTransitionCoversOptions,
  isCurrent: () => boolean,
  live: Set<TransitionCover>,
): TransitionCover {
  const element = layCover(host, host.ownerDocument.createElement("canvas"));
  const empty = () => Object.assign(element, { width: 0, height: 0 });
  let replaces = false;
  const cover = {
    element,
    ready: false,
    failed: false,
    drawReady: true,
    capture() {
      if (!live.has(cover) || cover.ready || cover.failed) return;
      try {
        if (!isCurrent()) throw new Error("Snapshot owner changed");
        copyFrame(element, options);
        cover.ready = true;
      } catch {
        cover.failed = true;
        empty();
      }
    },
    waitForDraw({ replaceSnapshot = false } = {}): boolean {
      if (!live.has(cover)) return false;
      cover.drawReady = false;
      replaces = replaceSnapshot;
      return replaces;
    },
    acknowledgeDraw() {
      if (!live.has(cover)) return;
      if (replaces) {
        replaces = cover.ready = false;
        cover.capture();
      }
      cover.drawReady = !cover.failed;
    },
    release() {
      live.delete(cover);
      element.remove();
      empty();
    },
  };
  live.add(cover);
  return cover;
}

export function createSceneTransitionCovers(options: SceneTransitionCoversOptions) {
  const { current = () => true } = options;
  const live = new Set<TransitionCover>();
  let disposed = false;

  function clear() {
    for (const cover of live) cover.release();
  }

  return {
    /** The next draw gives it its picture, if it is still `current` then. */
    create(host: HTMLElement, own: { current?(): boolean } = {}): TransitionCover | undefined {
      const isCurrent = () => current() && (own.current?.() ?? true);
      return disposed || !isCurrent() ? undefined : createCover(host, options, isCurrent, live);
    },
    /** Right after every render of the room. */
    afterDraw() {
      if (!live.size || !current()) return;
      for (const cover of live) if (!cover.drawReady) cover.acknowledgeDraw();
      for (const cover of live) cover.capture();
    },
    clear,
    dispose() {
      disposed = true;
      clear();
    },
    /** How many covers wait for their first picture. */
    get pending() {
      return [...live].filter(({ ready, failed }) => !ready && !failed).length;
    },
  };
}
