/** The places on a plant that a hand might touch. World metres. */
import { type Mesh, Triangle, Vector3 } from "three";
import { readTriangle, triangleCount } from "../../../geometry/mesh-triangles.ts";
import type { PlantContact } from "../anchors.ts";

/** The middle of one face; its normal is that of either side. */
export type PlantSpot = Pick<PlantContact, "node" | "faceIndex" | "target" | "normal">;

const MAX_FACES = 1500;

const faceOf = (node: Mesh, faceIndex: number) =>
  readTriangle(node, faceIndex, node.matrixWorld, new Triangle());

/** Spread evenly over the faces of a mesh, between two heights. */
export function plantSpots(node: Mesh, lowest: number, highest: number): PlantSpot[] {
  node.updateWorldMatrix(true, false);
  const faces = triangleCount(node);
  const spots: PlantSpot[] = [];
  for (let faceIndex = 0; faceIndex < faces; faceIndex += Math.ceil(faces / MAX_FACES)) {
    const face = faceOf(node, faceIndex);
    const target = face.getMidpoint(new Vector3());
    if (target.y < lowest || target.y > highest || !(face.getArea() > 1e-8)) continue;
    spots.push({ node, faceIndex, target, normal: face.getNormal(new Vector3()) });
  }
  return spots;
}

/** A contact on the side of the face that `origin` sees. */
export function contactFrom(origin: Vector3, spot: PlantSpot): PlantContact {
  const { node, faceIndex } = spot;
  const [target, normal] = [spot.target.clone(), spot.normal.clone()];
  if (normal.dot(origin.clone().sub(target)) < 0) normal.negate();
  const shown = { geometry: node.geometry, matrix: node.matrixWorld.clone() };
  return { node, faceIndex, target, normal, ...shown };
}

export function isContactCurrent(contact: PlantContact): boolean {
  const { node, geometry, matrix, faceIndex, target } = contact;
  node.updateWorldMatrix(true, false);
  if (node.geometry !== geometry || !node.matrixWorld.equals(matrix)) return false;
  return faceOf(node, faceIndex).getMidpoint(new Vector3()).distanceTo(target) < 1e-6;
}
