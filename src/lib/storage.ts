/** A key-value store that may be missing, full or forbidden: then reads find nothing and writes do nothing. */
export type SafeStorage = {
  get(key: string): string | null;
  set(key: string, value: string): boolean;
  remove(key: string): void;
};

/** `open` is called for every access, because merely naming `localStorage` throws in some web views. */
export function safeStorage(open: () => Storage | null | undefined): SafeStorage {
  return {
    get(key) {
      try {
        return open()?.getItem(key) ?? null;
      } catch {
        return null;
      }
    },
    set(key, value) {
      try {
        const store = open();
        store?.setItem(key, value);
        return Boolean(store);
      } catch {
        return false;
      }
    },
    remove(key) {
      try {
        open()?.removeItem(key);
      } catch {
        // Nothing was stored, or nothing may be.
      }
    },
  };
}

export const deviceStorage = safeStorage(() => globalThis.localStorage);
export const tabStorage = safeStorage(() => globalThis.sessionStorage);

/** The device's storage itself, for code that guards its own access; undefined where it is forbidden. */
export function reachableStorage(): Storage | undefined {
  try {
    return globalThis.localStorage ?? undefined;
  } catch {
    return undefined;
  }
}
