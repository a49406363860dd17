/** A tight top takes the weights of the skin beneath it, so that the skin never shows through. */
import {
  Box3,
  type Material,
  type Object3D,
  type SkinnedMesh,
  Triangle,
  Uint16BufferAttribute,
  Vector3,
} from "three";
import { fourOf, type LimbSkinEntry, valuesOf, worldVertex } from "./limb-pose.ts";

export const FITTED_GARMENT = "racerback_crop_sport";

/** How far from the body a vertex still follows it, as a share of the body's height. */
const REACH = 0.08;
/** A vertex that would lose more of the skin's weight than the rest keeps its own. */
const MIN_KEPT_WEIGHT = 0.9;

export interface FittedGarmentReport {
  mesh: string;
  transferred: number;
  vertices: number;
  /** Metres. */
  maxDistance: number;
  /** The largest share that was lost by keeping four bones. */
  droppedWeight: number;
}

interface Face {
  corners: number[];
  triangle: Triangle;
  box: Box3;
}

/** A point of the body as shares of three vertices. */
interface SkinPoint {
  corners: number[];
  shares: number[];
  distance: number;
}

/** Without an index, every three vertices are a triangle. */
function bodySurface(mesh: SkinnedMesh): { faces: Face[]; height: number } {
  const { index, attributes } = mesh.geometry;
  const points = Array.from({ length: attributes.position.count }, (_, vertex) =>
    worldVertex(mesh, vertex),
  );
  const faces = Array.from({ length: (index?.count ?? points.length) / 3 }, (_, face) => {
    const corners = [0, 1, 2].map((corner) => index?.getX(face * 3 + corner) ?? face * 3 + corner);
    const [a, b, c] = corners.map((corner) => points[corner]);
    return { corners, triangle: new Triangle(a, b, c), box: new Box3().setFromPoints([a, b, c]) };
  });
  return {
    // A triangle without area has no barycentric coordinates.
    faces: faces.filter(({ triangle }) => triangle.getArea() > 0),
    height: new Box3().setFromPoints(points).getSize(new Vector3()).y,
  };
}

function nearestSkin(
  point: Vector3,
  faces: readonly Face[],
  radius: number,
): SkinPoint | undefined {
  const closest = new Vector3();
  let distance = radius;
  let nearest: Face | undefined;
  for (const face of faces) {
    if (face.box.distanceToPoint(point) > distance) continue;
    const gap = face.triangle.closestPointToPoint(point, closest).distanceTo(point);
    if (gap < distance) [distance, nearest] = [gap, face];
  }
  const shares = nearest?.triangle.getBarycoord(
    nearest.triangle.closestPointToPoint(point, closest),
    new Vector3(),
  );
  return nearest && shares
    ? { corners: nearest.corners, shares: shares.toArray(), distance }
    : undefined;
}

/** The four heaviest influences at a point of the skin, as the garment numbers their bones. */
function influencesAt(
  { corners, shares }: SkinPoint,
  skin: LimbSkinEntry,
  numbering: Map<Object3D, number>,
) {
  const amounts = new Map<number, number>();
  corners.forEach((vertex, corner) => {
    const weights = fourOf(skin.revised, vertex);
    fourOf(skin.revisedIndices, vertex).forEach((index, slot) => {
      const bone = numbering.get(skin.mesh.skeleton.bones[index]);
      if (bone !== undefined)
        amounts.set(bone, (amounts.get(bone) ?? 0) + weights[slot] * shares[corner]);
    });
  });
  return [...amounts].sort((a, b) => b[1] - a[1]).slice(0, 4);
}

/** Changes the garment's weights, indices and mask. Null unless there are both a body and a top. */
export function fitJoyTop(entries: readonly LimbSkinEntry[]): FittedGarmentReport | null {
  const named = (name: string) =>
    entries.find(({ mesh }) => (mesh.material as Material).name === name);
  const skin = named("body");
  const garment = named(FITTED_GARMENT);
  if (!skin || !garment) return null;
  const { faces, height } = bodySurface(skin.mesh);
  const { mesh, revised } = garment;
  const numbering = new Map<Object3D, number>(
    mesh.skeleton.bones.map((bone, index) => [bone, index]),
  );
  const indices = new Uint16BufferAttribute(valuesOf(garment.originalIndices), 4);
  const skinMask = skin.mesh.geometry.attributes.limbPreserve;
  const report = {
    mesh: mesh.name,
    transferred: 0,
    vertices: revised.count,
    maxDistance: 0,
    droppedWeight: 0,
  };
  for (let vertex = 0; vertex < revised.count; vertex++) {
    const beneath = nearestSkin(worldVertex(mesh, vertex), faces, REACH * height);
    if (!beneath) continue;
    const influences = influencesAt(beneath, skin, numbering);
    const kept = influences.reduce((sum, [, amount]) => sum + amount, 0);
    if (kept < MIN_KEPT_WEIGHT) continue;
    for (let slot = 0; slot < 4; slot++) {
      const [bone, amount] = influences[slot] ?? [0, 0];
      indices.setComponent(vertex, slot, bone);
      revised.setComponent(vertex, slot, amount / kept);
    }
    const mask = beneath.corners.reduce(
      (sum, corner, at) => sum + skinMask.getX(corner) * beneath.shares[at],
      0,
    );
    mesh.geometry.attributes.limbPreserve.setX(vertex, mask);
    report.transferred++;
    report.maxDistance = Math.max(report.maxDistance, beneath.distance);
    report.droppedWeight = Math.max(report.droppedWeight, 1 - kept);
  }
  garment.revisedIndices = indices;
  mesh.geometry.setAttribute("skinIndex", indices);
  return report;
}
