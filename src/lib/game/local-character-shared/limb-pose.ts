/** Volume skinning on the CPU, so that what is measured is what is drawn. */
import {
  type BufferAttribute,
  type BufferGeometry,
  type Material,
  Matrix4,
  type SkinnedMesh,
  Vector3,
} from "three";
import {
  type BonePalette,
  blendRigidly,
  refreshBonePalette,
  type VertexAttribute,
} from "./bone-palette.ts";

/** One adapted mesh, with all that is needed to undo the adaptation. */
export interface LimbSkinEntry {
  mesh: SkinnedMesh;
  palette: BonePalette;
  /** As authored; used in frames whose palette is invalid. */
  weights: VertexAttribute;
  originalIndices: VertexAttribute;
  /** Used in all other frames. */
  revised: BufferAttribute;
  revisedIndices: VertexAttribute;
  originalGeometry: BufferGeometry;
  originalMaterial: Material;
  originalApply: SkinnedMesh["applyBoneTransform"];
  depth: Material;
  distance: Material;
}

/** Up to this share of rigid skinning a vertex is skinned linearly; other readers rely on it. */
const MIN_AMOUNT = 1e-4;

const weightsNow = (entry: LimbSkinEntry) => (entry.palette.valid ? entry.revised : entry.weights);
const indicesNow = (entry: LimbSkinEntry) =>
  entry.palette.valid ? entry.revisedIndices : entry.originalIndices;

const bound = new Vector3();
const carried = new Vector3();
const rigid = new Vector3();
const matrix = new Matrix4();

/** Skins `target` with the entry's own attributes: the geometry may be another character's too. */
export function linearSkin(
  mesh: SkinnedMesh,
  index: number,
  target: Vector3,
  entry: LimbSkinEntry,
): Vector3 {
  const { bones, boneInverses } = mesh.skeleton;
  bound.copy(target).applyMatrix4(mesh.bindMatrix);
  target.setScalar(0);
  for (let slot = 0; slot < 4; slot++) {
    const weight = weightsNow(entry).getComponent(index, slot);
    if (weight === 0) continue;
    const bone = indicesNow(entry).getComponent(index, slot);
    matrix.multiplyMatrices(bones[bone].matrixWorld, boneInverses[bone]);
    target.addScaledVector(carried.copy(bound).applyMatrix4(matrix), weight);
  }
  return target.applyMatrix4(mesh.bindMatrixInverse);
}

function installTransform(entry: LimbSkinEntry, ownsGeometry: boolean): void {
  const { mesh, palette, originalApply } = entry;
  const { limbPreserve } = mesh.geometry.attributes;
  const transform = (index: number, target: Vector3) => {
    refreshBonePalette(palette);
    rigid.copy(target);
    if (ownsGeometry) originalApply.call(mesh, index, target);
    else linearSkin(mesh, index, target, entry);
    const amount = limbPreserve.getX(index) * palette.strength.value;
    if (amount <= MIN_AMOUNT) return target;
    blendRigidly(
      palette,
      entry.revisedIndices,
      entry.revised,
      index,
      rigid.applyMatrix4(mesh.bindMatrix),
    );
    return target.lerp(rigid.applyMatrix4(mesh.bindMatrixInverse), amount);
  };
  mesh.applyBoneTransform = transform as SkinnedMesh["applyBoneTransform"];
}

/**
 * Replaces the meshes' vertex transforms and returns the refresh of their palettes. With
 * `mutateGeometry` that also gives each geometry the skin attributes for the frame.
 */
export function createPalettePose(
  entries: readonly LimbSkinEntry[],
  palettes: readonly BonePalette[],
  { mutateGeometry = true } = {},
): { update(): void } {
  for (const entry of entries) installTransform(entry, mutateGeometry);
  return {
    update() {
      for (const { skeleton } of palettes) skeleton.update();
      if (!mutateGeometry) return;
      for (const entry of entries) {
        entry.mesh.geometry.setAttribute("skinWeight", weightsNow(entry));
        entry.mesh.geometry.setAttribute("skinIndex", indicesNow(entry));
      }
    },
  };
}

/** Where the CPU skins a vertex now, in the world. */
export const worldVertex = (mesh: SkinnedMesh, vertex: number): Vector3 =>
  mesh.getVertexPosition(vertex, new Vector3()).applyMatrix4(mesh.matrixWorld);

/** The four values of a vertex. */
export const fourOf = (attribute: VertexAttribute, vertex: number): number[] =>
  [0, 1, 2, 3].map((slot) => attribute.getComponent(vertex, slot));

/** All values of an attribute of four, whatever its storage. */
export const valuesOf = (attribute: VertexAttribute): number[] =>
  Array.from({ length: attribute.count * 4 }, (_, at) => attribute.getComponent(at >> 2, at & 3));
