import type { PageEventName } from "../lib/page-events.ts";
import type { BootCopy } from "../mobile-opening/boot/boot-copy.ts";

const MOUNTED: PageEventName = "marquil:mounted";
const FAILED: PageEventName = "marquil:boot-error";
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
  let failed = false;
  let slow = false;

  const show = () => {
    copy.paint();
    const message = byId("marquil-boot-message");
    if (message && failed) message.textContent = copy.text("opening.boot.failed") ?? "";
    const retry = byId("marquil-boot-retry");
    if (!retry) return;
    retry.hidden = !failed && !slow;
    retry.addEventListener("click", reload);
  };
  const fail = () => {
    failed = true;
    show();
  };
  const onResourceError = (event: Event) => {
    const name = (event.target as Element | null)?.nodeName?.toLowerCase();
    if (name === "script" || name === "link") fail();
  };
  const onMounted = () => {
    window.clearTimeout(timer);
    window.removeEventListener("error", onResourceError, true);
    window.removeEventListener(MOUNTED, onMounted);
    window.removeEventListener(FAILED, fail);
    document.removeEventListener("readystatechange", show);
    byId("marquil-boot")?.remove();
  };

  const timer = window.setTimeout(() => {
    slow = true;
    show();
  }, SLOW_AFTER_MS);
  window.addEventListener("error", onResourceError, true);
  window.addEventListener(MOUNTED, onMounted);
  window.addEventListener(FAILED, fail);
  // Tells of the end of parsing at once; `DOMContentLoaded` waits for modules, which may stall.
  document.addEventListener("readystatechange", show);
  show();
}
