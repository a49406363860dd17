import { type Box3, Euler, type PerspectiveCamera, Vector2, Vector3 } from "three";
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

const METRES_A_SECOND = 0.95;
const DEAD_ZONE = 0.12;
const WALL_INSET = 0.18;
const LONGEST_FRAME = 0.05;
/** Pixels that the thumb is drawn aside by an arrow key. */
const KEY_REACH = 24;

const forward = new Vector3();
const turn = new Euler();

/** Moves the eye on its level, to the right by `x` and back by `y`; true when it moved. */
function walk(camera: PerspectiveCamera, bounds: Box3, x: number, y: number): boolean {
  camera.getWorldDirection(forward).setY(0);
  if (forward.length() < 0.01) {
    const yaw = turn.setFromQuaternion(camera.quaternion, "YXZ").y;
    forward.set(-Math.sin(yaw), 0, -Math.cos(yaw));
  }
  forward.normalize();
  const step = { x: -forward.z * x - forward.x * y, z: forward.x * x - forward.z * y };
  let moved = false;
  for (const axis of ["x", "z"] as const) {
    const old = camera.position[axis];
    const inset = Math.min(WALL_INSET, (bounds.max[axis] - bounds.min[axis]) / 4);
    // An eye that is still outside may come closer, but does not jump in.
    const low = Math.min(old, bounds.min[axis] + inset);
    const high = Math.max(old, bounds.max[axis] - inset);
    camera.position[axis] = clamp(old + step[axis], low, high);
    moved ||= camera.position[axis] !== old;
  }
  return moved;
}

/** Walks the camera through the room, by a thumb on the surface or by the arrow keys. */
export function bindAmbientJoystick(
  surface: HTMLElement,
  options: ManualInputOptions & { bounds: Box3 },
): ManualInput {
  const { life, active, on, release } = inputSurface(surface, options);
  const keys = new Set<string>();
  const deflection = new Vector2();
  let pointer: number | undefined;

  const chain = createFrameChain(options, LONGEST_FRAME, (seconds) => {
    if (!active()) return reset();
    const way = seconds * METRES_A_SECOND;
    if (walk(options.camera, options.bounds, deflection.x * way, deflection.y * way))
      options.draw();
    chain.next();
  });

  function deflect(dx: number, dy: number, radius: number) {
    const reach = deflection.set(dx, dy).clampLength(0, radius).length() / radius;
    surface.style.setProperty("--stick-x", `${deflection.x}px`);
    surface.style.setProperty("--stick-y", `${deflection.y}px`);
    const strength = Math.max(0, (reach - DEAD_ZONE) / (1 - DEAD_ZONE));
    deflection.setLength(strength);
    if (strength > 0) chain.next();
    else chain.stop();
  }

  function followPointer({ clientX, clientY }: PointerEvent) {
    const { left, top, width, height } = surface.getBoundingClientRect();
    deflect(clientX - left - width / 2, clientY - top - height / 2, Math.max(1, 0.3 * width));
  }

  function followKeys() {
    const held = (direction: string) => (keys.has(`Arrow${direction}`) ? KEY_REACH : 0);
    deflect(held("Right") - held("Left"), held("Down") - held("Up"), KEY_REACH);
  }

  function begin() {
    options.onTakeover();
    surface.dataset.moving = "true";
  }

  function reset() {
    const captured = pointer;
    pointer = undefined;
    keys.clear();
    deflect(0, 0, 1);
    delete surface.dataset.moving;
    if (captured !== undefined) release(captured);
  }

  function end() {
    reset();
    options.onIdle?.();
  }

  on("pointerdown", (event) => {
    if (isSecondaryClick(event) || pointer !== undefined || !active()) return;
    consume(event);
    reset();
    begin();
    pointer = event.pointerId;
    surface.setPointerCapture(pointer);
    followPointer(event);
  });
  on("pointermove", (event) => {
    if (event.pointerId !== pointer) return;
    if (!active()) return reset();
    event.preventDefault();
    followPointer(event);
  });
  for (const type of POINTER_ENDS) on(type, ({ pointerId }) => pointerId === pointer && end());
  on("keydown", (event) => {
    if (!/^Arrow(Up|Down|Left|Right)$/.test(event.key) || pointer !== undefined || !active())
      return;
    consume(event);
    if (keys.size === 0) begin();
    keys.add(event.key);
    followKeys();
  });
  on("keyup", (event) => {
    if (!keys.delete(event.key)) return;
    consume(event);
    if (keys.size > 0) followKeys();
    else end();
  });
  on("blur", reset);
  window.addEventListener("blur", reset, { signal: life.signal });
  document.addEventListener("visibilitychange", () => document.hidden && reset(), {
    signal: life.signal,
  });

  return {
    reset,
    get held() {
      return pointer !== undefined || keys.size > 0;
    },
    dispose() {
      life.abort();
      reset();
    },
  };
}
