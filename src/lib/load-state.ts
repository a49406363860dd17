const FAILED_LOAD_STATES = ["error", "failed", "invalid", "unsupported", "unavailable"];

/** Whether `data-load-state` of the room's viewport tells that no room will come by itself. */
export const isFailedLoadState = (state: string | null | undefined): boolean =>
  FAILED_LOAD_STATES.includes(state ?? "");

export type OpeningLoadStatus =
  "loading" | "ready" | "partial" | "degraded" | "failed" | "deferred" | "cancelled";

/** What one room load shows on the loading cover and in the page's status attributes. */
export interface OpeningLoadState {
  readonly generation: number;
  readonly status: OpeningLoadStatus;
  readonly phase: string;
  /** 0 to 1; 1 only when ready. */
  readonly value: number;
  readonly indeterminate: boolean;
  /** zh-CN source text. */
  readonly label: string;
  readonly reason: string | null;
}
