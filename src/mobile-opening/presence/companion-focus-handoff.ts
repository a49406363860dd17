// Not built yet: the camera's way from a piece of furniture to the resident.
import type { CompanionFocusContext } from "./presence-context.ts";

/** What the hand-off asks of the room's furniture. */
export interface FocusFurniture {
  readonly busy: boolean;
  requestClose(): void;
}

export interface FocusRequest {
  focus: "resident";
  interaction?: object;
  performance?: Record<string, unknown>;
}

export interface CompanionFocusHandoffOptions {
  getContext(): CompanionFocusContext;
  getFurniture(): FocusFurniture | undefined;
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
