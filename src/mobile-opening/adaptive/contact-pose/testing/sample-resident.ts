import { type Object3D, Vector3 } from "three";
import type { PersonKey } from "../../../../../sample-world/people/roster.ts";
import { openSamplePerson } from "../../../../../sample-world/testing/sample-person.ts";
import { Character } from "../../../../lib/game/character/character.ts";
import { nodesOf } from "../../../../lib/game/character/character-rig.ts";
import { capturePresenceLocalTransforms } from "../../../body/pose/presence-local-transform-stamp.ts";
import type { AdaptiveRoom } from "../../../room-model/adaptive/adaptive-room.ts";
import type { FloorAnchor } from "../anchors.ts";
import type { MotionFrame } from "../motion-frame.ts";
import type { MotionFlags, PosedCharacter } from "../motion-types.ts";
import { createPresenceMotion } from "../presence-motion.ts";
import type { PoseContext } from "../proof/pose-proof.ts";
import { dress, GARMENTS } from "./garments.ts";

export const FRAME = 1 / 30;

/** Where a bone is in the world. */
export const jointAt = ({ bones }: Character, name: string) =>
  bones[name]!.getWorldPosition(new Vector3());

/** Every number of the actor's pose. */
export const poseOf = ({ root }: Character) => capturePresenceLocalTransforms(nodesOf(root));

/** A sample person as the adaptive engine gets it, in its neutral pose. */
export async function sampleCharacter(
  key?: PersonKey,
  garment?: keyof typeof GARMENTS,
  rework?: ResidentOptions["rework"],
  height?: number,
): Promise<PosedCharacter> {
  const { gltf, animations } = await openSamplePerson(key);
  rework?.(gltf.scene);
  if (garment) dress(gltf.scene, GARMENTS[garment]);
  const animationRig = animations === gltf ? undefined : animations.scene;
  const animationClips = animations.animations;
  return new Character(gltf, true, { animationClips, animationRig, height });
}

export const floorOfRoom = (room: AdaptiveRoom): FloorAnchor => ({
  floorY: room.floorY,
  poseGeometry: room.actionGeometry,
  navigationGraph: room.graph,
  furniture: room.furniture,
  geometryRoot: room.geometryRoot,
});

export interface ResidentOptions {
  person?: PersonKey;
  garment?: keyof typeof GARMENTS;
  /** Changes the model as it was loaded. */
  rework?(model: Object3D): void;
  /** Metres. */
  height?: number;
  at?: Vector3;
  flags?: Partial<MotionFlags>;
  /** As on the planner's copy: transactions work, and the composer may speculate. */
  planningOnly?: boolean;
}

/** A sample person with its composer, in a room of `room-model/testing/adaptive-room.ts`. */
export async function openResident(room: AdaptiveRoom, options: ResidentOptions = {}) {
  const { person, garment, rework, height } = options;
  const character = await sampleCharacter(person, garment, rework, height);
  character.root.position.copy(options.at ?? room.home);
  const motion = createPresenceMotion(character, options.flags, null, options.planningOnly);
  const floor = floorOfRoom(room);
  let time = 0;
  return {
    character,
    motion,
    room,
    floor,
    /** Poses frames of a thirtieth of a second, standing idle unless told otherwise. */
    play(frame: Partial<MotionFrame> = {}, frames = 1): void {
      for (let played = 0; played < frames; played += 1) {
        time += frame.dt ?? FRAME;
        motion.animate({ dt: FRAME, time, floorAnchor: floor, ...frame });
      }
    },
    context: (fields: PoseContext = {}): PoseContext => ({ room, floorAnchor: floor, ...fields }),
  };
}
