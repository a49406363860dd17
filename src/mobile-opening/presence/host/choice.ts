import type { PageEvents } from "../../../lib/page-events.ts";
import {
  type CharacterChoice,
  type CompanionAsset,
  companionCharacterChoice,
  roomCharacterChoice,
} from "../../feed/room-cast.ts";
import { getCompanionAccount, getCompanionSelection } from "../companion-selection.ts";
import type { RoomPresenceOptions } from "../presence-operations.ts";
import type { PresenceStatus } from "./status.ts";

/** Two choices are the same resident exactly when these are equal. */
export const characterKey = (choice: CharacterChoice | undefined) =>
  choice ? `${choice.id}|${choice.modelUrl}|${choice.gender}|${choice.name}` : "";

/** The account's private companions, once all of them are known. */
export function readyPrivateState() {
  const { status, privateState } = getCompanionAccount();
  return status === "ready" && privateState?.status === "ready" ? privateState : undefined;
}

/** One of the account's own characters from the catalogue. */
export function privateCharacter(assetId: unknown): CharacterChoice | undefined {
  const character = readyPrivateState()?.characters?.find(({ asset_id }) => asset_id === assetId);
  return character && companionCharacterChoice({ character: character as CompanionAsset });
}

function isLoadable(value: unknown): value is CharacterChoice {
  const { available, id, modelUrl } = (value ?? {}) as Partial<CharacterChoice>;
  const secure = typeof modelUrl === "string" && modelUrl.startsWith("https://");
  return Boolean(available) && typeof id === "string" && secure;
}

/** Whom a host shows: its own rule's choice, else the room's cast, and without a room the account's. */
export function createResidentChoice(
  { getContext, getCharacterChoice }: RoomPresenceOptions,
  status: PresenceStatus,
) {
  let accountChoice: CharacterChoice | undefined;
  let ownedChoices: CharacterChoice[] = [];
  let shown: CharacterChoice | undefined;
  status.set("presenceCatalog", "guest");

  function selectedChoice(): CharacterChoice | undefined {
    if (getCharacterChoice) return getCharacterChoice(accountChoice, ownedChoices);
    const { room } = getContext();
    if (room) return roomCharacterChoice(room);
    const selection = readyPrivateState()?.selection;
    if (selection?.character_source === "catalog")
      return privateCharacter(selection.character_asset_id);
    return getCompanionSelection().humanVisible ? accountChoice : undefined;
  }

  function accountStatus(): string {
    const { status: loading, privateState } = getCompanionAccount();
    if (privateState && loading !== "ready") {
      if (privateState.status === "error") return "account-error";
      return privateState.status === "unauthenticated" ? "sign-in" : "account-loading";
    }
    if (!getCompanionSelection().humanVisible) return "private-empty";
    const known = accountChoice || privateState?.selection?.character_source === "catalog";
    return known ? "selected" : "identity-loading";
  }

  function selectionStatus(): string {
    if (getCharacterChoice) return selectedChoice() ? "selected" : "private-empty";
    const { room } = getContext();
    if (!room) return accountStatus();
    if (roomCharacterChoice(room)) return "selected";
    return room.companions?.character_source === "none" ? "room-empty" : "room-unconfigured";
  }

  return {
    selectedChoice,
    selectedKey: () => characterKey(selectedChoice()),
    /** Whose resident is shown or on its way. */
    get shown() {
      return shown;
    },
    isOutdated: () => characterKey(selectedChoice()) !== characterKey(shown),
    adoptSelected() {
      shown = selectedChoice();
      status.set("presenceIdentity", shown?.id ?? "");
    },
    reportSelection() {
      const selection = selectionStatus();
      status.set("presenceSource", getContext().room ? "room" : "account");
      status.set("presenceSelection", selection);
      if (!shown) status.set("presence", selection);
    },
    /** Takes the account shell's answer whole, or not at all. */
    hearAccount(answer: PageEvents["marquil:current-character"]): boolean {
      if (!answer || !Object.hasOwn(answer, "choice")) return false;
      const { choice, ownedChoices: owned } = answer;
      if (choice !== null && !isLoadable(choice)) return false;
      ownedChoices = Array.isArray(owned) ? owned.filter(isLoadable) : [];
      accountChoice = choice ?? undefined;
      return true;
    },
  };
}

export type ResidentChoice = ReturnType<typeof createResidentChoice>;
