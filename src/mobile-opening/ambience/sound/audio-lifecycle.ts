// Not built yet: pausing the sound with the page and the phone shell.

export interface AudioLifecycleOptions {
  view: Window;
  pause(): void;
  resume(): void;
  canResume(): boolean;
}

export function createOpeningAudioLifecycle({ view }: AudioLifecycleOptions) {
  return {
    /** The page may make sound. */
    get active() {
      return !view.document.hidden;
    },
    dispose() {},
  };
}

export type OpeningAudioLifecycle = ReturnType<typeof createOpeningAudioLifecycle>;
