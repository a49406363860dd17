import type { BootCopy } from "../mobile-opening/boot/boot-copy.ts";

/** When the boot panel offers to load the page again. */
const SLOW_AFTER_MS = 12_000;

/** Owns the boot panel of the web app page until the web app has mounted. */
export function startWebAppBoot(
  window: Window,
  copy: BootCopy,
  reload = () => window.location.reload(),
): void {
  const { document } = window;
  const byId = (id: string) => document.getElementById(id);

  const offerReload = () => {
    const retry = byId("marquil-boot-retry");
    if (retry) retry.hidden = false;
  };
  const fail = () => {
    const message = byId("marquil-boot-message");
    if (message) message.textContent = copy.text("opening.boot.failed") ?? "";
    offerReload();
  };
  const onResourceError = (event: Event) => {
    const name = (event.target as Element | null)?.nodeName?.toLowerCase();
    if (name === "script" || name === "link") fail();
  };
  const bind = () => {
    copy.paint();
    byId("marquil-boot-retry")?.addEventListener("click", reload);
  };
  const onMounted = () => {
    window.clearTimeout(timer);
    window.removeEventListener("error", onResourceError, true);
    window.removeEventListener("marquil:mounted", onMounted);
    window.removeEventListener("marquil:boot-error", fail);
    document.removeEventListener("DOMContentLoaded", bind);
    byId("marquil-boot")?.remove();
  };

  const timer = window.setTimeout(offerReload, SLOW_AFTER_MS);
  window.addEventListener("error", onResourceError, true);
  window.addEventListener("marquil:mounted", onMounted);
  window.addEventListener("marquil:boot-error", fail);
  if (document.readyState === "loading") document.addEventListener("DOMContentLoaded", bind);
  else bind();
}
