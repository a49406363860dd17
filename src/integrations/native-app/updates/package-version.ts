/** Semantic versions and their order. */
const NUMBER = "(0|[1-9]\\d*)";
const IDENTIFIERS = "[0-9A-Za-z-]+(?:\\.[0-9A-Za-z-]+)*";
const VERSION = new RegExp(
  `^${NUMBER}\\.${NUMBER}\\.${NUMBER}(?:-(${IDENTIFIERS}))?(?:\\+${IDENTIFIERS})?$`,
);
const MAX_LENGTH = 128;

export function versionParts(value: unknown): { main: number[]; pre: string[] } | null {
  const match = typeof value === "string" && value.length <= MAX_LENGTH && VERSION.exec(value);
  if (!match) return null;
  const main = match.slice(1, 4).map(Number);
  const pre = match[4]?.split(".") ?? [];
  const isValid = main.every(Number.isSafeInteger) && !pre.some((part) => /^0\d+$/.test(part));
  return isValid ? { main, pre } : null;
}

const order = <T>(a: T, b: T) => Number(a > b) - Number(a < b);

/** Numbers are compared as texts, since they may be of any length. */
function compareIdentifiers(a: string, b: string): number {
  const [aIsNumber, bIsNumber] = [a, b].map((part) => /^\d+$/.test(part));
  if (aIsNumber !== bIsNumber) return aIsNumber ? -1 : 1;
  return (aIsNumber && order(a.length, b.length)) || order(a, b);
}

function compareLists<T>(a: T[], b: T[], compare: (a: T, b: T) => number): number {
  const orders = a.slice(0, b.length).map((part, index) => compare(part, b[index]));
  return orders.find(Boolean) ?? order(a.length, b.length);
}

/** 1, −1 or 0; null when either is no version. */
export function comparePackageVersions(a: unknown, b: unknown): number | null {
  const [left, right] = [versionParts(a), versionParts(b)];
  if (!left || !right) return null;
  return (
    compareLists(left.main, right.main, order) ||
    order(left.pre.length === 0, right.pre.length === 0) ||
    compareLists(left.pre, right.pre, compareIdentifiers)
  );
}
