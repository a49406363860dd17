import type { BootCopy } from "./boot-copy.ts";

export type GateState = "loading" | "slow" | "failed";

export interface GatePlate {
  paint(state: GateState): void;
  remove(): void;
}

/** The plate in front of a page that is not usable yet: a sentence and, when it helps, a button. */
export function installGatePlate(phone: Element, onReload: () => void): GatePlate {
  const document = phone.ownerDocument;
  const plate = document.createElement("section");
  plate.id = "tolvane-opening-gate";
  plate.setAttribute("role", "status");
  plate.setAttribute("aria-live", "polite");
  const message = document.createElement("p");
  message.setAttribute("data-launch-message", "");
  const button = document.createElement("button");
  button.type = "button";
  button.hidden = true;
  button.addEventListener("click", onReload);
  const code = document.createElement("small");
  code.setAttribute("data-launch-code", "");
  plate.append(message, button, code);
  phone.append(plate);

  return {
    paint(state) {
      const failed = state === "failed";
      const copy = (document.defaultView as { __TOLVANE_BOOT_COPY__?: BootCopy } | null)
        ?.__TOLVANE_BOOT_COPY__;
      message.textContent = failed
        ? copy?.text("opening.boot.failed") || "Page resources could not load. Please reload."
        : copy?.text("opening.boot.loading") || "Opening your space…";
      button.textContent = copy?.text("opening.companion.reload") || "Reload";
      button.hidden = state === "loading";
      code.textContent =
        (failed && document.documentElement.getAttribute("data-opening-failure-code")) || "";
      plate.setAttribute("data-state", state);
    },
    remove: () => plate.remove(),
  };
}
