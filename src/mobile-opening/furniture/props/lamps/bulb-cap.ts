import { Box3, type BufferGeometry, type Matrix4, Triangle, Vector3 } from "three";
import type { LampCalibration } from "../reviewed-rooms.ts";

/** Metres by which a corner may miss the sphere, and lie below it. */
const SPHERE_TOLERANCE = 0.001;
const BOTTOM_TOLERANCE = 0.0001;
const LEAST_AREA = 1e-12;

/** A lamp's triangles, divided. Points and the normal are in the sphere's coordinates. */
export interface BulbCap {
  /** Index lists of the cap and of everything else. */
  bulb: number[];
  rest: number[];
  /** The cap's triangle numbers. */
  faces: number[];
  /** Sum of the outward normals, weighted by area. */
  normal: Vector3;
  /** Centroid of the highest triangle. */
  top: Vector3;
  bounds: Box3;
}

/** Finds the triangles that lie on the bulb's sphere. `relative` carries vertices into its frame. */
export function measureBulb(
  geometry: BufferGeometry,
  relative: Matrix4,
  sphere: Pick<LampCalibration, "center" | "radius">,
): BulbCap | "invalid-vertices" | "degenerate-cap" {
  const positions = geometry.getAttribute("position");
  const index = geometry.index!.array;
  const center = new Vector3(...sphere.center);
  const isOnSphere = (point: Vector3) =>
    Math.abs(point.distanceTo(center) - sphere.radius) <= SPHERE_TOLERANCE &&
    point.y >= center.y - sphere.radius - BOTTOM_TOLERANCE;
  const vertices = Array.from({ length: positions.count }, (_, at) =>
    new Vector3().fromBufferAttribute(positions, at).applyMatrix4(relative),
  );
  const top = new Vector3(0, -Infinity, 0);
  const cap: BulbCap = {
    bulb: [],
    rest: [],
    faces: [],
    normal: new Vector3(),
    top,
    bounds: new Box3(),
  };
  for (let at = 0; at < index.length; at += 3) {
    const numbers = [index[at], index[at + 1], index[at + 2]];
    const corners = numbers.map((number) => vertices[number]);
    if (!corners.every((corner) => Number.isFinite(corner?.lengthSq()))) return "invalid-vertices";
    if (!corners.every(isOnSphere)) {
      cap.rest.push(...numbers);
      continue;
    }
    const triangle = new Triangle(...corners);
    const area = triangle.getArea();
    if (!(area > LEAST_AREA)) return "degenerate-cap";
    const centroid = triangle.getMidpoint(new Vector3());
    const normal = triangle.getNormal(new Vector3());
    const isInward = normal.dot(centroid) < normal.dot(center);
    cap.normal.addScaledVector(normal, isInward ? -area : area);
    if (centroid.y > top.y) top.copy(centroid);
    for (const corner of corners) cap.bounds.expandByPoint(corner);
    cap.bulb.push(...numbers);
    cap.faces.push(at / 3);
  }
  return cap;
}
