import { build } from "../../../localization/markup.ts";
import { openDialogue } from "./dialogue-form.ts";
import type { MenuContext, MenuForm, MenuOpening } from "./menu-opening.ts";
import { keepInputFromRoom } from "./menu-parts.ts";
import type { CloseOptions, InteractionHandler, PresenceMenuTarget } from "./menu-records.ts";
import { openPlainPanel } from "./plain-panel.ts";

export interface PresenceActions {
  /** Replaces the target before. */
  open<Target extends PresenceMenuTarget>(target: Target): void;
  /** Call it before every draw: it places the panel, and closes it when its target is gone. */
  update(): void;
  close(options?: CloseOptions): void;
  dispose(): void;
}

function hearDismissal(panel: HTMLElement, close: () => void, signal: AbortSignal) {
  const outside = ({ target }: Event) => panel.contains(target as Node) || close();
  document.addEventListener("pointerdown", outside, { signal, capture: true });
  document.addEventListener("keydown", ({ key }) => key === "Escape" && close(), { signal });
  document.addEventListener("visibilitychange", () => document.hidden && close(), { signal });
}

/** The menu of a tapped resident or pet: a dialogue card, or without a handler a plain panel. */
export function createPresenceActions(
  viewport: HTMLElement,
  getContext: () => MenuContext,
  { onInteraction }: { onInteraction?: InteractionHandler } = {},
): PresenceActions {
  const life = new AbortController();
  const panel = build(`<section class="presence-actions" role="group" hidden></section>`);
  let opening: MenuOpening | undefined;
  let form: MenuForm | undefined;
  viewport.append(panel);
  keepInputFromRoom(panel);
  hearDismissal(panel, close, life.signal);

  function close() {
    if (!opening) return;
    const [{ target }, closed] = [opening, form];
    opening.operation++;
    opening = form = undefined;
    closed?.dispose();
    panel.hidden = true;
    panel.replaceChildren();
    panel.className = "presence-actions";
    for (const name of ["style", "aria-modal", "aria-label", "data-ui-aria-label"])
      panel.removeAttribute(name);
    target.onClose?.();
  }

  function update() {
    if (!opening) return;
    const { target } = opening;
    const { root, blocked } = getContext();
    const gone = !target.position() && !form?.choosing;
    if (blocked || root !== target.room || gone || document.hidden) close();
    else form?.place?.();
  }

  function open(target: PresenceMenuTarget) {
    if (life.signal.aborted) return undefined;
    close();
    const own: MenuOpening = {
      viewport,
      panel,
      target: { ...target, room: getContext().root },
      getContext,
      isOpen: () => opening === own,
      operation: 0,
      open,
      close: () => opening === own && close(),
      update,
    };
    opening = own;
    const talks = (target.person || target.pet) && !target.fallback;
    form = talks && onInteraction ? openDialogue(own, onInteraction) : openPlainPanel(own);
    update();
    return form;
  }

  return {
    open,
    update,
    close,
    dispose() {
      life.abort();
      close();
      panel.remove();
    },
  };
}
