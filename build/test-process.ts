/** Runs before each file of unit tests. They share a process, and thus its globals. */
import { afterAll, vi } from "vitest";

// Node reads the clock's functions once, at the first use of `fetch`: a test's own clock has fewer.
void globalThis.Response;

afterAll(() => {
  vi.useRealTimers();
  vi.unstubAllGlobals();
});
