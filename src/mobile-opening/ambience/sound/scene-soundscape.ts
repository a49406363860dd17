// Not built yet: the sounds of the room and of the interface.

export interface SoundscapeState {
  enabled: boolean;
  state: "off" | "paused" | "playing";
  environment: string | null;
  voices: number;
  loops: number;
  decodedBytes: number;
  failed: string[];
  footsteps?: { played: number; surface: string; ready: number };
}

export interface SceneSoundscapeOptions {
  /** The room's own sounds must rest. */
  hidden(): boolean;
  /** The interface's sounds must rest. */
  uiHidden(): boolean;
  onState(state: SoundscapeState): void;
}

export function createSceneSoundscape(_options: SceneSoundscapeOptions) {
  return {
    /** 0 to 1. */
    setVolume(_volume: number) {},
    warmInterface(_event: Event) {},
    interfaceCue(_cue: string, _event: Event) {},
    groundTap() {},
    sceneTap() {},
    warmDiscovery() {},
    discovery() {},
    unlock() {},
    setEnabled(_enabled: boolean) {},
    /** Minutes of the day and the weather code of the room's city. */
    environment(_air: { minutes: number; code: number | undefined }) {},
    activity(_frame: unknown) {},
    pause() {},
    resume() {},
    dispose() {},
  };
}

export type SceneSoundscape = ReturnType<typeof createSceneSoundscape>;
