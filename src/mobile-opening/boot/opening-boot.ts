import type { PageEventName } from "../../lib/page-events.ts";
import type { BootCopy } from "./boot-copy.ts";
import { isBootResourceFailure } from "./boot-resources.ts";

/** How long the home screen may stay away, once nothing asks for the visitor's attention. */
const STALLED_AFTER_MS = 30_000;

type OpeningWindow = Window & {
  marquilDisplayLocale?: { revision?: number; ui?(source: string): string };
};

/**
 * Keeps a sentence in the room's status line until the home screen takes over: that the space is
 * opening or, with a button that reloads the page, that it could not. The launch cover may have gone
 * by then, when a login sheet opened early.
 */
export function startOpeningBoot(
  window: OpeningWindow,
  copy: BootCopy,
  reload = () => window.location.reload(),
): void {
  const { document } = window;
  let ready = false;
  let failed = false;
  let timer = 0;

  /** The text runtime gives a source text back that its catalogue lacks. */
  const translate = (source: string, fallback = source) => {
    const runtime = window.marquilDisplayLocale;
    const translated = (runtime?.revision ?? 0) > 0 ? runtime?.ui?.(source) : "";
    return translated && translated !== source ? translated : fallback;
  };

  const show = () => {
    if (ready) return;
    const source = failed ? "加载失败，请重试。" : "正在打开你的空间…";
    const key = failed
      ? "plaza_roam.could_not_load_please_try_again_dc91444c"
      : "opening.boot.loading";
    const loading = document.getElementById("loading");
    loading?.setAttribute("data-ui-text", source);
    if (loading) loading.textContent = translate(source, copy.text(key));
    document.getElementById("viewport")?.setAttribute("aria-busy", String(!failed));
    const retry = document.getElementById("retryRoom");
    if (!retry) return;
    retry.hidden = !failed;
    if (failed) retry.addEventListener("click", reload);
  };

  const fail = () => {
    failed = true;
    window.clearTimeout(timer);
    show();
  };
  const onResourceError = (event: Event) => {
    if (isBootResourceFailure(event)) fail();
  };
  /** The home screen waits for an open login sheet, however long the visitor takes, and starts then. */
  const watchForStall = () => {
    window.clearTimeout(timer);
    const wait = () => (document.querySelector("dialog[open]") ? watchForStall() : fail());
    timer = window.setTimeout(wait, STALLED_AFTER_MS);
  };
  const localize = () => {
    copy.paintOpening();
    show();
  };
  const onReady = () => {
    ready = true;
    window.clearTimeout(timer);
    for (const [target, name, run] of listeners) target.removeEventListener(name, run, true);
    document.getElementById("retryRoom")?.removeEventListener("click", reload);
    const elapsed = Math.round(window.performance.now());
    document.documentElement.setAttribute("data-opening-code-ms", String(elapsed));
  };

  type Heard = PageEventName | "DOMContentLoaded" | "error";
  const listeners: [EventTarget, Heard, (event: Event) => void][] = [
    [document, "DOMContentLoaded", localize],
    [window, "marquil:opening-ready", onReady],
    [window, "marquil:opening-failed", fail],
    [window, "marquil:login-hidden", watchForStall],
    [window, "error", onResourceError],
  ];
  // Errors of scripts and stylesheets don't bubble.
  for (const [target, name, run] of listeners) target.addEventListener(name, run, true);
  copy.paintOpening();
  if (document.readyState !== "loading") localize();
  watchForStall();
}
