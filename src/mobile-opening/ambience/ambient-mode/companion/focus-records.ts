/** What the ambient mode needs of those who live in the room, in order to look at one of them. */
import type { CompanionTarget } from "../../../presence/companion-target.ts";
import type { FocusCallbacks, PresenceMenuTarget } from "../../../presence/menu/menu-records.ts";
import type { ResidentCompanion } from "../../../presence/presence-operations.ts";

/** Keeps somebody with the visitor until it is stopped. A pet's has no name and no day to go back to. */
export type CompanionHandle = Pick<ResidentCompanion, "current" | "stop"> &
  Partial<Pick<ResidentCompanion, "name" | "releaseWorld" | "reclaim">> &
  Required<Pick<PresenceMenuTarget, "actions">>;

export type BeginCompanion = (options: {
  performance: boolean;
}) => CompanionHandle | null | undefined;

/** The person or pet that the visitor tapped. */
export interface FocusTarget
  extends PresenceMenuTarget,
    Omit<CompanionTarget, "position">,
    Partial<FocusCallbacks> {
  /** Of a pet. */
  id?: string;
  beginCompanion?: BeginCompanion;
  /** Keeps a pet in its place. */
  beginFocus?(): { stop(): void } | null;
  followMovement?: boolean;
  expandActions?: boolean;
}

export interface PerformanceFocus {
  onFocusPending?(cancel: () => void): void;
  onClose?(): void;
}

/** Without a focus it asks for the tour of the room. */
export interface AmbientRequest {
  focus?: "resident";
  interaction?: FocusTarget;
  performance?: PerformanceFocus | null;
}

export interface ExitOptions {
  restoreFocus?: boolean;
  restoreDialogue?: boolean;
  reason?: string;
}
