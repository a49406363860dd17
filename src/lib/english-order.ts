const SIGNS = " _-,;:!?.'\"()[]{}@*/\\&#%`^+<=>|~$0123456789abcdefghijklmnopqrstuvwxyz";
const isPlain = (text: string) => /^[ -~]*$/.test(text);

let collator: Intl.Collator | undefined;

/**
 * Compares texts as English collation does. A phone needs 60 ms before the platform's first answer, so
 * plain texts, such as ids, never ask it.
 */
export function englishOrder(a: string, b: string): number {
  if (!isPlain(a) || !isPlain(b)) {
    collator ??= new Intl.Collator("en");
    return collator.compare(a, b);
  }
  const [before, after] = [a.toLowerCase(), b.toLowerCase()];
  for (let at = 0; at < a.length && at < b.length; at += 1) {
    const gap = SIGNS.indexOf(before[at]) - SIGNS.indexOf(after[at]);
    if (gap) return gap;
  }
  // Of the same letters, small ones come first; they have the higher codes.
  return a.length - b.length || Number(a < b) - Number(a > b);
}
