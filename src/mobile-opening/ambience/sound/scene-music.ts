// Not built yet: the player of the rooms' music. Choosing a track already works.
import type { MusicTrack, RoomEntry } from "../feed/plaza-rooms.ts";

/** The full level of the room music; other sounds scale with the music's share of it. */
export const MAX_MUSIC_VOLUME = 0.32;

export interface SceneMusicState {
  enabled: boolean;
  track: MusicTrack | undefined;
  state: "off" | "paused" | "loading" | "playing" | "error";
}

export interface SceneMusicOptions {
  hidden(): boolean;
  onSuspend(): void;
  onResume(): void;
  onState(state: SceneMusicState): void;
}

/** The night track from halfway between evening and night on, else the day track. */
export function musicFor(
  community: RoomEntry["community"] | undefined,
  position: number,
): MusicTrack | undefined {
  const music = community?.music;
  return (position >= 1.5 ? music?.night : music?.day) ?? undefined;
}

export function createSceneMusic(_options: SceneMusicOptions) {
  return {
    /** 0 to `MAX_MUSIC_VOLUME`. */
    setVolume(_volume: number) {},
    select(_track: MusicTrack | undefined) {},
    /** Keeps the tracks of the next rooms warm; an empty list forgets them. */
    preload(_tracks: MusicTrack[]) {},
    /** Sound may start: called from a gesture. */
    unlock() {},
    toggle() {},
    pause() {},
    resume() {},
    dispose() {},
    diagnostics: { enabled: false } as { enabled: boolean } & Record<string, unknown>,
  };
}

export type SceneMusic = ReturnType<typeof createSceneMusic>;
