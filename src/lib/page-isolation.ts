import { holdInert } from "./inert-holds.ts";

/** Keeps the rest of a frame out of reach while one layer in it has the visitor's attention. */
export interface PageIsolation {
  /** Makes the other children inert, and those that come later. */
  isolate(): void;
  /** Leaves children that come later alone. */
  stopWatching(): void;
  /** Gives every child back the reach that it had. */
  restore(): void;
}

export function createPageIsolation(host: HTMLElement, layer: HTMLElement): PageIsolation {
  const releases = new Map<HTMLElement, () => void>();
  const isolateChildren = () => {
    for (const child of host.children) {
      if (child === layer || !(child instanceof HTMLElement) || releases.has(child)) continue;
      releases.set(child, holdInert([child]));
    }
  };
  const observer = new MutationObserver(isolateChildren);
  const stopWatching = () => observer.disconnect();

  return {
    isolate() {
      isolateChildren();
      observer.observe(host, { childList: true });
    },
    stopWatching,
    restore() {
      stopWatching();
      for (const release of releases.values()) release();
      releases.clear();
    },
  };
}
