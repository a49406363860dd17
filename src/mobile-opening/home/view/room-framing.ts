import { Box3, type Object3D, Vector3 } from "three";
import { clamp } from "../../../lib/numbers.ts";
import { cutawayNodeVisibleAt, type RoomCutaway } from "../../scene/static-room.ts";
import type { PageElements } from "../page-elements.ts";

export interface CameraBasis {
  /** From the point looked at to the camera. */
  direction: Vector3;
  right: Vector3;
  up: Vector3;
}

/** Unit vectors of a camera at these angles, radians. */
export function cameraBasis({ yaw, pitch }: { yaw: number; pitch: number }): CameraBasis {
  const direction = new Vector3(
    Math.sin(yaw) * Math.cos(pitch),
    Math.sin(pitch),
    Math.cos(yaw) * Math.cos(pitch),
  );
  const right = new Vector3(Math.cos(yaw), 0, -Math.sin(yaw));
  return { direction, right, up: direction.clone().cross(right) };
}

/** Free space around the projection of the room's centre, CSS pixels. */
export interface OpenArea {
  above: number;
  below: number;
  /** To either side. */
  beside: number;
}

/** How far down in a room's first view its centre is seen. */
const ROOM_CENTRE = 0.46;
/** Air around the room's outline, CSS pixels. */
const MARGIN = 12;
const SIDE_MARGIN = 4;
/** Of the caption on generated content, which stands between the room and the time panel. */
const DISCLOSURE_HEIGHT = 13;

/**
 * Where the room is shown: around `middle`, which lies halfway between the header and the time panel.
 * On wide screens the caption hangs below the header, and the room rises beside it as far as its
 * walls, which fall away to the left, stay clear of it. All in CSS pixels from the page's top.
 */
export function measureStage({ viewport, homeTop, caption, timePanel }: PageElements): {
  top: number;
  bottom: number;
  middle: number;
  area: OpenArea;
} {
  const width = viewport.offsetWidth;
  const headerEnd = homeTop.offsetTop + homeTop.offsetHeight;
  const middle = (headerEnd + timePanel.offsetTop) / 2;
  const beside = Math.max(0, width / 2 - homeTop.offsetLeft - caption.offsetWidth);
  const highest = Math.max(headerEnd, homeTop.offsetTop + caption.offsetHeight - beside / 2);
  const lowest = timePanel.offsetTop - DISCLOSURE_HEIGHT;
  const height = Math.min((middle - highest) / ROOM_CENTRE, (lowest - middle) / (1 - ROOM_CENTRE));
  const top = middle - height * ROOM_CENTRE;
  const bottom = top + height;
  return {
    top,
    bottom,
    middle,
    area: {
      above: middle - top - MARGIN,
      below: bottom - middle - MARGIN,
      beside: width / 2 - SIDE_MARGIN,
    },
  };
}

export interface FramingInput {
  root: Object3D;
  cutaway: RoomCutaway | undefined;
  /** The room's centre, world space. */
  target: Vector3;
  basis: CameraBasis;
  /** Camera distance at zoom 1, metres. */
  fittedDistance: number;
  /** Vertical field of view, radians. */
  fov: number;
  /** Height of the whole picture, CSS pixels. */
  height: number;
  area: OpenArea;
}

const MIN_ZOOM = 0.4;
const MAX_ZOOM = 1.25;

/**
 * The zoom at which everything visible of the room just fits the open area. Walls that are cut away
 * from this side don't count, so the room comes as near as it can.
 */
export function measureOverviewZoom(input: FramingInput): number {
  const { root, cutaway, target, basis, fittedDistance, fov, height, area } = input;
  const focal = height / 2 / Math.tan(fov / 2);
  const eye = basis.direction.clone().multiplyScalar(fittedDistance).add(target);
  const point = new Vector3();
  let distance = 0;
  root.updateWorldMatrix(true, true);
  visitBoxes(
    root,
    (node) => cutawayNodeVisibleAt(node, eye, cutaway) !== false,
    (box) => {
      for (let corner = 0; corner < 8; corner++) {
        point.set(
          corner & 1 ? box.max.x : box.min.x,
          corner & 2 ? box.max.y : box.min.y,
          corner & 4 ? box.max.z : box.min.z,
        );
        point.sub(target);
        const x = Math.abs(point.dot(basis.right));
        const y = point.dot(basis.up);
        const reach = Math.max(x / area.beside, y > 0 ? y / area.above : -y / area.below);
        distance = Math.max(distance, point.dot(basis.direction) + reach * focal);
      }
    },
  );
  return distance > 0 ? clamp(distance / fittedDistance, MIN_ZOOM, MAX_ZOOM) : 1;
}

/** Visits the world box of each mesh, without the branches that `enter` refuses. */
function visitBoxes(
  node: Object3D,
  enter: (node: Object3D) => boolean,
  visit: (box: Box3) => void,
): void {
  if (!enter(node)) return;
  const box = new Box3();
  const { geometry } = node as Object3D & {
    geometry?: { boundingBox: Box3 | null; computeBoundingBox(): void };
  };
  if (geometry) {
    if (!geometry.boundingBox) geometry.computeBoundingBox();
    if (geometry.boundingBox) visit(box.copy(geometry.boundingBox).applyMatrix4(node.matrixWorld));
  }
  for (const child of node.children) visitBoxes(child, enter, visit);
}
