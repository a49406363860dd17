import type { Material, Mesh, Object3D, Texture } from "three";

/** The materials of a model and all below it, each once. */
export function modelMaterials(model: Object3D): Set<Material> {
  const materials = new Set<Material>();
  model.traverse((node) => {
    for (const material of [(node as Partial<Mesh>).material ?? []].flat()) materials.add(material);
  });
  return materials;
}

export const isTexture = (value: unknown): value is Texture =>
  (value as Partial<Texture> | null | undefined)?.isTexture === true;

/** The textures that materials hold as properties; those bound only as uniforms are not among them. */
export function materialTextures(materials: Iterable<Material>): Set<Texture> {
  return new Set([...materials].flatMap((material) => Object.values(material).filter(isTexture)));
}

/** Where a material may hold a texture: in its properties and in its shader's uniforms. */
export function materialValues(material: Material): unknown[] {
  const { uniforms = {} } = material as { uniforms?: Record<string, { value: unknown }> };
  return [...Object.values(material), ...Object.values(uniforms).map((uniform) => uniform?.value)];
}
