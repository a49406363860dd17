import { bend, type Patch, type Placement, place, placePoint, type Vec3 } from "../mesh/patch.ts";
import type { Rgb } from "../paint/paint.ts";

/** Lighting states in the order of the day. */
export const STATES = ["day_open_off", "evening_open_off", "night_open_on"] as const;

/** "day", "evening" or "night". */
export const lightOf = (state: (typeof STATES)[number]) => state.split("_")[0]!;

/** A piece of the room: a mesh of the model. */
export interface Item {
  /** Negative for the building, from 0 for furniture. Items that share one are parts of one piece. */
  instance: number;
  name: string;
  category: string;
  patches: Patch[];
  /** Fixed atlas, for pieces that other modules look up by mesh name. */
  atlas?: string;
  instanceId?: string;
  assetId?: string;
  /** Further node extras, such as `opening_kind`. */
  extras?: Record<string, unknown>;
  /** Edge of the floor outline on which this wall stands; hidden with it. */
  edge?: number;
  /** Takes part in the bake, but not in the model: the ceiling that nobody sees from above. */
  bakeOnly?: boolean;
  placement?: Placement;
  light?: Light;
}

/** An opening that lets the sky in: a rectangle in the plane of the window. */
export interface Portal {
  center: Vec3;
  /** Half the width and half the height as vectors. */
  across: Vec3;
  up: Vec3;
  /** Points into the room. */
  normal: Vec3;
}

/** The light of a lamp, as the lamp's builder places it. */
export interface Light {
  position: Vec3;
  radius: number;
  color: Rgb;
  /** Strength by lighting state; 0 is off. */
  power: readonly [number, number, number];
}

/** A light where it shines in the room, with the furniture instance that holds it. */
export interface Lamp extends Light {
  instance: number;
}

export interface DayLight {
  /** Direction in which the sunlight travels. */
  sun: Vec3;
  sunColor: Rgb;
  /** Light from the upper and from the lower half of the view outside. */
  sky: Rgb;
  ground: Rgb;
  /** Soft light from above, as if the ceiling glowed faintly; keeps the far corners friendly. */
  fill: Rgb;
  exposure: number;
  /** Colour balance of the finished picture. */
  balance: Rgb;
}

export interface Room {
  key: string;
  title: string;
  /** Inner floor rectangle in metres. */
  floor: { minX: number; maxX: number; minZ: number; maxZ: number };
  items: Item[];
  portals: Portal[];
  lamps: Lamp[];
  lights: readonly [DayLight, DayLight, DayLight];
  atlases: { id: string; size: number }[];
}

/** A room as it is designed; its lamps come from its items. */
export type RoomPlan = Omit<Room, "lamps">;

/** Stands an item in the room; its patches and its light are built around the origin. */
export function stand(item: Item): Item {
  const { placement, light } = item;
  if (!placement) return item;
  return {
    ...item,
    patches: place(item.patches, placement),
    light: light && { ...light, position: placePoint(light.position, placement) },
  };
}

/** Metres from a wall at which leaves begin to give way. */
const LEAF_SPACE = 0.06;

/** Lays the leaves of a standing plant along the walls that they would grow through. */
export function keepOffWalls(patches: readonly Patch[], floor: Room["floor"]): Patch[] {
  const giveWay = (distance: number) =>
    distance < LEAF_SPACE ? LEAF_SPACE ** 2 / (2 * LEAF_SPACE - distance) : distance;
  const between = (place: number, min: number, max: number) =>
    place < (min + max) / 2 ? min + giveWay(place - min) : max - giveWay(max - place);
  return bend(patches, ([x, y, z]) => [
    between(x, floor.minX, floor.maxX),
    y,
    between(z, floor.minZ, floor.maxZ),
  ]);
}

/** The items of each piece, in the room's order. */
export function piecesOf(items: readonly Item[]): Item[][] {
  const instances = new Set(items.map(({ instance }) => instance));
  return [...instances].map((number) => items.filter(({ instance }) => instance === number));
}
