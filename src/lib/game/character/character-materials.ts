import { Color, type Material, MeshStandardMaterial, type Object3D } from "three";
import { isCharacterMesh } from "./character-rig.ts";

const CLOTHING = /jacket|cloth|shirt|top/i;
const NPC_CLOTHING_COLOUR = "#cbbdde";
const ROUGHNESS_CHUNK = "#include <roughnessmap_fragment>";

/** Scanned people come with a wet shine, which this takes off. */
function soften(material: Material, npc: boolean): void {
  if (material instanceof MeshStandardMaterial) {
    material.metalness = 0;
    material.roughness = 1;
    material.envMapIntensity = 0.8;
    material.normalScale.set(0.5, 0.5);
  }
  material.onBeforeCompile = (shader) => {
    shader.fragmentShader = shader.fragmentShader.replace(
      ROUGHNESS_CHUNK,
      `${ROUGHNESS_CHUNK}\nroughnessFactor = max(roughnessFactor, 0.52);`,
    );
  };
  material.customProgramCacheKey = () => "scanned-person-soft-roughness-v1";
  if (
    npc &&
    CLOTHING.test(material.name) &&
    "color" in material &&
    material.color instanceof Color
  ) {
    material.color.set(NPC_CLOTHING_COLOUR);
  }
}

/** Readies a model's meshes for one actor. Returns the material copies, which that actor owns. */
export function dressMeshes(model: Object3D, npc: boolean, preserve: boolean): Set<Material> {
  const copies = new Set<Material>();
  const copyOf = (material: Material) => {
    const copy = material.clone();
    if (!preserve) soften(copy, npc);
    copies.add(copy);
    return copy;
  };
  model.traverse((mesh) => {
    if (!isCharacterMesh(mesh)) return;
    mesh.castShadow = true;
    mesh.receiveShadow = true;
    // Its bounds are those of the neutral pose, which a moving body leaves.
    mesh.frustumCulled = false;
    mesh.material = Array.isArray(mesh.material)
      ? mesh.material.map(copyOf)
      : copyOf(mesh.material);
  });
  return copies;
}
