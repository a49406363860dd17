import type { PerspectiveCamera } from "three";
import type { FrameScheduling } from "./frame-chain.ts";

export interface ManualInputOptions extends FrameScheduling {
  camera: PerspectiveCamera;
  canInteract(): boolean;
  onTakeover(): void;
  onIdle?(): void;
  draw(): void;
}

export interface ManualInput {
  reset(): void;
  /** A finger or a key is down. */
  readonly held: boolean;
  dispose(): void;
}

export const POINTER_ENDS = ["pointerup", "pointercancel", "lostpointercapture"] as const;

export const isSecondaryClick = (event: PointerEvent) =>
  event.pointerType === "mouse" && event.button !== 0;

export function consume(event: Event): void {
  event.preventDefault();
  event.stopPropagation();
}

/** What joystick and look-around share: their surface, and when it may act. */
export function inputSurface(surface: HTMLElement, { canInteract }: ManualInputOptions) {
  const life = new AbortController();
  const { signal } = life;
  return {
    life,
    active: () =>
      !signal.aborted && canInteract() && !document.hidden && !surface.closest("[inert]"),
    on<K extends keyof HTMLElementEventMap>(
      type: K,
      listener: (event: HTMLElementEventMap[K]) => void,
    ) {
      surface.addEventListener(type, listener, { signal, passive: false });
    },
    release(pointerId: number) {
      if (surface.hasPointerCapture(pointerId)) surface.releasePointerCapture(pointerId);
    },
  };
}
