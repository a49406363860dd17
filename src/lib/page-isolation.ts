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
  const wasInert = new Map<HTMLElement, boolean>();
  const isolateChildren = () => {
    for (const child of host.children) {
      if (child === layer || !(child instanceof HTMLElement) || wasInert.has(child)) continue;
      wasInert.set(child, child.inert);
      child.inert = true;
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
      for (const [child, inert] of wasInert) if (child.isConnected) child.inert = inert;
      wasInert.clear();
    },
  };
}
