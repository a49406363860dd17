/** What the ambient mode needs of those who live in the room, in order to look at one of them. */
import type { Object3D, Vector3 } from "three";
import type { CompanionFrame } from "../../../presence/companion/companion-target.ts";
import type { PresenceMenuAction } from "../../../presence/menu/menu-records.ts";
import type { AmbientContext, ReadyContext } from "../ambient-context.ts";
import type { AmbientShot } from "../shots/ambient-shot.ts";
import type { CreatePresenceLanguage } from "../shots/ambient-story.ts";

export type CompanionAction = PresenceMenuAction;

/** Keeps somebody with the visitor until it is stopped. */
export interface CompanionHandle {
  name?: string;
  actions: readonly CompanionAction[];
  current(): boolean;
  releaseWorld?(): void;
  reclaim?(): void;
  stop(): void;
}

export type BeginCompanion = (options: {
  performance: boolean;
}) => CompanionHandle | null | undefined;

/** The person or pet that the visitor tapped. */
export interface FocusTarget {
  person?: boolean;
  pet?: boolean;
  id?: string;
  cameraActor?: Object3D;
  /** Null once it has left. */
  position(): Vector3 | null | undefined;
  current?(): boolean;
  height?: number;
  actions?: readonly CompanionAction[];
  beginCompanion?: BeginCompanion;
  /** Keeps a pet in its place. */
  beginFocus?(): { stop(): void } | null;
  followMovement?: boolean;
  expandActions?: boolean;
  initialAction?: CompanionAction;
  onFocusPending?(cancel: () => void): void;
  onFocusAcquiring?(): void;
  onFocusCommitted?(): void;
  onFocusUnavailable?(message: string): void;
  onReturn?(reason: string): void;
  onBeforeAction?(details: { kind: string }): void;
  onClose?(): void;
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

export type { CompanionFrame };

export interface Conversation {
  expand(): void;
  presented(): void;
  dispose(): void;
}

/** The presence host's means of framing somebody and of talking with them. */
export interface PresenceTools {
  companionFrame(context: ReadyContext, target?: FocusTarget): CompanionFrame | null | undefined;
  planCompanionShot(
    context: ReadyContext,
    target?: FocusTarget,
    frame?: CompanionFrame,
  ): AmbientShot;
  currentCompanionTarget(context: AmbientContext, target: FocusTarget): boolean;
  createDanceFraming(
    context: ReadyContext,
    target: FocusTarget | undefined,
  ): ((elapsed: number) => AmbientShot | null | undefined) | null | undefined;
  createNpcConversation(
    panel: HTMLElement,
    options: {
      target: FocusTarget;
      expandedInitially: boolean;
      current(): boolean;
      onExit(options?: ExitOptions): void;
      onPlay(action: CompanionAction): Promise<unknown>;
    },
  ): Conversation;
  /** Markup. */
  presenceActionIcon(id: string): string;
  createPresenceLanguage: CreatePresenceLanguage;
}

export { VIEW_OCCLUDED } from "../../../presence/companion/companion-target.ts";
