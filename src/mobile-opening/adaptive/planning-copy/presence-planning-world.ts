import { sameItems } from "../../../lib/same-items.ts";
import type { GeometryQueries } from "../../geometry/presence-geometry-runtime.ts";
import type { FurnitureAnchor, ResidentRoom } from "../../room-model/resident-room.ts";

type PinnedRoom = Partial<Pick<ResidentRoom, "actionGeometry" | "geometryRoot" | "furniture">> & {
  graph?: object;
};

const SURFACES_BY_ACTION = new Map<string | null, readonly string[]>([
  [null, ["seatSurface", "deskSurface", "contactSurface"]],
  ["relax", ["seatSurface"]],
  ["read", ["seatSurface", "deskSurface"]],
  ["sleep", ["contactSurface"]],
]);
const RAW_FIELDS = [
  "yaw",
  "surface",
  "floorY",
  "category",
  "sourceCategory",
  "orientationSource",
  "measuredBedCandidateSource",
];

export interface PlanningWorld {
  readonly geometry: GeometryQueries | undefined;
  readonly revision: number | null;
  readonly graph: object | undefined;
  /** Whether the room and the anchor are still those that were captured. */
  current(): boolean;
}

function fingerprint(anchor: FurnitureAnchor): string {
  const { position, approach, quaternion, bounds } = anchor;
  const lists = [position, approach, quaternion, bounds?.min, bounds?.max];
  return JSON.stringify([
    lists.map((value) => value?.toArray() ?? null),
    Object.fromEntries(RAW_FIELDS.map((field) => [field, Reflect.get(anchor, field)])),
  ]);
}

/** Pins the room, and of `source` what the action `id` rests on; without an id, all its surfaces. */
export function capturePlanningWorld(
  room: PinnedRoom,
  source: FurnitureAnchor | null = null,
  { id = null }: { id?: string | null } = {},
): PlanningWorld {
  const references = ["seatFrame", "poseGeometry", ...(SURFACES_BY_ACTION.get(id) ?? [])];
  const read = () => {
    const { actionGeometry, geometryRoot, graph, furniture } = room;
    const pins: unknown[] = [actionGeometry, geometryRoot, graph, furniture];
    pins.push(actionGeometry?.getRevision());
    for (const item of furniture ?? []) pins.push(item, item.nodes, ...item.nodes);
    if (source) {
      for (const field of references) pins.push(Reflect.get(source, field));
      pins.push(...(source.nodes ?? []), fingerprint(source));
    }
    return pins;
  };
  const pinned = read();
  return {
    geometry: room.actionGeometry,
    revision: room.actionGeometry?.getRevision() ?? null,
    graph: room.graph,
    current: () => sameItems(read(), pinned),
  };
}
