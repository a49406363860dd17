import type { FurnitureActionState } from "../../presence/commands/presence-furniture-state.ts";
import type { ResidentContext } from "../../presence/presence-operations.ts";

export type ClaimedResident = Pick<
  ResidentContext,
  "actor" | "room" | "furnitureState" | "actionRequest" | "atFurniture"
>;
type MaybeResident = ClaimedResident | undefined;

export type CommandClaim = ReturnType<typeof claimCommand>;

/** Follows a command that the resident has just accepted. Its tokens count by identity. */
export function claimCommand(commanded: ClaimedResident, key: string) {
  const { actor, room } = commanded;
  const first = commanded.furnitureState(key);
  let ownerToken: unknown = first?.requestToken;
  let preparationToken = ownerToken ? undefined : first?.preparationToken;
  let wasObserved = false;

  const isSameResident = (resident: MaybeResident): resident is ClaimedResident =>
    resident !== undefined && resident.actor === actor && resident.room === room;

  /** A rejection is still owned: the view must show it while the resident goes idle by itself. */
  function owns(resident: MaybeResident): boolean {
    if (!resident || resident.actor !== actor) return false;
    const state = resident.furnitureState(key);
    if (preparationToken) {
      if (state?.preparationToken !== preparationToken) return false;
      if (state.status === "preparing" || state.status === "rejected") return state.owned;
      if (!state.requestToken) return false;
      [ownerToken, preparationToken] = [state.requestToken, undefined];
    }
    const running = resident.actionRequest() ?? ownerToken;
    if (ownerToken && (state?.requestToken !== ownerToken || running !== ownerToken)) return false;
    return !wasObserved || state?.owned === true || state?.status === "rejected";
  }

  return {
    owns,
    isSameResident,
    observe(state: FurnitureActionState | null) {
      if (state && state.status !== "preparing")
        wasObserved ||= state.owned || state.status === "contact";
    },
    /** The resident is at the furniture because of this very command, whatever became of its state. */
    holdsResident: (resident: MaybeResident) =>
      Boolean(ownerToken) &&
      isSameResident(resident) &&
      resident.actionRequest() === ownerToken &&
      resident.atFurniture(key),
  };
}
