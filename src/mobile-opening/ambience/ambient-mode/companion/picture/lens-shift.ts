import { MathUtils, type PerspectiveCamera, Vector3 } from "three";
import { clamp } from "../../../../../lib/numbers.ts";
import type { ReadyContext } from "../../ambient-context.ts";
import { wallTop } from "../../shots/room-views.ts";

/** Of the picture's height. More would push a dancer's raised hands out of it. */
const MOST = 0.16;
/** The part of the way that each frame goes. */
const EASE = 0.08;

const ahead = new Vector3();

/** The share of the picture that lies above the walls. */
function blankShare({ bounds }: ReadyContext, camera: PerspectiveCamera): number {
  const { x, y, z } = camera.getWorldDirection(ahead);
  const upToWallTop = wallTop(bounds, camera.position, x, z) - Math.atan2(y, Math.hypot(x, z));
  const upToEdge = MathUtils.degToRad(camera.fov / 2);
  // Down from the high walls of a small room it may be more than a right angle, whose tangent turns over.
  return (1 - Math.tan(Math.min(upToWallTop, upToEdge)) / Math.tan(upToEdge)) / 2;
}

/**
 * Slides a dance's picture up on the lens, frame by frame, so that it shows floor in place of the page
 * above the walls. The camera still looks at the dancer.
 */
export function createLensShift(context: ReadyContext) {
  const { camera } = context;
  let shift = 0;

  return (dancing: boolean) => {
    const wanted = dancing ? clamp(blankShare(context, camera), 0, MOST) : 0;
    shift = MathUtils.lerp(shift, wanted, EASE);
    if (shift > 0.001) camera.setViewOffset(camera.aspect, 1, 0, shift, camera.aspect, 1);
    else if (camera.view?.enabled) camera.clearViewOffset();
  };
}
