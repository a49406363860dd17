/**
 * What may go wrong with an answer: an HTTP status (429 may say when to come back), no answer at
 * all, a connection that breaks off before it or halfway through the body, one flipped byte in its
 * middle, or a hotel's sign-in page with status 200. The last two ask the browser to keep them.
 */
export type Fault =
  number | { status: 429; retryAfter: number } | "stall" | "drop" | "cut" | "flip" | "hotel";

export interface FaultSwitches {
  /**
   * Spoils every request whose method, address and body, joined by blanks, contain `pattern`,
   * until the returned function is called or `times` requests were spoilt.
   */
  add(pattern: string | RegExp, fault: Fault, times?: number): () => void;
  clear(): void;
  /** The fault for this request, counted as used. */
  take(request: string): Fault | undefined;
}

export function createFaults(): FaultSwitches {
  let rules: { pattern: string | RegExp; fault: Fault; left: number }[] = [];
  return {
    add(pattern, fault, times = Number.POSITIVE_INFINITY) {
      const rule = { pattern, fault, left: times };
      rules.push(rule);
      return () => {
        rules = rules.filter((other) => other !== rule);
      };
    },
    clear() {
      rules = [];
    },
    take(request) {
      const rule = rules.find(({ pattern, left }) => left > 0 && matches(pattern, request));
      if (!rule) return undefined;
      rule.left -= 1;
      return rule.fault;
    },
  };
}

const matches = (pattern: string | RegExp, text: string) =>
  typeof pattern === "string" ? text.includes(pattern) : text.search(pattern) >= 0;
