/**
 * Methods that the page's scripts call and that web views of a few years ago lack. Runs before every
 * other script.
 */
const define = (owner: object, name: string, method: (...values: never[]) => unknown) => {
  if (name in owner) return;
  Object.defineProperty(owner, name, { value: method, configurable: true, writable: true });
};

define(
  Object,
  "hasOwn",
  (owner: object, key: PropertyKey) => Object.getOwnPropertyDescriptor(owner, key) !== undefined,
);
define(String.prototype, "replaceAll", function (this: string, found: string | RegExp, by: string) {
  const literal = (text: string) => text.replace(/[.*+?^${}()|[\]\\]/g, "\\$&");
  return this.replace(typeof found === "string" ? new RegExp(literal(found), "g") : found, by);
});
for (const { prototype } of [Array, String]) {
  define(prototype, "at", function (this: ArrayLike<unknown>, index: number) {
    return this[index < 0 ? this.length + index : index];
  });
}
define(
  Array.prototype,
  "findLast",
  function (this: unknown[], test: (item: unknown, index: number, list: unknown[]) => boolean) {
    for (let index = this.length - 1; index >= 0; index--) {
      if (test(this[index], index, this)) return this[index];
    }
    return undefined;
  },
);
define(
  Array.prototype,
  "findLastIndex",
  function (this: unknown[], test: (item: unknown, index: number, list: unknown[]) => boolean) {
    let index = this.length - 1;
    while (index >= 0 && !test(this[index], index, this)) index--;
    return index;
  },
);
define(
  Array.prototype,
  "toSorted",
  function (this: unknown[], compare?: (a: unknown, b: unknown) => number) {
    return this.slice().sort(compare);
  },
);
define(Array.prototype, "toReversed", function (this: unknown[]) {
  return this.slice().reverse();
});
define(URL, "canParse", (address: string, base?: string) => {
  try {
    return Boolean(new URL(address, base));
  } catch {
    return false;
  }
});
define(AbortSignal.prototype, "throwIfAborted", function (this: AbortSignal) {
  if (this.aborted) throw this.reason ?? new DOMException("Aborted", "AbortError");
});

export {};
