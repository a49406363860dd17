import { cross, normalize, type Vec3 } from "../mesh/patch.ts";
import { type Bounds, boundsOf } from "../mesh/triangles.ts";
import type { Item, Room } from "../rooms/room.ts";

/**
 * The home screen's first look at a room, on a phone: a cover stands in the room's place until the
 * room is there, and must not be told from it. Radians, and CSS pixels of the page.
 */
const YAW = 0.72;
const PITCH = Math.atan(0.78);
const FIELD_OF_VIEW = Math.PI / 5;
const PAGE = { width: 390, height: 844 };
const SIDE_MARGIN = 4;
/** How far down in a cover the middle of the room is seen. */
const ROOM_CENTRE = 0.46;

export interface CoverCamera {
  eye: Vec3;
  /** What the cut-away leaves of the room. */
  seen: readonly Item[];
  /** Direction through a point of the picture, −1…1 each way, upwards positive. */
  direction(x: number, y: number): Vec3;
}

/** The camera for a square picture as wide as the page. */
export function homeCamera(room: Room): CoverCamera {
  const away: Vec3 = [
    Math.sin(YAW) * Math.cos(PITCH),
    Math.sin(PITCH),
    Math.cos(YAW) * Math.cos(PITCH),
  ];
  const right: Vec3 = [Math.cos(YAW), 0, -Math.sin(YAW)];
  const up = cross(away, right);
  const focalLength = PAGE.height / 2 / Math.tan(FIELD_OF_VIEW / 2);
  const reach = PAGE.width / 2 / focalLength;

  const drawn = room.items.filter(({ bakeOnly }) => !bakeOnly);
  const { min, max } = boundsOf(drawn.flatMap(({ patches }) => patches));
  const target = min.map((value, axis) => (value + max[axis]!) / 2) as Vec3;
  const eyeAt = (distance: number) =>
    target.map((value, axis) => value + away[axis]! * distance) as Vec3;
  const hidden = hiddenEdges(room.floor, eyeAt(PAGE.width));
  const seen = drawn.filter(({ edge }) => edge === undefined || !hidden.has(edge));
  const distances = seen
    .flatMap(({ patches }) => corners(boundsOf(patches)))
    .map((corner) => {
      const aside = Math.abs(along(corner, target, right));
      return along(corner, target, away) + (aside * focalLength) / (PAGE.width / 2 - SIDE_MARGIN);
    });
  return {
    eye: eyeAt(Math.max(...distances)),
    seen,
    direction(x, y) {
      const rise = y - 1 + 2 * ROOM_CENTRE;
      return normalize(
        away.map((value, axis) => (right[axis]! * x + up[axis]! * rise) * reach - value) as Vec3,
      );
    },
  };
}

function corners({ min, max }: Bounds): Vec3[] {
  return Array.from({ length: 8 }, (_, corner) => [
    (corner & 1 ? max : min)[0],
    (corner & 2 ? max : min)[1],
    (corner & 4 ? max : min)[2],
  ]);
}

/** How far a point lies from another in a direction. */
function along(point: Vec3, from: Vec3, direction: Vec3): number {
  return direction.reduce((sum, value, axis) => sum + value * (point[axis]! - from[axis]!), 0);
}

/** Numbers of the outline's edges whose walls stand between the eye and the room. */
function hiddenEdges({ minX, maxX, minZ, maxZ }: Room["floor"], eye: Vec3): Set<number> {
  const outside = [eye[2] > maxZ, eye[0] > maxX, eye[2] < minZ, eye[0] < minX];
  return new Set(outside.flatMap((hidden, edge) => (hidden ? [edge] : [])));
}
