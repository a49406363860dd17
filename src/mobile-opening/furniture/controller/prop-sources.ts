import type { PropSource } from "./room-prop.ts";

/**
 * All props, each with the rooms that may have it. Their code is fetched on demand; then they are made
 * in this order, and of two that offer the same action the earlier one answers for it.
 */
export const PROP_SOURCES: readonly PropSource[] = [
  {
    wanted: ({ metadata }) => metadata.roomKey === "studio",
    load: async () => (await import("./wall-pictures.ts")).createWallPictures,
  },
];
