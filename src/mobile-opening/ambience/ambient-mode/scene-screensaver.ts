// Not built yet: the full-screen ambient mode.

import type { FocusRequest } from "../../presence/companion-focus-handoff.ts";
import type { CompanionFocusContext } from "../../presence/presence-context.ts";
import type { SceneClockState } from "../scene-clock.ts";

export interface SceneScreensaverOptions {
  host: HTMLElement;
  /** The time board, which moves into the ambient view. */
  board: HTMLElement;
  rail: HTMLElement;
  getContext(): CompanionFocusContext;
  draw(): void;
  resize(): void;
  onEnter(entry: { conversation: boolean }): void;
  onExit(): void;
  onSoundToggle(): void;
  beginCompanion(options: Record<string, unknown>): unknown;
  onNote(): void;
  toast(text: string): void;
}

export function createSceneScreensaver(_options: SceneScreensaverOptions) {
  return {
    /** Without a request the tour of the room, else the focus on somebody. */
    enter: async (_request?: FocusRequest): Promise<boolean | undefined> => false,
    exit(_options?: { restoreFocus?: boolean; restoreDialogue?: boolean; reason?: string }) {},
    back() {},
    updateTime(_state: Pick<SceneClockState, "time">) {},
    updateSound(_enabled: boolean) {},
    refreshFocus: () => false,
    active: false,
    pending: false,
  };
}

export type SceneScreensaver = ReturnType<typeof createSceneScreensaver>;
