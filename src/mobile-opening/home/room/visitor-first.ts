import { abortableDelay } from "../../../lib/abort.ts";
import { loadState } from "../guards.ts";
import type { Home } from "../home.ts";
import { WORKING_STATES } from "./status.ts";

const LOOK_AGAIN_MS = 250;
/** Covers may fail to come at all. */
const LONGEST_WAIT_FOR_COVERS_MS = 8000;

/**
 * Waits while the visitor waits for a room, or for the covers of a planet that has only just appeared:
 * on a thin line everything else would delay them.
 */
export async function untilVisitorIsServed(home: Home, signal: AbortSignal): Promise<void> {
  const deadline = performance.now() + LONGEST_WAIT_FOR_COVERS_MS;
  const isWaiting = () => {
    const { plaza } = home.peers;
    if (!plaza?.active) return WORKING_STATES.includes(loadState(home) ?? "");
    return plaza.busy || (plaza.dressing && performance.now() < deadline);
  };
  while (isWaiting()) await abortableDelay(LOOK_AGAIN_MS, signal);
}
