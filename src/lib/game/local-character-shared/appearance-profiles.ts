import type { Mesh, MeshStandardMaterial, Object3D } from "three";
import { isCharacterMesh } from "../character/character-rig.ts";
import type { LocalCharacterKey } from "./local-keys.ts";

type Refinement = (material: MeshStandardMaterial, mesh: Mesh) => void;

const matteSkin: Refinement = (material) => {
  material.metalness = 0;
  material.normalScale?.setScalar(0.65);
  material.onBeforeCompile = (shader) => {
    shader.fragmentShader = shader.fragmentShader.replace(
      "#include <roughnessmap_fragment>",
      "$&\nroughnessFactor = max(roughnessFactor, 0.46);",
    );
  };
  material.customProgramCacheKey = () => "nitro-skin-roughness-floor-v1";
};

const cutOutHair: Refinement = (material, mesh) => {
  material.transparent = false;
  material.depthWrite = true;
  material.alphaTest = 0.28;
  material.metalness = 0;
  material.roughness = 0.9;
  material.normalScale?.setScalar(0.7);
  mesh.castShadow = true;
};

const REFINEMENTS: Partial<Record<LocalCharacterKey, Map<string, Refinement>>> = {
  "nitro-preview": new Map([
    ["Rezor-Face", matteSkin],
    ["Rezor-BodySkin", matteSkin],
    ["Rezor-Hair", cutOutHair],
  ]),
};

/** Corrects materials in place, by their names. They must be the character's own copies. */
export function refineAppearance(root: Object3D, key: LocalCharacterKey): void {
  root.traverse((node) => {
    if (!isCharacterMesh(node) || Array.isArray(node.material)) return;
    const refine = REFINEMENTS[key]?.get(node.material.name);
    if (!refine) return;
    refine(node.material as MeshStandardMaterial, node);
    node.material.needsUpdate = true;
  });
}
