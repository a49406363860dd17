import { type Object3D, Vector3 } from "three";
import { type HumanoidBones, SIDES, type Side } from "./character-rig.ts";
import { positionIn, updateWorld } from "./rig-space.ts";

export interface CharacterAnatomy {
  /** A point given on the reference body, mapped affinely onto this rig; in root coordinates. */
  target(x: number, y: number, z: number): Vector3;
  /** The lift that lays the lower knee on the floor in the pose now shown. */
  kneelingOffset(): number;
}

/** The body that hand targets are written for, in metres. */
const REFERENCE = { hipHeight: 0.9, torso: 0.4, shoulderWidth: 0.4, arm: 0.45 };
const KNEE_ABOVE_FLOOR = 0.025;

export function createCharacterAnatomy(root: Object3D, bones: HumanoidBones): CharacterAnatomy {
  const at = (name: string) => bones[name] && positionIn(root, bones[name]);
  const armLength = (side: Side) => {
    const [shoulder, elbow, wrist] = ["Arm", "ForeArm", "Hand"].map((key) => at(side + key));
    if (!shoulder || !elbow || !wrist) return REFERENCE.arm;
    return shoulder.distanceTo(elbow) + elbow.distanceTo(wrist);
  };
  updateWorld(root);
  const [hip, left, right] = ["Hips", "LeftArm", "RightArm"].map(at);
  const hipHeight = hip?.y ?? REFERENCE.hipHeight;
  const arm = (armLength("Left") + armLength("Right")) / 2;
  const centre = new Vector3();
  let { torso, shoulderWidth } = REFERENCE;
  if (hip && left && right) {
    centre.lerpVectors(left, right, 0.5);
    torso = Math.max(0.05, centre.y - hip.y);
    shoulderWidth = Math.max(0.05, Math.abs(left.x - right.x));
  }
  return {
    target: (x, y, z) =>
      new Vector3(
        centre.x + (x * shoulderWidth) / REFERENCE.shoulderWidth,
        hipHeight + ((y - REFERENCE.hipHeight) * torso) / REFERENCE.torso,
        centre.z + (z * arm) / REFERENCE.arm,
      ),
    kneelingOffset() {
      updateWorld(root);
      const [leftKnee, rightKnee] = SIDES.map((side) => at(`${side}Leg`));
      return leftKnee && rightKnee ? KNEE_ABOVE_FLOOR - Math.min(leftKnee.y, rightKnee.y) : 0;
    },
  };
}
