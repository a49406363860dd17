import { currentCompanionTarget } from "../../../presence/companion-target.ts";
import type { PresenceMenuAction } from "../../../presence/menu/menu-records.ts";
import {
  createNpcConversation,
  type NpcConversation,
} from "../../../presence/menu/npc-conversation.ts";
import type { CompanionFocusContext } from "../../../presence/presence-context.ts";
import type { AmbientOverlay } from "../ambient-overlay.ts";
import { prefersReducedMotion } from "../camera/camera-director.ts";
import type { Stay } from "../stay.ts";
import { type CompanionActions, createCompanionActions } from "./companion-actions.ts";
import { clearCompanionRow, fillCompanionRow } from "./companion-row.ts";
import type { CompanionHandle, ExitOptions, FocusTarget } from "./focus-records.ts";
import type { CompanionPicture } from "./picture/companion-picture.ts";

/** What a stay that looks at somebody holds of them. Its entry fills it, step by step. */
export class CompanionFocus {
  lease: { stop(): void } | null | undefined;
  companion: CompanionHandle | undefined;
  /** The target of the dialogue, once that has begun. */
  partner: FocusTarget | undefined;
  dialogue: NpcConversation | undefined;
  /** Whether the camera arrived before the stay ended. */
  settled = Promise.resolve(true);
  #resolveSettled: ((arrived: boolean) => void) | undefined;
  #actions: CompanionActions | undefined;
  #requests = 0;

  constructor(
    private readonly stay: Stay,
    private readonly overlay: AmbientOverlay,
    readonly picture: CompanionPicture,
  ) {}

  get settling(): boolean {
    return this.#resolveSettled !== undefined;
  }

  get #elapsed(): number {
    return this.stay.director?.motion.elapsed ?? 0;
  }

  targetIsCurrent(context: CompanionFocusContext): boolean {
    return currentCompanionTarget(context, this.stay.request.interaction);
  }

  current(): boolean {
    return (
      !this.stay.life.signal.aborted && this.stay.current() && this.companion?.current() === true
    );
  }

  talksWith(target: FocusTarget): boolean {
    const { partner } = this;
    if (partner?.pet) return Boolean(target.pet) && partner.id === target.id;
    return Boolean(partner?.person && target.person) && partner?.cameraActor === target.cameraActor;
  }

  /** From now on actions wait for the camera. */
  awaitArrival(): void {
    this.settled = new Promise((resolve) => {
      this.#resolveSettled = resolve;
    });
  }

  settle(): void {
    if (this.current()) this.#endSettling(true);
  }

  /** The shot is planned and the companion is ours: the dialogue, or the row of actions, opens. */
  commit(
    companion: CompanionHandle,
    host: { exit(options: ExitOptions): void; onNote?(): void },
  ): void {
    const { stay, overlay } = this;
    const { interaction, performance } = stay.request;
    // The dialogue has a line of its own, and covers the overlay's.
    const status = interaction ? () => {} : overlay.status;
    this.#actions = createCompanionActions(companion, stay.life.signal, status);
    overlay.host.dataset.ambientFocus = "resident";
    if (!interaction) {
      // A failure stands in the status line.
      const play = (action: PresenceMenuAction) => void this.#run(action).catch(() => {});
      if (!performance) fillCompanionRow(overlay, companion, { play, onNote: host.onNote });
      return;
    }
    overlay.label(true);
    overlay.host.dataset.conversation = "active";
    this.partner = interaction;
    this.dialogue = createNpcConversation(overlay.element, {
      target: interaction,
      expandedInitially: interaction.expandActions === true,
      current: () => stay.director !== undefined && this.current(),
      onExit: (options) => host.exit({ restoreFocus: false, ...options }),
      onPlay: (action) => this.#run(action),
    });
  }

  frame(elapsed: number): void {
    this.picture.frame(elapsed);
    if (this.stay.request.performance) return;
    const welcome = () => !prefersReducedMotion() && !document.hidden && !this.overlay.host.inert;
    this.#actions?.gestureIfDue(elapsed, welcome);
  }

  async runInitialAction({ initialAction }: FocusTarget): Promise<void> {
    if (initialAction) await this.dialogue?.follow(initialAction, () => this.#run(initialAction));
  }

  /** The first step of the exit: nobody waits or is kept in place any longer. */
  release(): void {
    this.lease?.stop();
    this.#endSettling(false);
  }

  /** The last step of the exit. A target whose room has gone is told nothing. */
  close(ownerIsCurrent: boolean): void {
    const { overlay } = this;
    const told = ownerIsCurrent ? this.partner : undefined;
    told?.onBeforeAction?.({ kind: "stop" });
    this.dialogue?.dispose();
    told?.onClose?.();
    delete overlay.host.dataset.conversation;
    this.companion?.stop();
    clearCompanionRow(overlay);
    overlay.status("");
    delete overlay.host.dataset.ambientFocus;
  }

  #endSettling(arrived: boolean): void {
    this.#resolveSettled?.(arrived);
    this.#resolveSettled = undefined;
  }

  async #run(action: PresenceMenuAction): Promise<unknown> {
    const { stay } = this;
    const request = ++this.#requests;
    if (this.settling) {
      if (stay.director?.motion.mode === "free") stay.director.resume();
      if (!(await this.settled)) return false;
    }
    if (request !== this.#requests || stay.life.signal.aborted || !stay.current()) return false;
    const result = await this.#actions?.ask(action, this.#elapsed);
    if (this.current()) this.picture.refresh();
    return result;
  }
}
