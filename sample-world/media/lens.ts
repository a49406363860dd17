/**
 * The camera of all pictures made here: a long lens that looks down into a room cut open. Its
 * picture is a square; places in it count in sides of that square from its middle, y down, so that
 * a picture is moved and enlarged without another look at the room.
 */
export type Point = readonly [x: number, y: number, z: number];

export interface View {
  /** What the camera looks at, in metres. */
  target: Point;
  /** Radians: around the vertical from the z axis, and down. */
  yaw: number;
  pitch: number;
}

export const FIELD_OF_VIEW = 24;
/** Metres that the square shows at the target. */
export const PICTURE_SIDE = 12;
export const DISTANCE = PICTURE_SIDE / 2 / Math.tan((FIELD_OF_VIEW / 360) * Math.PI);

/** Unit vectors of the camera: to the right, up, and from the target to the camera. */
export function axes({ yaw, pitch }: View): [right: Point, up: Point, away: Point] {
  const [sin, cos] = [Math.sin(yaw), Math.cos(yaw)];
  const [rise, reach] = [Math.sin(pitch), Math.cos(pitch)];
  return [
    [cos, 0, -sin],
    [-sin * rise, reach, -cos * rise],
    [sin * reach, rise, cos * reach],
  ];
}

export function project(point: Point, view: View): [x: number, y: number] {
  const offset = point.map((value, axis) => value - view.target[axis]!);
  const [across, up, toward] = axes(view).map((axis) =>
    axis.reduce((sum, value, at) => sum + value * offset[at]!, 0),
  ) as [number, number, number];
  const scale = DISTANCE / (DISTANCE - toward) / PICTURE_SIDE;
  return [across * scale, -up * scale];
}
