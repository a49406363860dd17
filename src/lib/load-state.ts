const FAILED_LOAD_STATES = ["error", "failed", "invalid", "unsupported", "unavailable"];

/** Whether `data-load-state` of the room's viewport tells that no room will come by itself. */
export const isFailedLoadState = (state: string | null | undefined): boolean =>
  FAILED_LOAD_STATES.includes(state ?? "");
