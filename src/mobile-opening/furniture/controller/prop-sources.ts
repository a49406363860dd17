import { REVIEWED_ROOMS } from "../props/reviewed-rooms.ts";
import type { FurnitureWorld } from "../world/furniture-world.ts";
import type { CreateProp, PropSource } from "./room-prop.ts";

const { bedroom, cafe, greyblue } = REVIEWED_ROOMS;

const inStudio = ({ metadata }: FurnitureWorld) => metadata.roomKey === "studio";
const inRooms =
  (...rooms: { roomId: string }[]) =>
  ({ metadata }: FurnitureWorld) =>
    rooms.some(({ roomId }) => roomId === metadata.shareId);

/**
 * Who answers for which kinds of action, and in which rooms; seats and beds are the resident's, and so
 * are plants where there is one. A prop's code is fetched on demand; then the props are made in this
 * order, and of two that offer the same action the earlier one answers for it. A kind whose row has no
 * code gets no dot.
 */
export const PROP_SOURCES: readonly PropSource[] = [
  {
    kinds: ["photo"],
    wanted: inStudio,
    load: async () => (await import("./wall-pictures.ts")).createWallPictures,
  },
  {
    kinds: ["lamp"],
    wanted: inRooms(cafe, greyblue),
    load: async () => (await import("../props/lamps/lamp-prop.ts")).createLampProp,
  },
  {
    kinds: ["curtain"],
    wanted: inStudio,
    load: async () => (await import("../props/curtain/curtain-prop.ts")).createCurtainProp,
  },
  {
    kinds: ["graffiti"],
    wanted: inStudio,
    load: async () => (await import("../props/ink/ink-prop.ts")).createInkProp,
  },
  {
    kinds: ["album", "digital-album", "guestbook"],
    wanted: ({ metadata }) => metadata.roomKey !== undefined,
    load: async () => (await import("../memory/memory-props.ts")).createMemoryProps,
  },
  {
    kinds: ["gramophone", "cd-player", "computer"],
    wanted: inRooms(bedroom, cafe, greyblue),
    load: async () => (await import("../sound/sound-props.ts")).createSoundProp,
  },
  {
    kinds: ["existing-reader"],
    wanted: inRooms(greyblue),
    load: async () =>
      (await import("../existing-daily/existing-daily-runtime.ts")).createExistingDailyRuntime,
  },
  // Pictures and films on planes and published surfaces; albums in baked frames.
  { kinds: ["album", "digital-album", "computer"] },
  // The board product, and the private boards.
  { kinds: ["original-board", "graffiti", "guestbook"] },
  // The radio product, which opens outside the object view.
  { kinds: ["radio"] },
  // Plant care without the resident.
  { kinds: ["watering"] },
  // Everyday things besides the reader.
  {
    kinds: [
      "existing-focus",
      "focus-clock",
      "reading-book",
      "drink-station",
      "desk-fan",
      "aroma-humidifier",
    ],
  },
];

/** The prop, held to the kinds of its row. */
const routed =
  (create: CreateProp, kinds: readonly string[]): CreateProp =>
  (host) => {
    const prop = create(host);
    if (!prop) return undefined;
    // A copy would lose the methods of a prop that is an instance of a class.
    const offered = prop.actions.bind(prop);
    prop.actions = () => offered().filter(({ kind }) => kinds.includes(kind));
    return prop;
  };

/** A prop whose code doesn't arrive costs the room only that prop. */
export async function fetchProps(
  world: FurnitureWorld,
  sources = PROP_SOURCES,
): Promise<CreateProp[]> {
  const arrivals = await Promise.allSettled(
    sources.flatMap(({ kinds, wanted, load }) =>
      load && wanted?.(world) ? [load().then((create) => routed(create, kinds))] : [],
    ),
  );
  return arrivals.flatMap((arrival) => (arrival.status === "fulfilled" ? [arrival.value] : []));
}
