import type { Vec3 } from "../mesh/patch.ts";
import { cross, normalize } from "../mesh/patch.ts";
import type { Room } from "../rooms/room.ts";

/** A camera that looks at a point in the room from a direction and a distance. */
export interface CoverView {
  target: Vec3;
  yaw: number;
  pitch: number;
  distance: number;
  /** Field of view in degrees; covers are square. */
  angle?: number;
}

/** The home screen's first look at a room. */
export const HOME_YAW = 0.72;
export const HOME_PITCH = Math.atan(0.78);

export interface CoverCamera {
  eye: Vec3;
  /** Direction through a point of the picture, −1…1 each way, upwards positive. */
  direction(x: number, y: number): Vec3;
}

export function aimCamera(view: CoverView): CoverCamera {
  const { target, yaw, pitch, distance, angle = 34 } = view;
  const away: Vec3 = [
    Math.sin(yaw) * Math.cos(pitch),
    Math.sin(pitch),
    Math.cos(yaw) * Math.cos(pitch),
  ];
  const right: Vec3 = [Math.cos(yaw), 0, -Math.sin(yaw)];
  const up = cross(away, right);
  const reach = Math.tan((angle * Math.PI) / 360);
  return {
    eye: [0, 1, 2].map((axis) => target[axis]! + away[axis]! * distance) as Vec3,
    direction: (x, y) =>
      normalize(
        [0, 1, 2].map(
          (axis) => right[axis]! * x * reach + up[axis]! * y * reach - away[axis]!,
        ) as Vec3,
      ),
  };
}

/** Numbers of the outline's edges whose walls stand between the eye and the room. */
export function hiddenEdges({ minX, maxX, minZ, maxZ }: Room["floor"], eye: Vec3): Set<number> {
  const outside = [eye[2] > maxZ, eye[0] > maxX, eye[2] < minZ, eye[0] < minX];
  return new Set(outside.flatMap((hidden, edge) => (hidden ? [edge] : [])));
}
