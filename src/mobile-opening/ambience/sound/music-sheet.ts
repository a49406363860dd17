// Not built yet: the sheet with the songs, the volume and the room's own music.
import type { UiValues } from "../../../localization/ui-text.ts";
import type { MusicTrack } from "../../feed/plaza-rooms.ts";
import type { SceneMusicState } from "./scene-music.ts";

export interface MusicSheetOptions {
  host: HTMLElement;
  getState(): SceneMusicState & { volume: number; period: "day" | "night" };
  getTracks(): MusicTrack[];
  onSelect(track: MusicTrack): void;
  onToggle(): void;
  onVolume(volume: number): void;
  onReset(): void;
  onClose(): void;
  ui(source: string, values?: UiValues): string;
}

export function createMusicSheet(options: MusicSheetOptions) {
  return {
    /** Closes again at once, so that the button that opened it does not stay expanded. */
    open: (_anchor: HTMLElement) => options.onClose(),
    close() {},
    update() {},
    contains: (_node: Node) => false,
    active: false,
    destroy() {},
  };
}

export type MusicSheet = ReturnType<typeof createMusicSheet>;
