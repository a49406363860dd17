import { sourceMessages } from "../../localization/source-messages.ts";

export interface MiniInvitation {
  browse(): void;
  /** Moves the focus to the next button that can be pressed, or to the previous one. */
  moveFocus(backwards: boolean): void;
  remove(): void;
}

/**
 * The mini-program's choice between signing in and looking around. Its host is Chinese, and it may
 * appear before any catalogue has loaded. `onSignIn` answers whether the sign-in has begun.
 */
export function showMiniInvitation(
  layer: HTMLElement,
  { onSignIn, onBrowse }: { onSignIn(): boolean; onBrowse(): void },
): MiniInvitation {
  const element = document.createElement("div");
  element.className = "dravenly-startup__invitation";
  element.lang = "zh-CN";
  const button = (className: string, key: string, onClick: () => void) => {
    const made = document.createElement("button");
    made.type = "button";
    made.className = className;
    made.textContent = sourceMessages[key] ?? "";
    made.addEventListener("click", onClick);
    element.append(made);
    return made;
  };
  const signIn = button("dravenly-startup__mini-login", "auth.method.wechat_quick", () => {
    signIn.disabled = true;
    signIn.disabled = onSignIn();
  });
  const browse = button("dravenly-startup__browse", "opening.recovery.dismiss", onBrowse);
  layer.append(element);
  layer.dataset.miniInvitation = "true";
  signIn.focus({ preventScroll: true });

  return {
    browse: () => browse.click(),
    moveFocus(backwards) {
      const enabled = [signIn, browse].filter(({ disabled }) => !disabled);
      const at = enabled.indexOf(document.activeElement as HTMLButtonElement);
      const step = backwards ? -1 : 1;
      const next = at < 0 ? 0 : (at + step + enabled.length) % enabled.length;
      enabled[next]?.focus();
    },
    remove() {
      element.remove();
      delete layer.dataset.miniInvitation;
    },
  };
}
