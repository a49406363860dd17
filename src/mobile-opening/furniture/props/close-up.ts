import { MathUtils, Vector3 } from "three";
import type { Triple } from "../../../lib/numbers.ts";
import { UP } from "../../body/standing.ts";
import type { CameraShot } from "../camera/camera-shot.ts";

export interface CloseUp {
  center: Triple;
  /** Metres around the centre that stay in view. */
  radius: number;
  /** The level direction from the prop to its viewer. */
  side: Triple;
  /** Degrees above the horizon from which it is seen. */
  elevation: number;
}

const FOV = 45;
/** Radians around the prop, for when somebody or something stands straight in front of it. */
const TURNS = [0, 0.45, -0.45, 0.9, -0.9];
/** How far above the middle of the view the prop stands, clear of the panel; 1 is the top edge. */
const RISE = 0.3;
/** The share of that half that stays free above the prop. */
const HEADROOM = 0.15;
/** On a phone on its side the panel stands at the right, and the prop so far left of the middle. */
const LEFT = 0.35;
const hasPanelBeside = () =>
  globalThis.matchMedia?.("(min-width: 640px) and (max-height: 500px)").matches;

/** Views of a small prop, best first. */
export function closeUpShots(
  { center, radius, side, elevation }: CloseUp,
  aspect: number,
): CameraShot[] {
  const halfHeight = radius / Math.min(aspect, 1 - RISE - HEADROOM);
  const distance = halfHeight / Math.tan(MathUtils.degToRad(FOV / 2));
  const pitch = MathUtils.degToRad(elevation);
  const [left, rise] = hasPanelBeside() ? [LEFT * aspect, 0] : [0, RISE];
  return TURNS.map((turn) => {
    const level = new Vector3(...side).normalize().applyAxisAngle(UP, turn);
    const back = level.clone().multiplyScalar(Math.cos(pitch)).setY(Math.sin(pitch));
    const right = new Vector3().crossVectors(UP, level);
    const down = level.multiplyScalar(Math.sin(pitch)).setY(-Math.cos(pitch));
    const middle = new Vector3(...center).addScaledVector(right, left * halfHeight);
    return {
      eye: middle.clone().addScaledVector(back, distance),
      target: middle.addScaledVector(down, rise * halfHeight),
      fov: FOV,
      offCenter: true,
    };
  });
}
