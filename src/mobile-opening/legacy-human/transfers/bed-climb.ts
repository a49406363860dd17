import { MathUtils, type Object3D, Quaternion, Raycaster, Vector3 } from "three";
import type { Character } from "../../../lib/game/character/character.ts";
import type { BonePose } from "../../../lib/game/character/character-pose.ts";
import { SIDES } from "../../../lib/game/character/character-rig.ts";
import { updateWorld, worldRotation } from "../../../lib/game/character/rig-space.ts";
import { DEFAULT_HEIGHT, UP, unwoundYaw, yawOf, yawRotation } from "../../body/standing.ts";
import { worldPoint } from "../../body/two-bone.ts";
import {
  createStepping,
  type Foothold,
  legOf,
  movedHold,
  poseLeg,
  type Stance,
} from "./footholds.ts";

export type RootPose = Pick<BonePose, "position" | "quaternion">;

/** When each movement begins and ends, as shares of the way in. */
const STAGES = {
  turnAway: [0, 0.4],
  moveToEdge: [0.05, 0.48],
  sitDown: [0.12, 0.5],
  swingAround: [0.56, 0.86],
  moveOver: [0.5, 0.96],
  lieBack: [0.52, 1],
  liftFeet: [0.5, 0.64],
  carryFeet: [0.61, 0.93],
  letLegsGo: [0.84, 1],
  raiseHands: [0.25, 0.45],
  lowerHands: [0.8, 1],
} as const;
/** When the hips rest on the edge, and the feet may leave the floor. */
const SEATED = 0.5;
/** How far inside the edge the hips rest; metres. */
const INSIDE = 0.08;
/** The feet stand this far before hips that sit on the edge, and this far apart; metres of a usual body. */
const FEET = { ahead: 0.46, apart: 0.17 };
/** By how much the hips sink while the back goes down, so that they go on resting; metres. */
const HIP_ROLL = 0.025;
/** How far above the hips' joints the hands stay clear of the mattress; metres. */
const HAND_RISE = 0.12;
/** How much higher than at their end feet are carried over the edge; metres. */
const FOOT_ARC = 0.1;
/** Whoever comes less than this from the side comes over the foot end; metres. */
const LEAST_ACROSS = 0.35;
/** On the edge the body faces by this share of the way from the bed's foot out into the room. */
const FACING_OUT = 0.55;

const stageAt = (stage: keyof typeof STAGES, progress: number) =>
  MathUtils.smoothstep(progress, STAGES[stage][0], STAGES[stage][1]);

const yawAlong = ({ x, z }: Vector3) => Math.atan2(x, z);

/** The share of the way from the floor to the middle of the bed at which its edge is met. */
function edgeShare(bed: readonly Object3D[], from: Vector3, to: Vector3): number {
  const ray = new Raycaster(undefined, new Vector3(0, -1, 0));
  const isOverBed = (share: number) => {
    ray.ray.origin.lerpVectors(from, to, share).setY(to.y + 0.3);
    const [hit] = ray.intersectObjects([...bed], false);
    return hit !== undefined && hit.distance < 0.6;
  };
  let [outside, inside] = [0, 1];
  while (inside - outside > 0.02) {
    const middle = (outside + inside) / 2;
    if (isOverBed(middle)) inside = middle;
    else outside = middle;
  }
  return inside;
}

/** From the hips to a foot, turned by so much. */
const turnedFrom = (hips: Vector3, foot: Vector3, turn: number) =>
  foot.clone().sub(hips).applyAxisAngle(UP, turn);

/** The way over the bed's long side, square to it; over its foot, the way itself. */
function acrossEdge(way: Vector3, footward: number): Vector3 {
  const along = new Vector3(Math.sin(footward), 0, Math.cos(footward));
  const across = way.clone().projectOnPlane(along);
  return across.length() > LEAST_ACROSS ? across : way;
}

export interface BedClimb {
  standing: RootPose;
  lying: RootPose;
  /** The feet at the standing end. */
  stance: Stance;
  /** Those of a body that stands there at ease. */
  flat: Stance;
  /** The bed's meshes. */
  bed: readonly Object3D[];
}

/**
 * A plain blend from standing to lying tips the body like a plank, with its legs in the mattress. The
 * returned overlay turns the body about its hips instead: it sits down on the edge with its feet on the
 * floor, swings its legs up and lies back.
 */
