import type { Object3D, Vector3 } from "three";
import type { ActionKind } from "../../../lib/game/action-kinds.ts";
import type { CompanionChooserHost } from "../../../lib/page-events.ts";

export interface PresenceMenuAction {
  id: string;
  /** A source text, as is `description`, the music line of a dance. */
  label: string;
  description?: string;
  en?: string;
  kind?: ActionKind;
  /** "resume-world" hands the actor back to its own day. */
  interactionIntent?: string;
  /** It needs the furniture, which rests during a focus: it runs in place, and no focus lists it. */
  inPlace?: boolean;
  /** False when it was refused or superseded; the message of an error is shown. */
  run(): boolean | Promise<boolean>;
}

/** Whom a menu is about. Further members pass through to the interaction handler. */
export interface PresenceMenuTarget {
  person?: boolean;
  pet?: boolean;
  /** Shown as it is, unless there is a source text in `nameSource`. */
  name?: string;
  nameSource?: string;
  /** A pet's is relative to the roam folder. */
  portrait?: string;
  /** In the world; none once the actor is gone. */
  position(): Vector3 | null | undefined;
  /** Metres above the position at which a floating panel is anchored. */
  height?: number;
  actions?: readonly PresenceMenuAction[];
  /** The action for which the camera was asked to come closer. */
  initialAction?: PresenceMenuAction;
  /** A source text, in place of the usual question and of the usual refusal. */
  notice?: string | null;
  pageSize?: number;
  /** Asks for the plain panel although there is an interaction handler. */
  fallback?: boolean;
  react?: boolean;
  onReact?(): unknown;
  /** What the visitor has asked for so far is abandoned. */
  onClose?(): void;
  onBeforeAction?(action: { kind: string }): void;
  onManage?(options: CompanionChooserHost): void;
  onChat?(): unknown;
  onNote?(): unknown;
  onDances?(): unknown;
}

/** How the way to a close look at the actor goes. */
export interface FocusCallbacks {
  onFocusPending(cancel: () => void): void;
  onFocusAcquiring(): void;
  onFocusCommitted(): void;
  /** The furniture asks the visitor something first. */
  onFocusDeferred?(): void;
  onFocusUnavailable(message: string): void;
  /** The look is over, and the card comes back. */
  onReturn(message?: string): void;
}

/** The target with all its members, as the interaction handler receives it. */
export interface ActorInteraction extends PresenceMenuTarget, FocusCallbacks {
  room: Object3D | undefined;
  react: false;
  expandActions: boolean;
}

/** Answers true when it took the interaction, false when it declined. */
export type InteractionHandler = (interaction: ActorInteraction) => unknown;

export interface CloseOptions {
  reason?: string;
  next?: PresenceMenuTarget;
}
