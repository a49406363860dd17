/** A parsed character model: whether it is one, which rig it is like, and its end. */
import { Box3, type Object3D } from "three";
import { materialTextures, modelMaterials } from "../../../scene-assets/model-materials.ts";
import { sha256Hex } from "../../digest.ts";
import {
  humanoidBoneName,
  isCharacterMesh,
  nodesOf,
  rigNodes,
  skinnedMeshes,
} from "../character/character-rig.ts";
import { abortIf, refusal } from "./character-errors.ts";

const MIN_HEIGHT_METRES = 0.0001;

export function validateCharacterModel({ scene }: { scene: Object3D }): void {
  const isSkinned = skinnedMeshes(scene).some(
    ({ skeleton, geometry }) => skeleton?.bones.length && geometry.attributes.position?.count,
  );
  if (!isSkinned) throw refusal("notSkinned");
  const { min, max } = new Box3().setFromObject(scene);
  const height = max.y - min.y;
  if (!Number.isFinite(height) || height < MIN_HEIGHT_METRES) throw refusal("notSkinned");
}

/** The mean angle between the local rotations of like-named nodes; infinite without any. */
export function scoreRig(source: Object3D, target: Object3D): number {
  const targets = rigNodes(target);
  const rotationOf = (node: Object3D) => node.quaternion.clone().normalize();
  const angles = nodesOf(source).flatMap((node) => {
    const other = targets.get(humanoidBoneName(node.name));
    return other ? rotationOf(node).angleTo(rotationOf(other)) : [];
  });
  return angles.length ? angles.reduce((sum, angle) => sum + angle) / angles.length : Infinity;
}

export function disposeCharacterGltf({ scene }: { scene: Object3D }): void {
  const materials = modelMaterials(scene);
  const textures = materialTextures(materials);
  const geometries = nodesOf(scene)
    .filter(isCharacterMesh)
    .map((mesh) => mesh.geometry);
  const skeletons = skinnedMeshes(scene).map((mesh) => mesh.skeleton);
  for (const part of new Set([...geometries, ...materials, ...skeletons, ...textures]))
    part?.dispose();
  const images = Array.from(textures, ({ image }) => image as Partial<ImageBitmap> | null);
  for (const image of new Set(images)) image?.close?.();
}

/** SHA-256 in hexadecimal, or "" where the page can't compute one. */
export async function characterResourceDigest(
  bytes: ArrayBuffer,
  signal?: AbortSignal,
  subtle?: SubtleCrypto,
): Promise<string> {
  abortIf(signal);
  const digest = await sha256Hex(bytes, subtle).catch(() => "");
  abortIf(signal);
  return digest;
}
