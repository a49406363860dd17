import { type Camera, type Object3D, Raycaster, Vector2 } from "three";
import { intersectWall, type WallFrame, type WallHit } from "./wall-frame.ts";

export interface InkView {
  canvas: HTMLElement;
  camera: Camera;
  /** What may hide the wall. */
  getOccluders?(): readonly Object3D[];
  isBlocked?(event: PointerEvent): boolean;
}

export interface InkPen {
  isListening(): boolean;
  /** False when no further stroke may start. */
  begin(hit: WallHit): boolean;
  move(hit: WallHit | undefined): void;
  end(keep: boolean): void;
}

/** Metres by which a surface must be nearer than the wall to hide it. */
const HIDING_DEPTH = 0.006;

const isShown = (node: Object3D | null): boolean => !node || (node.visible && isShown(node.parent));

/** Where on the wall the pointer is, unless a control or a piece of furniture is in the way. */
export function pickWall(event: PointerEvent, view: InkView, frame: WallFrame, ink: Object3D) {
  const { canvas, camera } = view;
  const { clientX, clientY } = event;
  if (!Number.isFinite(clientX + clientY) || view.isBlocked?.(event)) return undefined;
  if ((canvas.ownerDocument.elementFromPoint(clientX, clientY) ?? canvas) !== canvas)
    return undefined;
  const { left, top, width, height } = canvas.getBoundingClientRect();
  const place = new Vector2(((clientX - left) / width) * 2 - 1, 1 - ((clientY - top) / height) * 2);
  if (!(Math.abs(place.x) <= 1 && Math.abs(place.y) <= 1)) return undefined;
  const caster = new Raycaster();
  camera.updateWorldMatrix(true, false);
  caster.setFromCamera(place, camera);
  const hit = intersectWall(caster.ray, frame);
  if (!hit) return undefined;
  const occluders = [...(view.getOccluders?.() ?? [])];
  for (const occluder of occluders) occluder.updateWorldMatrix(true, true);
  caster.far = hit.distance - HIDING_DEPTH;
  const nearer = caster.intersectObjects(occluders);
  return nearer.some(({ object }) => object !== ink && isShown(object)) ? undefined : hit;
}

function consume(event: Event) {
  event.preventDefault();
  event.stopPropagation();
}

/** Lets one pointer at a time lead the pen. Answers the way to end its stroke from outside. */
export function bindInkPointer(
  canvas: HTMLElement,
  pick: (event: PointerEvent) => WallHit | undefined,
  pen: InkPen,
  signal: AbortSignal,
): (keep: boolean) => boolean {
  /** The press that began the stroke. */
  let owner: PointerEvent | undefined;

  function end(keep: boolean): boolean {
    const pointer = owner?.pointerId;
    if (pointer === undefined) return false;
    owner = undefined;
    if (canvas.hasPointerCapture(pointer)) canvas.releasePointerCapture(pointer);
    pen.end(keep);
    return true;
  }

  function down(event: PointerEvent) {
    if (!pen.isListening() || event.button > 0) return;
    const hit = event.isPrimary && pick(event);
    // The hand that holds a pen often touches the wall before the pen does.
    const isHand = hit && owner?.pointerType === "touch" && event.pointerType === "pen";
    if (owner && !isHand) return consume(event);
    if (!hit) return;
    consume(event);
    end(false);
    owner = event;
    if (!pen.begin(hit)) {
      owner = undefined;
      return;
    }
    try {
      canvas.setPointerCapture(event.pointerId);
    } catch {
      // The window's listeners still follow the pointer.
    }
  }

  /** What the canvas has consumed never reaches the window, so no event is handled twice. */
  function follow(event: PointerEvent) {
    if (event.pointerId !== owner?.pointerId) return;
    consume(event);
    if (event.type === "pointermove") return pen.move(pick(event));
    if (event.type === "pointerup") pen.move(pick(event));
    end(event.type === "pointerup");
  }

  const options = { signal, passive: false };
  canvas.addEventListener("pointerdown", down, options);
  canvas.addEventListener("lostpointercapture", follow, options);
  for (const name of ["pointermove", "pointerup", "pointercancel"] as const) {
    canvas.addEventListener(name, follow, options);
    window.addEventListener(name, follow, options);
  }
  return end;
}
