import { onTestFinished, vi } from "vitest";
import { createPhoneShell } from "../../../sample-world/phone-shell/phone-shell.ts";
import type { DistributionId } from "../../distribution/distributions.ts";

/** A played shell behind the port, for the length of one test. */
export function inPhoneShell(distribution: DistributionId) {
  const shell = createPhoneShell(distribution);
  vi.stubGlobal("window", Object.assign(new EventTarget(), { __MARQUIL_SHELL__: shell.port }));
  onTestFinished(() => void vi.unstubAllGlobals());
  return shell;
}

/** Lets the shell give all answers that aren't held, and those that follow from them. */
export async function settle(): Promise<void> {
  for (let turn = 0; turn < 20; turn++) await new Promise((resolve) => setImmediate(resolve));
}
