import { REVIEWED_ROOMS } from "../props/reviewed-rooms.ts";
import type { FurnitureWorld } from "../world/furniture-world.ts";
import type { PropSource } from "./room-prop.ts";

const { bedroom, cafe, greyblue } = REVIEWED_ROOMS;

const inStudio = ({ metadata }: FurnitureWorld) => metadata.roomKey === "studio";
const inRooms =
  (...rooms: { roomId: string }[]) =>
  ({ metadata }: FurnitureWorld) =>
    rooms.some(({ roomId }) => roomId === metadata.shareId);

/**
 * All props, each with the rooms that may have it. Their code is fetched on demand; then they are made
 * in this order, and of two that offer the same action the earlier one answers for it.
 */
export const PROP_SOURCES: readonly PropSource[] = [
  {
    wanted: inStudio,
    load: async () => (await import("./wall-pictures.ts")).createWallPictures,
  },
  {
    wanted: inRooms(cafe, greyblue),
    load: async () => (await import("../props/lamps/lamp-prop.ts")).createLampProp,
  },
  {
    wanted: inStudio,
    load: async () => (await import("../props/curtain/curtain-prop.ts")).createCurtainProp,
  },
  {
    wanted: inStudio,
    load: async () => (await import("../props/ink/ink-prop.ts")).createInkProp,
  },
  {
    wanted: ({ metadata }) => metadata.roomKey !== undefined,
    load: async () => (await import("../memory/memory-props.ts")).createMemoryProps,
  },
  {
    wanted: inRooms(bedroom, cafe, greyblue),
    load: async () => (await import("../sound/sound-props.ts")).createSoundProp,
  },
  {
    wanted: inRooms(greyblue),
    load: async () =>
      (await import("../existing-daily/existing-daily-runtime.ts")).createExistingDailyRuntime,
  },
];
