export interface PageAddress {
  page: Pick<Location, "href">;
  history: Pick<History, "state" | "replaceState">;
}

/** Edits the address of the current history entry without navigating; false when that is refused. */
export function editAddress({ page, history }: PageAddress, edit: (url: URL) => void): boolean {
  try {
    const url = new URL(page.href);
    edit(url);
    if (url.href !== page.href) history.replaceState(history.state, "", url.href);
    return true;
  } catch {
    return false;
  }
}

export const fragmentPairs = (url: URL) => new URLSearchParams(url.hash.slice(1));

/** Writes each value as JSON into the fragment, or removes its key when undefined. Other pairs stay. */
export function writeFragment(address: PageAddress, values: Record<string, unknown>): boolean {
  return editAddress(address, (url) => {
    const pairs = fragmentPairs(url);
    const before = pairs.toString();
    for (const [key, value] of Object.entries(values)) {
      if (value === undefined) pairs.delete(key);
      else pairs.set(key, JSON.stringify(value));
    }
    // A fragment that is no list of pairs, such as a route, must not be encoded as one.
    if (pairs.toString() !== before) url.hash = pairs.toString();
  });
}
