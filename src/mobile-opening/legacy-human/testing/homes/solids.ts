import {
  BufferGeometry,
  CylinderGeometry,
  LatheGeometry,
  Mesh,
  SphereGeometry,
  Vector2,
  Vector3,
} from "three";
import type { Triple } from "../../../../lib/numbers.ts";
import { block } from "../../../room-model/testing/box-room.ts";

/** A hard part between two corners: a board, a mattress, a post. */
export const board = (min: Triple, max: Triple): Mesh => block(undefined, min, max);

/** Moves every vertex. */
function bend(geometry: BufferGeometry, move: (point: Vector3) => void): BufferGeometry {
  const { position } = geometry.attributes;
  const point = new Vector3();
  for (let i = 0; i < position.count; i++) {
    move(point.fromBufferAttribute(position, i));
    position.setXYZ(i, point.x, point.y, point.z);
  }
  geometry.computeVertexNormals();
  return geometry;
}

/** Something stuffed, of this size around its middle. `power` 2 is a ball, 8 nearly a box. */
export function stuffed(size: Triple, centre: Triple, power = 4): Mesh {
  const half = new Vector3(...size).divideScalar(2);
  const swell = (point: Vector3) => {
    const norm = point.toArray().reduce((sum, value) => sum + Math.abs(value) ** power, 0);
    point.divideScalar(norm ** (1 / power)).multiply(half);
  };
  const mesh = new Mesh(bend(new SphereGeometry(1, 20, 14), swell));
  mesh.position.set(...centre);
  return mesh;
}

/** A cloth that lies between two corners, its top in folds of this height. */
export function folded(min: Triple, max: Triple, fold: number, phase: number): Mesh {
  const size = new Vector3(...max).sub(new Vector3(...min));
  const cloth = stuffed(size.toArray(), [0, 0, 0], 12);
  bend(cloth.geometry, (point) => {
    const wave = Math.sin(point.x * 9 + phase) * Math.sin(point.z * 7 + phase * 2);
    if (point.y > 0) point.y += (wave * fold) / 2;
  });
  cloth.position.set(...min).addScaledVector(size, 0.5);
  return cloth;
}

export function cylinder(radius: number, from: number, to: number, segments = 16): Mesh {
  const mesh = new Mesh(new CylinderGeometry(radius, radius, to - from, segments));
  mesh.position.y = (from + to) / 2;
  return mesh;
}

/** A straight stick between two places. */
export function stick(from: Triple, to: Triple, radius: number): Mesh {
  const [start, end] = [new Vector3(...from), new Vector3(...to)];
  const along = end.clone().sub(start);
  const mesh = new Mesh(new CylinderGeometry(radius, radius, along.length(), 6));
  mesh.position.copy(start).lerp(end, 0.5);
  mesh.quaternion.setFromUnitVectors(new Vector3(0, 1, 0), along.normalize());
  return mesh;
}

/** Turned around the vertical: radius and height of each ring, from the inside of its foot. */
export function turned(profile: readonly (readonly [number, number])[], segments = 20): Mesh {
  return new Mesh(
    new LatheGeometry(
      profile.map(([radius, height]) => new Vector2(radius, height)),
      segments,
    ),
  );
}

export interface Leaf {
  from: Vector3;
  to: Vector3;
  width: number;
}

/** Flat leaves, broadest in their middle, as one mesh. */
export function foliage(leaves: readonly Leaf[]): Mesh {
  const corners = leaves.flatMap(({ from, to, width }) => {
    const along = to.clone().sub(from);
    const side = new Vector3(-along.z, 0, along.x);
    if (side.lengthSq() < 1e-6) side.set(1, 0, 0);
    side.setLength(width / 2);
    const middle = from.clone().lerp(to, 0.5);
    const [left, right] = [middle.clone().add(side), middle.clone().sub(side)];
    return [from, left, right, right, left, to];
  });
  const geometry = new BufferGeometry().setFromPoints(corners);
  geometry.computeVertexNormals();
  return new Mesh(geometry);
}
