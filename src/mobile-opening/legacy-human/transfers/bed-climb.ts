import { MathUtils, Quaternion, Vector3 } from "three";
import type { Character } from "../../../lib/game/character/character.ts";
import type { BonePose } from "../../../lib/game/character/character-pose.ts";
import { SIDES, type Side } from "../../../lib/game/character/character-rig.ts";
import { positionIn, updateWorld } from "../../../lib/game/character/rig-space.ts";
import { yawRotation } from "../../body/standing.ts";

export type RootPose = Pick<BonePose, "position" | "quaternion">;

/** When each movement begins and ends, as shares of the way in. */
const STAGES = {
  turnAway: [0, 0.37],
  moveOver: [0.08, 0.95],
  sitDown: [0.1, 0.5],
  drawLegsUp: [0.05, 0.45],
  swingLegsIn: [0.3, 0.65],
  lieBack: [0.3, 1],
  stretchLegs: [0.55, 1],
  letLegsGo: [0.8, 1],
} as const;
/** How steeply thighs rise and shins fall while the legs are drawn up. */
const KNEE_SLOPE = 0.6;

const stageAt = (stage: keyof typeof STAGES, progress: number) =>
  MathUtils.smoothstep(progress, STAGES[stage][0], STAGES[stage][1]);

const yawOf = ({ x, z }: Vector3) => Math.atan2(x, z);

/** The same heading, counted so that it lies within half a turn of another. */
const near = (yaw: number, other: number) =>
  other + MathUtils.euclideanModulo(yaw - other + Math.PI, 2 * Math.PI) - Math.PI;

const direction = new Vector3();
const rotation = new Quaternion();
const blended = [new Quaternion(), new Quaternion()];

function drawLegUp(character: Character, side: Side, yaw: number, progress: number): void {
  const joints = ["UpLeg", "Leg", "Foot"].map((joint) => side + joint);
  const bones = joints.slice(0, 2).flatMap((name) => character.bones[name] ?? []);
  const weight = stageAt("drawLegsUp", progress) - stageAt("letLegsGo", progress);
  const slope = KNEE_SLOPE * (1 - stageAt("stretchLegs", progress));
  for (const [at, bone] of bones.entries()) {
    blended[at].copy(bone.quaternion);
    direction.set(Math.sin(yaw), at === 0 ? slope : -slope, Math.cos(yaw));
    character.alignBone(joints[at], joints[at + 1], direction);
  }
  for (const [at, bone] of bones.entries()) bone.quaternion.slerp(blended[at], 1 - weight);
}

/**
 * A plain blend from standing to lying tips the body like a plank, with its legs in the mattress. The
 * returned overlay turns the body about its hips instead: it sits down on the edge, swings its legs up
 * and lies back. `standing` and `lying` are the root at the two ends.
 */
export function createBedClimb(character: Character, standing: RootPose, lying: RootPose) {
  const { root, bones } = character;
  const hips = bones.Hips ? positionIn(root, bones.Hips) : new Vector3();
  const hipsFor = ({ position, quaternion }: RootPose) =>
    hips.clone().applyQuaternion(quaternion).add(position);
  const [from, to] = [hipsFor(standing), hipsFor(lying)];
  const footward = yawOf(new Vector3(0, -1, 0).applyQuaternion(lying.quaternion));
  const recline = yawRotation(footward).invert().multiply(lying.quaternion);
  const roomward = near(yawOf(from.clone().sub(to)), footward);
  const arrival = yawOf(new Vector3(0, 0, 1).applyQuaternion(standing.quaternion));
  // Half turned away from the bed, or the rising legs would hit it.
  const onEdge = (footward + roomward) / 2;
  const heading = near(arrival, onEdge);

  return (progress: number): void => {
    const turned = MathUtils.lerp(heading, onEdge, stageAt("turnAway", progress));
    const yaw = MathUtils.lerp(turned, footward, stageAt("swingLegsIn", progress));
    rotation.identity().slerp(recline, stageAt("lieBack", progress));
    yawRotation(yaw, root.quaternion).multiply(rotation);
    root.position
      .lerpVectors(from, to, stageAt("moveOver", progress))
      .setY(MathUtils.lerp(from.y, to.y, stageAt("sitDown", progress)))
      .sub(direction.copy(hips).applyQuaternion(root.quaternion));
    updateWorld(root);
    for (const side of SIDES) drawLegUp(character, side, yaw, progress);
    updateWorld(root);
  };
}
