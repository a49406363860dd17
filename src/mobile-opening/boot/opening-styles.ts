import { sendPageEvent } from "../../lib/page-events.ts";

/** Completion of the opening stylesheet on the page's global object; absent when nothing loads it. */
export const OPENING_STYLES = Symbol.for("marquil.opening-styles");

export type StylesScope = { [OPENING_STYLES]?: Promise<void> };

/**
 * Loads the opening stylesheet and publishes its completion. The load event is enough: a hidden host
 * may hold back the frames that a wait for visible paint would need.
 */
export function startOpeningStyles(scope: typeof globalThis & StylesScope, href: string): void {
  const { document } = scope;
  const link = document.createElement("link");
  link.rel = "stylesheet";
  link.href = href;
  const loaded = new Promise<void>((resolve, reject) => {
    link.onload = () => resolve();
    link.onerror = () => reject(new Error("Opening stylesheet failed"));
  });
  scope[OPENING_STYLES] = loaded;
  loaded.catch(({ name }: Error) => {
    sendPageEvent("marquil:opening-failed", { stage: "style", name }, { target: scope });
  });
  document.head.append(link);
}
