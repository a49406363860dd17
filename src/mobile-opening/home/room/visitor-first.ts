import { abortableDelay } from "../../../lib/abort.ts";
import { isThinLine } from "../../../lib/thin-line.ts";
import { castAwaited, loadState } from "../guards.ts";
import type { Home } from "../home.ts";
import { WORKING_STATES } from "./status.ts";

const LOOK_AGAIN_MS = 250;
/** Covers may fail to come at all. */
const LONGEST_WAIT_FOR_COVERS_MS = 8000;

function isRoomComing(home: Home): boolean {
  const { active } = home.state.load;
  if (!active || active.signal.aborted) return false;
  const isLoading = WORKING_STATES.includes(loadState(home) ?? "");
  return isLoading || (isThinLine() && castAwaited(home));
}

const isPlanetBare = (home: Home) => home.peers.plaza?.dressing === true;

/** For downloads that nobody looks at, which on a thin line would delay all others. */
export async function untilVisitorIsServed(home: Home, signal: AbortSignal): Promise<void> {
  const deadline = performance.now() + LONGEST_WAIT_FOR_COVERS_MS;
  while (isRoomComing(home) || (isPlanetBare(home) && performance.now() < deadline))
    await abortableDelay(LOOK_AGAIN_MS, signal);
}
