/** The last pass of a frame: the blend between modes, then every contact on top of the one before. */
import { Quaternion, Vector3 } from "three";
import { updateWorld } from "../../../../lib/game/character/rig-space.ts";
import { unsupported } from "../../../body/pose/verdict.ts";
import { smooth } from "../../../body/pose-curves.ts";
import { inPoseBatch } from "../anchors.ts";
import type { ContactFrame } from "../motion-frame.ts";
import { standDown } from "../plant/plant-pose.ts";
import { skinAllowsContact } from "../plant/presence-plant-skin-safety.ts";
import { clearBedTransfer, layOnBed, supportBedEntry } from "./finish-bed.ts";
import { bodySeatOf, fitToSeat, supportOnSeat } from "./finish-seat.ts";
import { holdInteraction } from "./interaction-hands.ts";
import type { MotionState } from "./motion-state.ts";
import { LEDGER_WIDTH, ROTATION_AT, recordOwned, recordPose } from "./visible-pose.ts";

/**
 * How long the change from one mode's pose to the next takes.
 */
const BLEND_SECONDS = 0.42;

/**
 * Scratch objects, overwritten for each bone. They carry nothing from one bone or call to the
 * next.
 */
const position = new Vector3();
const rotation = new Quaternion();

/**
 * Mixes the pose saved when the mode changed with the one just made. It must come before any
 * contact step, or the old pose would pull hands and feet off their targets again.
 */
function blendModes({ live, body }: MotionState, dt: number): void {
  if (!live.blend) return;
  const { from } = live.blend;
  const time = live.blend.time + dt;
  const weight = smooth(time / BLEND_SECONDS);
  live.blend = weight === 1 ? null : { from, time };
  // At full weight the blend is already dropped above, and the new pose stands untouched.
  if (weight === 1) return;
  body.bones.forEach((bone, at) => {
    position.fromArray(from, LEDGER_WIDTH * at);
    bone.position.lerpVectors(position, bone.position, weight);
    // The bone starts at the new rotation and is turned back towards the saved one, hence the
    // reversed weight. At weight 0.25 it goes three quarters of the way back, which matches the
    // position above.
    bone.quaternion.slerp(rotation.fromArray(from, LEDGER_WIDTH * at + ROTATION_AT), 1 - weight);
  });
}

/**
 * Feet first, then soles, then the skin check, each adding to the same plant verdict. A later
 * refusal overrides the status of an earlier step.
 */
function standAtPlant(state: MotionState, { anchor }: ContactFrame): void {
  const { live, parts } = state;
  const { footPlantFloor, plantSoleAnchor: floor } = live;
  const { seatFeet } = parts;
  const report = (fields: typeof live.plantDiagnostic) => {
    live.plantDiagnostic = { ...live.plantDiagnostic, ...fields };
  };
  if (footPlantFloor !== null) report({ footError: standDown(state) });
  if (floor && seatFeet) {
    const soleFloor = inPoseBatch(floor, () => seatFeet.apply(floor));
    report({ soleFloor });
    // Soles without contact refuse the frame only when the plant is really being touched;
    // otherwise the result is just reported.
    if (anchor?.plantContact && soleFloor.status !== "contact") {
      report(unsupported("plant-actual-sole-support-failed"));
    }
    recordOwned(state, seatFeet);
  }
  if (anchor?.plantContact && live.plantDiagnostic) {
    // Inspected last, since moving the feet may have shifted the arm that touches the plant.
    const skinSafety = parts.plantSkinSafety.inspect(anchor);
    report({ skinSafety });
    if (!skinAllowsContact(skinSafety)) report(unsupported("plant-posed-arm-skin-crossing"));
  }
}

/**
 * Applies walking, standing and landing contact, each only if the frame asks for it. The pose is
 * recorded once at the end if one of them ran.
 */
function standOnFloor(state: MotionState, dt: number): void {
  const { live, parts } = state;
  const { walkingFloorAnchor, standingFloorAnchor, landingProgress } = live;
  const walks = walkingFloorAnchor && parts.seatFeet?.isCurrent();
  // Walking needs current sole measurements. Without walking the terrain solver is reset, so the
  // next walk doesn't carry on from old state.
  if (walks) live.walkingFloorDiagnostic = parts.walkTerrain.apply(walkingFloorAnchor, dt);
  else parts.walkTerrain.reset();
  if (standingFloorAnchor) parts.standingFloor.apply(standingFloorAnchor, dt);
  if (landingProgress !== null) parts.landing.apply(landingProgress);
  if (walks || standingFloorAnchor || landingProgress !== null) recordPose(state);
}

/**
 * Each step works on the pose left by the one before and records what it changed. Seat and bed
 * work come in two halves around the interaction hands: bodies are fitted first, then supports act
 * on the verdicts made there. Moving a step can make it read a verdict of the wrong frame.
 */
export function finishFrame(state: MotionState, frame: ContactFrame): void {
  const { character, parts, live } = state;
  const { standingTurn, walkArms } = parts;
  parts.plantSkinSafety.recordControlledPoseScales();
  blendModes(state, frame.dt);
  recordPose(state);
  // World matrices must match the blended bones before the contact steps measure anything.
  updateWorld(character.root);

  standAtPlant(state, frame);
  const seat = bodySeatOf(state, frame);
  if (seat) fitToSeat(state, frame, seat);
  layOnBed(state, frame);
  holdInteraction(state);
  supportBedEntry(state, frame);
  if (seat) supportOnSeat(state, frame, seat);
  recordOwned(state, parts.seatBody, { positions: true });
  standOnFloor(state, frame.dt);
  clearBedTransfer(state, frame);
  if (frame.standingTurn) {
    standingTurn.apply(standingTurn.anchor, frame.standingTurn.progress);
    recordPose(state);
  }
  // Arms swing freely only if neither a seat nor interaction hands claim them and a floor is
  // known. In other cases the offset is cleared.
  if (!seat && !live.interactionFrame?.hands && frame.floorAnchor) {
    walkArms.apply(frame.floorAnchor);
    recordOwned(state, walkArms);
  } else walkArms.clear();
  if (parts.bedUpper.diagnostic?.status === "posed") recordOwned(state, parts.bedUpper);

  // The appearance follows the finished skeleton, so this has to stay behind the last pose change.
  character.syncAppearance();
  parts.plantSkinSafety.recordControlledPoseScales();
}
