/** Chooses from where a view is taken: neither furniture nor the resident may stand before the lens. */
import { MathUtils, type Object3D, PerspectiveCamera, Vector3 } from "three";
import { clamp } from "../../../../lib/numbers.ts";
import type { ReadyContext } from "../ambient-context.ts";
import { companionSight, geometryOf } from "./actor-shot.ts";
import { roomFraming } from "./room-views.ts";

interface View {
  eye: Vector3;
  look: Vector3;
  /** Vertical, in degrees. */
  fov: number;
}

/** What is nearer to the lens than this stands in its way; metres. */
const LENS_REACH = 1;
const GRID = [-0.8, -0.4, 0, 0.4, 0.8];
/** Half a person's width, arms included; metres. */
const BODY = 0.35;
const HEIGHT = 1.7;
/** From here on a person belongs to the picture of a room; metres. */
const COMPANY = 2;
/** A portrait's best distance, and the least at which it isn't all body; metres. */
const PORTRAIT = { best: 2.2, least: 1.5 };

/** The share of the picture that furniture right before the lens hides. */
function obstruction(root: Object3D, { eye, look, fov }: View, aspect: number): number {
  const lens = new PerspectiveCamera(fov, aspect);
  lens.position.copy(eye);
  lens.lookAt(look);
  lens.updateMatrixWorld();
  const room = geometryOf(root);
  const isHidden = (x: number, y: number) => {
    const way = new Vector3(x, y, 0.5).unproject(lens).sub(eye).setLength(LENS_REACH);
    return room.rayDistance(eye, way.add(eye)) !== null;
  };
  const hidden = room.batch(() => GRID.flatMap((x) => GRID.filter((y) => isHidden(x, y))));
  return hidden.length / GRID.length ** 2;
}

/** How much somebody spoils the picture: cut by its sides, without a head, or close before the lens. */
function intrusion(person: Vector3, { eye, look, fov }: View, aspect: number): number {
  const way = new Vector3().subVectors(person, eye).setY(0);
  const ahead = new Vector3().subVectors(look, eye);
  const distance = way.length();
  if (distance <= BODY) return 2;
  const halfHeight = MathUtils.degToRad(fov) / 2;
  const halfWidth = Math.atan(Math.tan(halfHeight) * aspect);
  const halfBody = Math.asin(BODY / distance);
  const head = Math.atan2(person.y + HEIGHT - eye.y, distance);
  const top = Math.atan2(ahead.y, Math.hypot(ahead.x, ahead.z)) + halfHeight;
  const aside = way.angleTo(ahead.setY(0));
  const seen = clamp((halfWidth + halfBody - aside) / (2 * halfBody), 0, 1);
  const isCut = 1 - Math.abs(2 * seen - 1);
  return isCut + seen * (Math.max(0, 1 - distance / COMPANY) + (head > top ? 1 : 0));
}

/** The view of `look` that shows most, as the room is now. Among equals the farther one shows more. */
export function bestView(
  { geometryRoot, bounds, camera, resident }: ReadyContext,
  eyes: readonly Vector3[],
  { look, fov, isPortrait = false }: Omit<View, "eye"> & { isPortrait?: boolean },
): View {
  const person = resident?.actor?.getWorldPosition(new Vector3());

  function faults(view: View): number {
    const distance = view.eye.distanceTo(look);
    const hidden = 3 * obstruction(geometryRoot, view, camera.aspect);
    if (!person || !isPortrait)
      return hidden - distance / 20 + (person ? intrusion(person, view, camera.aspect) : 0);
    const isSeen = companionSight(geometryRoot, view.eye, person, resident?.actorHeight ?? 1.7);
    const tooNear = Math.max(0, PORTRAIT.least - distance);
    return hidden + (isSeen ? 0 : 1) + tooNear + Math.abs(distance - PORTRAIT.best) / 10;
  }

  const views = eyes.map((eye) => ({ eye, fov, look: roomFraming(bounds, eye, look, fov) }));
  const scores = views.map(faults);
  return views[scores.indexOf(Math.min(...scores))];
}
