// Not built yet: the camera's way from a piece of furniture to the resident.
import type { RoomInteractions } from "../furniture/room-interactions.ts";
import type { CompanionFocusContext } from "../home/context-records.ts";
import type { InteractionTarget } from "./room-presence-group.ts";

export interface FocusRequest {
  focus: "resident";
  interaction?: InteractionTarget;
  performance?: Record<string, unknown>;
}

export interface CompanionFocusHandoffOptions {
  getContext(): CompanionFocusContext;
  getFurniture(): RoomInteractions | undefined;
  /** The ambient mode's entry. */
  enter(request: FocusRequest): Promise<boolean | undefined>;
  /** Its hidden flag cancels a waiting request. */
  events: Document;
}

export function createCompanionFocusHandoff(_options: CompanionFocusHandoffOptions) {
  return {
    enter: async (_request: FocusRequest): Promise<boolean | undefined> => false,
    cancel() {},
  };
}

export type CompanionFocusHandoff = ReturnType<typeof createCompanionFocusHandoff>;
