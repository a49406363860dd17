import { Euler, MathUtils, Quaternion } from "three";
import { clamp } from "../../../../lib/numbers.ts";
import { createFrameChain } from "./frame-chain.ts";
import {
  consume,
  inputSurface,
  isSecondaryClick,
  type ManualInput,
  type ManualInputOptions,
  POINTER_ENDS,
} from "./manual-input.ts";

const MIN_FOV = 28;
const MAX_FOV = 82;
const MAX_PITCH = Math.PI / 2 - 0.08;
/** Radians. A flight leans the room by less than this, and the portrait of somebody who lies by more. */
const MOST_LEAN = Math.PI / 4;
/** The part of a lean that is left after each move of a finger. */
const RIGHTING = 0.9;
const MIN_PINCH_PX = 4;
const LINE_PX = 16;
const ZOOM_A_PIXEL = 0.0015;
const CONTROLS = 'button, a, input, summary, [role="button"]';

/** Turns the camera by a drag and changes its lens by pinch or wheel. The eye stays where it is. */
export function bindAmbientCamera(surface: HTMLElement, options: ManualInputOptions): ManualInput {
  const { camera } = options;
  const { life, active, on, release } = inputSurface(surface, options);
  const contacts = new Map<number, { x: number; y: number }>();
  const turn = new Euler(0, 0, 0, "YXZ");
  /** What `turn` starts from: the room, or the portrait of somebody who lies. */
  const upright = new Quaternion();
  const chain = createFrameChain(options, 0, () => active() && options.draw());
  const height = () => Math.max(1, surface.clientHeight);

  function measure() {
    const [a, b = a] = contacts.values();
    return { x: (a.x + b.x) / 2, y: (a.y + b.y) / 2, spread: Math.hypot(a.x - b.x, a.y - b.y) };
  }

  function takeOver() {
    options.onTakeover();
    turn.setFromQuaternion(camera.quaternion);
    upright.identity();
    if (Math.abs(turn.z) < MOST_LEAN) return;
    upright.copy(camera.quaternion);
    turn.set(0, 0, 0);
  }

  function setLens(fov: number) {
    camera.fov = clamp(fov, MIN_FOV, MAX_FOV);
    camera.updateProjectionMatrix();
  }

  function reset() {
    const held = [...contacts.keys()];
    contacts.clear();
    held.forEach(release);
    chain.stop();
  }

  function move(event: PointerEvent) {
    const before = measure();
    contacts.set(event.pointerId, { x: event.clientX, y: event.clientY });
    const after = measure();
    const lens = MathUtils.degToRad(camera.fov);
    const pitch = turn.x + ((after.y - before.y) * lens) / height();
    turn.set(
      clamp(pitch, -MAX_PITCH, MAX_PITCH),
      turn.y + ((after.x - before.x) * lens) / height(),
      turn.z * RIGHTING,
    );
    camera.quaternion.setFromEuler(turn).premultiply(upright);
    if (Math.min(before.spread, after.spread) > MIN_PINCH_PX)
      setLens(
        MathUtils.radToDeg(2 * Math.atan((Math.tan(lens / 2) * before.spread) / after.spread)),
      );
    chain.next();
  }

  on("pointerdown", (event) => {
    if (!active() || contacts.size >= 2 || contacts.has(event.pointerId)) return;
    if (isSecondaryClick(event) || (event.target as Element).closest(CONTROLS)) return;
    event.preventDefault();
    if (contacts.size === 0) takeOver();
    contacts.set(event.pointerId, { x: event.clientX, y: event.clientY });
    surface.setPointerCapture(event.pointerId);
  });
  on("pointermove", (event) => {
    if (!contacts.has(event.pointerId)) return;
    if (!active()) return reset();
    event.preventDefault();
    move(event);
  });
  for (const type of POINTER_ENDS)
    on(type, ({ pointerId, target }) => {
      // A touch is first captured by the canvas, which loses it when the surface takes it.
      if (type === "lostpointercapture" && target !== surface) return;
      if (!contacts.delete(pointerId)) return;
      release(pointerId);
      if (contacts.size === 0) options.onIdle?.();
    });
  on("wheel", (event) => {
    if (!active()) return;
    consume(event);
    reset();
    takeOver();
    const unit = [1, LINE_PX, height()][event.deltaMode];
    setLens(camera.fov * Math.exp(event.deltaY * unit * ZOOM_A_PIXEL));
    chain.next();
    options.onIdle?.();
  });

  return {
    reset,
    get held() {
      return contacts.size > 0;
    },
    dispose() {
      life.abort();
      reset();
    },
  };
}
