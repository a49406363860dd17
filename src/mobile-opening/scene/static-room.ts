import type { Camera, Object3D, Vector3Like } from "three";
import type { RoomCutaway } from "../room-files/room-manifest.ts";
import { type FloorLayersResult, prepareCoplanarFloorLayers } from "./coplanar-floor-layers.ts";

export type { RoomCutaway };

export interface StaticRoom {
  readonly floorLayers: FloorLayersResult;
  /** Hides the walls between the camera and the room; free while the camera's x and z stay. */
  update(camera: Camera): void;
}

/** A wall's edge in plan coordinates (x, -z): its midpoint and its direction. */
interface WallEdge {
  node: Object3D;
  mx: number;
  my: number;
  dx: number;
  dy: number;
}

/** The room whose cut-away last set a wall's visibility, and the value it set. */
const owners = new WeakMap<Object3D, { root: Object3D; visible: boolean }>();

const isPlanPoint = (point: unknown) =>
  Array.isArray(point) && Number.isFinite(point[0]) && Number.isFinite(point[1]);

/** The floor's outline as the manifest gives it; empty when it is absent or damaged. */
function outlineOf(cutaway?: RoomCutaway | null): RoomCutaway["polygon"] {
  const polygon = cutaway?.polygon;
  return Array.isArray(polygon) && polygon.every(isPlanPoint) ? polygon : [];
}

/** 1 for a polygon listed counter-clockwise, -1 for clockwise, 0 for one without area. */
function orientation(polygon: RoomCutaway["polygon"]): number {
  let area = 0;
  polygon.forEach(([x, y], index) => {
    const [nextX, nextY] = polygon[(index + 1) % polygon.length];
    area += x * nextY - nextX * y;
  });
  return Math.sign(area);
}

function wallEdge(node: Object3D, cutaway?: RoomCutaway | null): WallEdge | undefined {
  const index = cutaway?.nodeEdges?.[node.userData.name ?? node.name];
  if (index === undefined || !Number.isInteger(index)) return;
  const polygon = outlineOf(cutaway);
  const start = polygon[index];
  if (!start) return;
  const end = polygon[(index + 1) % polygon.length];
  return {
    node,
    mx: (start[0] + end[0]) / 2,
    my: (start[1] + end[1]) / 2,
    dx: end[0] - start[0],
    dy: end[1] - start[1],
  };
}

/** A wall shows while the eye is on the room's side of its edge line, or on the line. */
function shows({ mx, my, dx, dy }: WallEdge, eyeX: number, eyeZ: number, turn: number): boolean {
  return turn * (dy * (eyeX - mx) - dx * (-eyeZ - my)) <= 0;
}

/** Whether the cut-away would show a wall from `eye`; undefined for a node that it doesn't govern. */
export function cutawayNodeVisibleAt(
  node: Object3D,
  eye: Vector3Like,
  cutaway?: RoomCutaway | null,
): boolean | undefined {
  const edge = wallEdge(node, cutaway);
  return edge && shows(edge, eye.x, eye.z, orientation(outlineOf(cutaway)));
}

/** Walls are judged by this eye, not by the camera that last set their `visible`. */
export function isShownFrom(
  node: Object3D | null,
  eye: Vector3Like,
  cutaway?: RoomCutaway,
): boolean {
  if (!node) return true;
  const isShown = cutawayNodeVisibleAt(node, eye, cutaway) ?? node.visible;
  return isShown && isShownFrom(node.parent, eye, cutaway);
}

/** False once something else changed the wall; undefined when this room's cut-away never set it. */
export function staticRoomVisibilityCurrent(root: Object3D, node: Object3D): boolean | undefined {
  const owner = owners.get(node);
  return owner?.root === root ? owner.visible === node.visible : undefined;
}

/** Freezes a baked room's transforms, layers its carpets and hides walls that stand in the camera's way. */
export function prepareStaticRoom(root: Object3D, cutaway?: RoomCutaway | null): StaticRoom {
  root.updateWorldMatrix(true, true);
  const floorLayers = prepareCoplanarFloorLayers(root);
  const turn = orientation(outlineOf(cutaway));
  const walls: WallEdge[] = [];
  root.traverse((node) => {
    node.matrixAutoUpdate = false;
    const edge = wallEdge(node, cutaway);
    if (!edge) return;
    owners.set(node, { root, visible: node.visible });
    walls.push(edge);
  });

  let x = Number.NaN;
  let z = Number.NaN;
  return {
    floorLayers,
    update({ position }) {
      if (position.x === x && position.z === z) return;
      ({ x, z } = position);
      for (const wall of walls) {
        const visible = shows(wall, x, z, turn);
        wall.node.visible = visible;
        owners.set(wall.node, { root, visible });
      }
    },
  };
}
