import type { ActorState, PetResourceRecovery } from "./actor-state.ts";

export function assetUrl({ options: { assetBase } }: ActorState, path: string): string {
  return assetBase ? new URL(path, new URL(assetBase, pageAddress())).href : path;
}

const pageAddress = () => globalThis.location?.href ?? "http://localhost/marquil-roam/";

/** The name of a pet's file in the optional assets' registry, status card and retry event. */
function resourcePath(url: string): string | null {
  try {
    const { pathname } = new URL(url, pageAddress());
    const start = pathname.indexOf("/assets/pets/");
    return start < 0 ? null : `marquil-roam${pathname.slice(start)}`;
  } catch {
    return null;
  }
}

export function recoveryOf(
  url: string | null,
  attempt: Omit<PetResourceRecovery, "path">,
): PetResourceRecovery | null {
  const path = url && resourcePath(url);
  return path ? { path, ...attempt } : null;
}

/** Runs the failed selection or motion that wanted this file again, if it is still the latest. */
export async function retryOptionalResource(pet: ActorState, path: string): Promise<boolean> {
  for (const kind of ["selectionRecovery", "motionRecovery"] as const) {
    const recovery = pet[kind];
    if (recovery?.path !== path || !recovery.current()) continue;
    pet[kind] = null;
    await recovery.retry();
    return true;
  }
  return false;
}