export function createBedClimb(
  character: Character,
  { standing, lying, stance, flat, bed }: BedClimb,
) {
  const { root, bones } = character;
  const toRoot = standing.quaternion.clone().invert();
  const inRoot = (point: Vector3) => point.clone().sub(standing.position).applyQuaternion(toRoot);
  const hips = inRoot(flat.hips);
  const hipsFor = ({ position, quaternion }: RootPose) =>
    hips.clone().applyQuaternion(quaternion).add(position);
  const [from, to] = [hipsFor(standing), hipsFor(lying)];
  const footward = yawAlong(new Vector3(0, -1, 0).applyQuaternion(lying.quaternion));
  const recline = yawRotation(footward).invert().multiply(lying.quaternion);
  const inward = acrossEdge(to.clone().sub(from).setY(0), footward);
  const roomward = unwoundYaw(yawAlong(inward) + Math.PI, footward);
  const onEdge = MathUtils.lerp(footward, roomward, FACING_OUT);
  const heading = unwoundYaw(yawOf(standing.quaternion), onEdge);
  const seat = from
    .clone()
    .lerp(to, edgeShare(bed, from, to))
    .setY(to.y);
  seat.addScaledVector(inward.normalize(), INSIDE);

  const headingAt = (progress: number) =>
    MathUtils.lerp(heading, onEdge, stageAt("turnAway", progress));
  const sitting = sittingStance(flat, seat, onEdge, character.height / DEFAULT_HEIGHT);
  const step = createStepping(character, {
    from: stance,
    to: sitting,
    headingAt: (share) => headingAt(share * SEATED),
    manner: "sittingDown",
  });
  const resting = SIDES.map((side) =>
    inRoot(flat[side].position).applyQuaternion(lying.quaternion).add(lying.position),
  );
  const legs = SIDES.map((side) => legOf(character, side)!);
  const rotation = new Quaternion();

  const yawAt = (progress: number) =>
    MathUtils.lerp(headingAt(progress), footward, stageAt("swingAround", progress));

  function placeRoot(progress: number): void {
    const laid = stageAt("lieBack", progress);
    rotation.identity().slerp(recline, laid);
    yawRotation(yawAt(progress), root.quaternion).multiply(rotation);
    root.position
      .lerpVectors(from, seat, stageAt("moveToEdge", progress))
      .lerp(to, stageAt("moveOver", progress))
      .setY(MathUtils.lerp(from.y, to.y, stageAt("sitDown", progress)))
      .addScaledVector(UP, -HIP_ROLL * Math.sin(Math.PI * laid))
      .sub(hips.clone().applyQuaternion(root.quaternion));
    updateWorld(root);
  }

  function swingLegs(progress: number): void {
    const [lift, carry] = [stageAt("liftFeet", progress), stageAt("carryFeet", progress)];
    const yaw = yawAt(progress);
    const middle = worldPoint(bones.Hips!);
    SIDES.forEach((side, at) => {
      const hold = sitting[side];
      // They go around with the hips, or one leg would go through the other.
      const position = turnedFrom(seat, hold.position, yaw - onEdge)
        .lerp(turnedFrom(to, resting[at], yaw - footward), carry)
        .add(middle);
      position.y = MathUtils.lerp(hold.position.y, resting[at].y, lift);
      position.y += FOOT_ARC * Math.sin(Math.PI * carry);
      const turned = worldRotation(bones[`${side}Foot`]!, new Quaternion());
      turned.slerp(hold.rotation, 1 - carry);
      poseLeg(
        character,
        legs[at],
        { position, rotation: turned },
        1 - stageAt("letLegsGo", progress),
      );
    });
  }

  const handY = to.y + HAND_RISE;

  /** Hands that hang beside the hips would go through the mattress. */
  function keepHandsUp(progress: number): void {
    const share = stageAt("raiseHands", progress) - stageAt("lowerHands", progress);
    for (const side of SIDES) {
      const hand = bones[`${side}Hand`];
      const place = hand && worldPoint(hand);
      if (place && place.y < handY) {
        character.reach(side, place.setY(MathUtils.lerp(place.y, handY, share)));
      }
    }
  }

  return (progress: number): void => {
    placeRoot(progress);
    keepHandsUp(progress);
    if (progress < SEATED) step(progress / SEATED);
    else swingLegs(progress);
    updateWorld(root);
  };
}

/** Both shoes flat on the floor before hips that sit here. */
function sittingStance(stance: Stance, hips: Vector3, yaw: number, scale: number): Stance {
  const ahead = new Vector3(0, 0, FEET.ahead * scale).applyAxisAngle(UP, yaw).add(hips);
  const holdOf = (hold: Foothold, sign: number) => {
    const ball = new Vector3((sign * FEET.apart * scale) / 2, 0, 0)
      .applyAxisAngle(UP, yaw)
      .add(ahead);
    return movedHold(hold, yaw, ball.setY(hold.ball.y));
  };
  return {
    Left: holdOf(stance.Left, 1),
    Right: holdOf(stance.Right, -1),
    hips,
    floorY: stance.floorY,
  };
}
