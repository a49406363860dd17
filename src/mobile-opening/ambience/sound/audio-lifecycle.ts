import { onPageEvent } from "../../../lib/page-events.ts";

export interface AudioLifecycleOptions {
  view?: Window;
  pause(): void;
  resume(): void;
  /** A resume that this refuses is not tried again: the owner resumes when its obstacle ends. */
  canResume?(): boolean;
}

/** The window and those of its parents whose documents it may read. */
function readableWindows(view: Window): Window[] {
  const windows = [view];
  try {
    for (let next = view.parent; next?.document && !windows.includes(next); next = next.parent)
      windows.push(next);
  } catch {
    // A parent of another origin keeps its own lifecycle.
  }
  return windows;
}

/** Folds the phone shell's state, the documents' visibility and the pages' life into one flag. */
export function createOpeningAudioLifecycle(options: AudioLifecycleOptions) {
  const { view = window, pause, resume, canResume = () => true } = options;
  const life = new AbortController();
  const watched = readableWindows(view).map(watch);
  const visible = () => watched.every((isVisible) => isVisible());
  let active = visible();

  function watch(target: Window): () => boolean {
    const { signal } = life;
    const flags = { nativeActive: true, pageHidden: false };
    const change = (next: Partial<typeof flags>) => {
      Object.assign(flags, next);
      synchronise();
    };
    target.document.addEventListener("visibilitychange", synchronise, { signal });
    target.addEventListener("pagehide", () => change({ pageHidden: true }), { signal });
    target.addEventListener("pageshow", () => change({ pageHidden: false }), { signal });
    onPageEvent(
      "marquil:native-state",
      (detail) => {
        if (typeof detail?.isActive === "boolean") change({ nativeActive: detail.isActive });
      },
      { signal, target },
    );
    return () => flags.nativeActive && !flags.pageHidden && !target.document.hidden;
  }

  function synchronise() {
    if (visible() === active) return;
    active = !active;
    if (!active) pause();
    else if (canResume()) resume();
  }

  return {
    /** The page may make sound. */
    get active() {
      return !life.signal.aborted && visible();
    },
    dispose: () => life.abort(),
  };
}
