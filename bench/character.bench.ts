import { AnimationMixer } from "three";
import { openSamplePerson } from "../sample-world/testing/sample-person.ts";
import { Character } from "../src/lib/game/character/character.ts";
import { cloneCharacterModel } from "../src/lib/game/character/clone-character-model.ts";
import type { BenchLine } from "./compare.ts";

const FRAME = 1 / 60;
const WALKING_SPEED = 1.2;
const { gltf, animations } = await openSamplePerson();

const actor = new Character(gltf, true, {
  animationClips: animations.animations,
  animationRig: animations.scene,
  preserveMaterials: true,
  simpleHumanMotion: true,
});

/**
 * The same model and the same clip, played as they are, with the bones' way into the world. Ours leaves that
 * to its caller, who moves the body first; with it a frame takes up to 2.8 times as long as this one.
 */
const bare = cloneCharacterModel(gltf.scene);
const mixer = new AnimationMixer(bare);
mixer.clipAction(actor.locomotion.Walk!.getClip()).play();

export default [
  {
    name: "character-frame",
    atMost: 3,
    ours: () => actor.animate(FRAME, 0, "idle", WALKING_SPEED),
    reference() {
      mixer.update(FRAME);
      bare.updateMatrixWorld(true);
    },
  },
] satisfies BenchLine[];
