/** Brings the skin of the right hand's tip to a point, with the wrist as the base pose has it. */
import type { Vector3 } from "three";
import { locateSkin, type SkinRef } from "../../../body/pose/anatomical-sole.ts";
import type { Reach } from "../../../body/pose/presence-reach.ts";
import type { PinnedActor } from "../../../body/pose/rig-pins.ts";
import { unsupported } from "../../../body/pose/verdict.ts";
import { worldPoint } from "../../../body/two-bone.ts";
import type { PlantSkinSafety } from "../components.ts";

/** Metres: the tip stays this far off the surface, and has arrived when it is this near to there. */
const [TOUCH_GAP, ARRIVED] = [0.005, 0.0005];
const MAX_PASSES = 16;
/** The tip lies beyond the wrist, and so moves farther than that does. */
const WRIST_SHARE = 0.7;

export type PlantHandFeature = ReturnType<typeof createPlantHandFeature>;

export function createPlantHandFeature(
  { bones }: PinnedActor,
  reach: Reach,
  skin: Pick<PlantSkinSafety, "identity" | "measureHandTip">,
) {
  let tip: SkinRef | null | undefined;

  return (target: Vector3, normal: Vector3, weight: number) => {
    if (!skin.identity()) return unsupported("plant-skin-or-rig-identity-changed");
    if (tip === undefined) tip = skin.measureHandTip("RightHand", "RightForeArm");
    const [feature, hand] = [tip, bones.RightHand];
    if (!feature || !hand) return unsupported("plant-hand-skin-missing");
    let [point] = locateSkin([feature]);
    const touch = point.clone().lerp(target, weight);
    const goal = touch.clone().addScaledVector(normal, TOUCH_GAP * weight);
    let passes = 0;
    for (; passes < MAX_PASSES && point.distanceTo(goal) > ARRIVED; passes += 1) {
      const wrist = worldPoint(hand).addScaledVector(goal.clone().sub(point), WRIST_SHARE);
      reach("Right", wrist, { wristFrame: "forearm" });
      [point] = locateSkin([feature]);
    }
    const measured = { point, error: point.distanceTo(touch), feature, passes };
    return { status: "posed" as const, ...measured, scope: "hand-tip", vertexCount: 1 };
  };
}
