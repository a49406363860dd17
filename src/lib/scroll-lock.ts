const locks = new WeakMap<Document, { owners: number; restore(): void }>();

function hideOverflow({ style }: HTMLElement): () => void {
  const read = () => [style.getPropertyValue("overflow"), style.getPropertyPriority("overflow")];
  const [value, priority] = read();
  style.setProperty("overflow", "hidden", "important");
  return () => {
    // What somebody else has set meanwhile stays. An empty value removes the property.
    if (read().join() === "hidden,important") style.setProperty("overflow", value, priority);
  };
}

/** Stops the page from scrolling until every owner has called its result. */
export function lockScrolling(document: Document): () => void {
  const restores = locks.has(document)
    ? []
    : [document.documentElement, document.body].map(hideOverflow);
  const lock = locks.get(document) ?? {
    owners: 0,
    restore() {
      for (const restore of restores) restore();
    },
  };
  locks.set(document, lock);
  lock.owners += 1;
  let held = true;
  return () => {
    if (!held) return;
    held = false;
    if (--lock.owners > 0) return;
    locks.delete(document);
    lock.restore();
  };
}
