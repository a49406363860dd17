/** Keeps the head of whoever leans forward out of a wall, or of what stands before a seat or a bed. */
import { Vector3 } from "three";
import type { MeasuredActor } from "../../../../lib/game/character/skin-samples.ts";
import { locateSkin } from "../../../body/pose/anatomical-sole.ts";
import { type ContactAnchor, inPoseBatch } from "../anchors.ts";
import { bisect } from "../bed/bed-skin.ts";
import { measureHeadSupport } from "./head-samples.ts";

/** A ball around the middle of the head that reaches as far forward as the face. */
function measureHead(character: MeasuredActor) {
  const skin = locateSkin(measureHeadSupport(character));
  const middle = skin
    .reduce((sum, point) => sum.add(point), new Vector3())
    .divideScalar(skin.length);
  const ahead = new Vector3(0, 0, 1).transformDirection(character.root.matrixWorld);
  return { middle, radius: Math.max(...skin.map((point) => point.sub(middle).dot(ahead))) };
}

/**
 * Leans by so many radians, or straighter where the head would meet anything but the furniture itself.
 * `leanBy` poses the upright body anew each time.
 */
export function leanWithin(
  character: MeasuredActor,
  furniture: ContactAnchor,
  lean: number,
  leanBy: (angle: number) => void,
): void {
  inPoseBatch(furniture, () => {
    leanBy(0);
    const { middle } = measureHead(character);
    leanBy(lean);
    // Of the bowed head, whose forehead is ahead.
    const { radius } = measureHead(character);
    const others = furniture.poseGeometry?.without(furniture.key);
    /** All the way there, so that whoever leans farther is never freer: the head would tremble. */
    function isFreeAt(angle: number): boolean {
      leanBy(angle);
      return others?.capsuleClear(middle, measureHead(character).middle, radius) !== false;
    }
    const isTight = !isFreeAt(lean) && isFreeAt(0);
    leanBy(isTight ? bisect([lean, 0], 8, isFreeAt) : lean);
  });
}
