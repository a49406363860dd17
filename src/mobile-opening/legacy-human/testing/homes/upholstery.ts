import {
  BoxGeometry,
  type BufferAttribute,
  type BufferGeometry,
  CylinderGeometry,
  Mesh,
  SphereGeometry,
} from "three";
import type { Triple } from "../../../../lib/numbers.ts";

/** A solid between two heights, in the middle of `x` and `z` unless told otherwise. */
interface Place {
  x?: number;
  z?: number;
  /** Radians by which its top leans back, towards -z, about its bottom. */
  lean?: number;
}

function placed(geometry: BufferGeometry, bottom: number, height: number, place: Place): Mesh {
  const { x = 0, z = 0, lean = 0 } = place;
  const mesh = new Mesh(geometry.translate(0, height / 2, 0));
  mesh.position.set(x, bottom, z);
  mesh.rotation.x = -lean;
  return mesh;
}

/** A board, a panel or a hard block. */
export function board([width, height, depth]: Triple, bottom: number, place: Place = {}): Mesh {
  return placed(new BoxGeometry(width, height, depth), bottom, height, place);
}

/** An upholstered block whose top rises by `crown` towards its middle. */
export function padding(size: Triple, bottom: number, place: Place & { crown?: number } = {}) {
  const { crown = 0.02, ...at } = place;
  const [width, height, depth] = size;
  const geometry = new BoxGeometry(width, height, depth, 8, 1, 8);
  const points = geometry.attributes.position as BufferAttribute;
  for (let i = 0; i < points.count; i += 1) {
    if (points.getY(i) < 0) continue;
    const across = 1 - ((2 * points.getX(i)) / width) ** 2;
    const along = 1 - ((2 * points.getZ(i)) / depth) ** 2;
    points.setY(i, height / 2 - crown * (1 - across * along));
  }
  geometry.computeVertexNormals();
  return placed(geometry, bottom, height, at);
}

/** A round post, seat or pot; `foot` is its radius below. */
export function turned(
  radius: number,
  height: number,
  bottom: number,
  place: Place & { foot?: number } = {},
) {
  const { foot = radius, ...at } = place;
  return placed(new CylinderGeometry(radius, foot, height, 20), bottom, height, at);
}

/** A ball pressed to a size. */
export function ball([width, height, depth]: Triple, bottom: number, place: Place = {}): Mesh {
  const geometry = new SphereGeometry(0.5, 20, 14).scale(width, height, depth);
  return placed(geometry, bottom, height, place);
}
