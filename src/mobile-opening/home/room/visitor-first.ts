/**
 * Who waits for whom on a thin line: the visitor's room comes first, then whoever lives in it, the seats,
 * the pets, and last all that only accompanies them, such as music. On a better line all of it comes at
 * once.
 */
import { abortableDelay } from "../../../lib/abort.ts";
import { loadState } from "../guards.ts";
import type { Home } from "../home.ts";
import { WORKING_STATES } from "./status.ts";

const LOOK_AGAIN_MS = 250;
/** Nobody waits longer for a room and its resident: some scripts never come. */
const LONGEST_LOAD_MS = 180_000;
/** Nor for pets, which may have come long before a slow phone can show them. */
const LONGEST_PETS_MS = 20_000;

/**
 * Whether the browser calls the connection slow; some never tell. Nothing then comes beside the room, nor
 * beside its resident.
 */
export function isThinLine(): boolean {
  const { connection } = navigator as { connection?: { effectiveType?: string } };
  return /^(slow-2g|2g|3g)$/.test(connection?.effectiveType ?? "");
}

/** The room is shown without waiting for its resident's files there. */
export async function untilResidentArrives(files: Promise<void>): Promise<void> {
  if (!isThinLine()) return;
  const patience = new Promise<void>((resolve) => setTimeout(resolve, LONGEST_LOAD_MS));
  await Promise.race([files, patience]);
}

/** Before its first load a page has one to come. */
function isRoomAwaited(home: Home): boolean {
  const { revealOwner: owner, active } = home.state.load;
  // The plaza has stopped the load, and the room stays as it was.
  if (active?.signal.aborted) return false;
  if (!owner || WORKING_STATES.includes(loadState(home) ?? "")) return true;
  return owner.castPending || owner.preparing || owner.castContinuation !== undefined;
}

function arePetsAwaited({ peers }: Home): boolean {
  const pets = peers.presence?.petRevealStatus();
  return pets !== undefined && !pets.ready && !pets.failed;
}

async function letPass(isAwaited: () => boolean, longestMs: number, signal?: AbortSignal) {
  const end = performance.now() + longestMs;
  while (isThinLine() && isAwaited() && performance.now() < end)
    await abortableDelay(LOOK_AGAIN_MS, signal);
}

/** For the seats, after which the pets come. */
export const untilResidentStands = (home: Home, signal?: AbortSignal) =>
  letPass(() => isRoomAwaited(home), LONGEST_LOAD_MS, signal);

/** For all that only accompanies a room, also one that fails. */
export async function untilCompanyMayCome(home: Home): Promise<void> {
  await untilResidentStands(home);
  await letPass(() => arePetsAwaited(home), LONGEST_PETS_MS);
}

/** The same for those who can't wait, and are called once the chosen room's load has brought its company. */
export function companyWaits({ state }: Home): boolean {
  const owner = state.load.revealOwner;
  return isThinLine() && !(owner?.hasCompany && owner.room === state.list.current);
}
