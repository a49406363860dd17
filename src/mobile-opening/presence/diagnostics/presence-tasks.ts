/** What the observers of `?presenceTasks` share. None of them feeds a decision. */

export function tasksRequested(viewport: HTMLElement): boolean {
  const page = viewport.ownerDocument.defaultView ?? globalThis;
  return new URLSearchParams(page.location?.search).has("presenceTasks");
}

export const tenths = (ms: number) => Math.round(ms * 10) / 10;

/** Numbers objects from 1 in the order of first sight, without keeping them alive. */
export function createSerials(): (object: object | null | undefined) => number | null {
  const serials = new WeakMap<object, number>();
  let last = 0;
  return (object) => {
    if (!object) return null;
    if (!serials.has(object)) serials.set(object, ++last);
    return serials.get(object) ?? null;
  };
}

/** Appends the row; true when the oldest had to go for it. */
export function keepLast<Row>(rows: Row[], row: Row, limit: number): boolean {
  return rows.push(row) > limit && rows.splice(0, 1).length > 0;
}

/** An observer's failure must not reach what it observes. */
export function unnoticed<T>(observe: () => T): T | undefined {
  try {
    return observe();
  } catch {
    return undefined;
  }
}
