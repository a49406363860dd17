// Not built yet: the resident's dances.
import type { RoomPresence } from "./presence-operations.ts";

export interface HomeDanceOptions {
  host: HTMLElement;
  getPresence(): RoomPresence | undefined;
  /** Names the shown room and its load; a change ends the dance. */
  getScope(): string;
  focus(performance: Record<string, unknown>): Promise<boolean | undefined>;
  leaveFocus(): void;
  /** True while the dance's own music plays. */
  onMusicOwnership(active: boolean): void;
  musicEnabled(): boolean;
}

export function createHomeDance(_options: HomeDanceOptions) {
  return {
    open() {},
    stop(_options?: { exit?: boolean }) {},
    /** Brings the sound back after a gesture. */
    unlock() {},
    inlineChoices: (): never[] => [],
    update(_frame: unknown) {},
    dispose() {},
  };
}

export type HomeDance = ReturnType<typeof createHomeDance>;
