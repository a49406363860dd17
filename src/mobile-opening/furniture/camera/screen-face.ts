import { Box3, Matrix4, type Mesh, Vector3 } from "three";
import { UP } from "../../body/standing.ts";
import { visitTriangles } from "../../geometry/mesh-triangles.ts";
import type { ActionFrame } from "../world/furniture-action.ts";

/** Triangles of one mesh that lie in one plane. */
interface Plane {
  normal: Vector3;
  offset: number;
  area: number;
  corners: Vector3[];
}

/** The cosine of the angle by which a screen may lean back or turn aside. */
const LEAST_FACING = 0.85;
/** Metres; a screen's glass lies less than two millimetres before its frame. */
const FLATNESS = 0.0005;
/** Of the device's whole front, and of the rectangle around it. */
const LEAST_SHARE = 0.4;
const LEAST_FILL = 0.9;

function planesOf(mesh: Mesh, front: Vector3): Plane[] {
  const planes: Plane[] = [];
  const normal = new Vector3();
  mesh.updateWorldMatrix(true, false);
  visitTriangles(mesh, mesh.matrixWorld, (triangle) => {
    if (triangle.getNormal(normal).dot(front) < LEAST_FACING) return;
    const { a, b, c } = triangle;
    let plane = planes.find(
      (one) =>
        one.normal.dot(normal) > 0.9999 &&
        [a, b, c].every((corner) => Math.abs(corner.dot(one.normal) - one.offset) < FLATNESS),
    );
    if (!plane) {
      plane = { normal: normal.clone(), offset: a.dot(normal), area: 0, corners: [] };
      planes.push(plane);
    }
    plane.area += triangle.getArea();
    plane.corners.push(a.clone(), b.clone(), c.clone());
  });
  return planes;
}

/** The upright rectangle, seen along its normal, that holds all of the points. */
function frameAround(points: readonly Vector3[], normal: Vector3): ActionFrame {
  const right = UP.clone().cross(normal).normalize();
  const toRoom = new Matrix4().makeBasis(right, normal.clone().cross(right), normal);
  const toFrame = toRoom.clone().invert();
  const box = new Box3().setFromPoints(points.map((point) => point.clone().applyMatrix4(toFrame)));
  const { x: width, y: height } = box.getSize(new Vector3());
  const center = box.getCenter(new Vector3()).applyMatrix4(toRoom).toArray();
  return { center, normal: normal.toArray(), width, height };
}

const areaOf = ({ width, height }: ActionFrame) => width * height;

/**
 * Where a device's screen really is: the foremost of the large flat rectangles that face its viewer.
 * A curved screen has none.
 */
export function findScreenFace(meshes: readonly Mesh[], facing: Vector3): ActionFrame | undefined {
  const front = facing.clone().normalize();
  const planes = meshes.flatMap((mesh) => planesOf(mesh, front));
  const corners = planes.flatMap((plane) => plane.corners);
  if (!corners.length) return undefined;
  const whole = areaOf(frameAround(corners, front));
  const depth = ({ center }: ActionFrame) => new Vector3(...center).dot(front);
  return planes
    .filter(({ area }) => area >= LEAST_SHARE * whole)
    .map((plane) => ({ ...plane, frame: frameAround(plane.corners, plane.normal) }))
    .filter(({ area, frame }) => area >= LEAST_FILL * areaOf(frame))
    .map(({ frame }) => frame)
    .sort((a, b) => depth(b) - depth(a))
    .at(0);
}
