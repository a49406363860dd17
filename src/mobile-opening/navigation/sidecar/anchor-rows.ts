/** Anchors as sidecars store them, and back again. */
import { Quaternion, type QuaternionTuple } from "three";
import { isTriple, type Triple } from "../../../lib/numbers.ts";
import { type AnchorGroup, includesBed } from "../../body/furniture-categories.ts";
import type { BedFrame } from "../../legacy-human/placement/placement-types.ts";
import type {
  FurnitureAnchor,
  FurnitureItem,
  RoomAnchors,
  UnavailableAction,
} from "../../room-model/resident-room.ts";
import { toPoint, toTriple } from "../graph/polylines.ts";
import { isSameData } from "./canonical-json.ts";
import { type StoredBounds, storedBounds } from "./geometry-layout.ts";
import { isBounds, isNumber, isText, listOf, orNone, recordOf } from "./shape-rules.ts";

export interface AnchorRow {
  key: string;
  category: string | null;
  bounds: StoredBounds;
  approach: Triple;
  yaw: number;
  surface: number | null;
  floorY: number | null;
  position: Triple | null;
  quaternion: QuaternionTuple | null;
  /** Of a bed whose headboard was measured; `forward` points to the feet. */
  bedOrientation?: { centre: Triple; forward: Triple; yaw: number };
}

export type AnchorRows = Record<AnchorGroup, AnchorRow[]>;

export interface StoredAnchor extends FurnitureAnchor {
  legacy?: true;
  orientationSource?: string;
  orientationFrame?: { current(): BedFrame };
}

const MEASURED = "measured-headboard";

const isGroup = listOf(
  recordOf({
    key: isText,
    category: orNone(isText),
    bounds: isBounds,
    approach: isTriple,
    yaw: isNumber,
    surface: orNone(isNumber),
    floorY: orNone(isNumber),
    position: orNone(isTriple),
    quaternion: orNone(listOf(isNumber, 4, 4)),
    bedOrientation: orNone(recordOf({ centre: isTriple, forward: isTriple, yaw: isNumber })),
  }),
);

export const isAnchorRows = recordOf({ beds: isGroup, seats: isGroup, plants: isGroup });

export const mapGroups = <From, To>(
  { beds, seats, plants }: Record<AnchorGroup, readonly From[]>,
  convert: (one: From) => To,
) => ({ beds: beds.map(convert), seats: seats.map(convert), plants: plants.map(convert) });

export function anchorRow(anchor: StoredAnchor): AnchorRow {
  const { key, category, yaw, surface = null, floorY = null, position, quaternion } = anchor;
  const frame = anchor.orientationSource === MEASURED ? anchor.orientationFrame?.current() : null;
  return {
    key,
    category,
    bounds: storedBounds(anchor.bounds),
    approach: toTriple(anchor.approach),
    yaw,
    surface,
    floorY,
    position: position ? toTriple(position) : null,
    quaternion: quaternion?.toArray() ?? null,
    ...(frame && {
      bedOrientation: {
        ...frame,
        centre: toTriple(frame.centre),
        forward: toTriple(frame.forward),
      },
    }),
  };
}

function anchorOf(item: FurnitureItem, row: AnchorRow, check: () => void): StoredAnchor {
  const { surface, floorY, position, quaternion, bedOrientation: frame } = row;
  return {
    ...item,
    approach: toPoint(row.approach),
    yaw: row.yaw,
    legacy: true,
    ...(surface != null && { surface }),
    ...(floorY != null && { floorY }),
    ...(position && { position: toPoint(position) }),
    ...(quaternion && { quaternion: new Quaternion(...quaternion) }),
    ...(frame && {
      orientationSource: MEASURED,
      orientationFrame: {
        current() {
          check();
          return { centre: toPoint(frame.centre), forward: toPoint(frame.forward), yaw: frame.yaw };
        },
      },
    }),
  };
}

/** Null when any row's furniture is gone, is of another kind, or stands elsewhere. */
export function bindAnchors(
  rows: AnchorRows,
  furniture: readonly FurnitureItem[],
  check: () => void,
): RoomAnchors | null {
  const anchors = mapGroups(rows, (row) => {
    const item = furniture.find(({ key }) => key === row.key);
    const isSame =
      item?.category === row.category && isSameData(row.bounds, storedBounds(item.bounds));
    return isSame ? anchorOf(item, row, check) : null;
  });
  return Object.values(anchors).flat().includes(null) ? null : (anchors as RoomAnchors);
}

/** The members of a room that tell of its furniture. The first anchor of each kind is preferred. */
export const furnished = (
  furniture: FurnitureItem[],
  anchors: RoomAnchors,
  unavailable: readonly UnavailableAction[],
) => ({
  furniture,
  anchors,
  unavailableActions: unavailable.map((action) => ({ ...action })),
  bed: anchors.beds.at(0) ?? null,
  work: anchors.seats.at(0) ?? null,
  relax: anchors.seats.at(0) ?? null,
  plant: anchors.plants.at(0) ?? null,
  hasBed: includesBed(furniture),
});
