// Not built yet: the cue that plays while the first room loads.

export function acquireLoadingAudio(_view: Window) {
  return {
    /** 0 to 1. */
    setVolume(_volume: number) {},
    /** Plays while `current` holds; the result stops it. */
    begin: (_cue: "space-entry", _options: { current(): boolean }) => () => {},
    release() {},
  };
}

export type LoadingAudio = ReturnType<typeof acquireLoadingAudio>;
