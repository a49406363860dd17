import { CircleGeometry, Float32BufferAttribute, Mesh, MeshBasicMaterial } from "three";
import type { LoadedCharacter } from "../../../lib/game/character-files/character-resources.ts";
import {
  type CharacterLightingSample,
  createCharacterLightUniforms,
  injectCharacterLighting,
  sampleCharacterLighting,
  writeCharacterLight,
} from "../../../lib/game/character-lighting.ts";
import {
  attachMigratedCharacterStyle,
  disposeCharacterStyle,
} from "../../../lib/game/illustration/illustration-style.ts";
import { modelMaterials } from "../../../scene-assets/model-materials.ts";
import { bindPresenceMaterialLighting } from "../../scene/light/presence-lighting.ts";
import { Character } from "../character-runtime.ts";
import type { RenderMode } from "./study-context.ts";

/** A disc that fades towards its rim, so that the feet meet the floor. */
function createShadow() {
  const geometry = new CircleGeometry(0.34, 32).rotateX(-Math.PI / 2);
  const { count } = geometry.attributes.position;
  const colours = Array.from({ length: count }, (_, vertex) => [0, 0, 0, vertex === 0 ? 1 : 0]);
  geometry.setAttribute("color", new Float32BufferAttribute(colours.flat(), 4));
  const material = new MeshBasicMaterial({
    vertexColors: true,
    transparent: true,
    depthWrite: false,
  });
  return new Mesh(geometry, material);
}

/** A person built as a resident is. It takes over the loaded record and releases it with itself. */
export function createStudyFigure(loaded: LoadedCharacter) {
  const actor = new Character(loaded.gltf, true, {
    animationClips: loaded.animations.animations,
    animationRig: loaded.animations.scene,
    preserveMaterials: true,
    simpleHumanMotion: true,
  });
  const uniforms = createCharacterLightUniforms(sampleCharacterLighting(0));
  // Not `ownedMaterials`: a local character's arms are drawn with further copies of those.
  for (const material of modelMaterials(actor.model)) {
    if (!("isMeshStandardMaterial" in material)) continue;
    bindPresenceMaterialLighting(material, { ...uniforms }, injectCharacterLighting);
  }
  const shadow = createShadow();
  actor.root.add(shadow);
  return {
    actor,
    show(mode: RenderMode) {
      actor.root.visible = mode !== "room";
      if (mode === "illustrated") attachMigratedCharacterStyle(actor.model);
      else disposeCharacterStyle(actor.model);
    },
    light(sample: CharacterLightingSample) {
      writeCharacterLight(uniforms, sample);
      shadow.material.opacity = 2 * sample.shadowOpacity;
    },
    dispose() {
      disposeCharacterStyle(actor.model);
      shadow.geometry.dispose();
      shadow.material.dispose();
      actor.dispose();
      loaded.release();
    },
  };
}

export type StudyFigure = ReturnType<typeof createStudyFigure>;
