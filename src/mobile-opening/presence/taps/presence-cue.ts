import { type Camera, type Object3D, Vector3 } from "three";

export interface CueView {
  camera: Camera | null | undefined;
  /** The node to follow. */
  head: Object3D | null | undefined;
  visible?: boolean;
  active?: boolean;
}

export interface PresenceCueProjector {
  /** The element's anchor in layout pixels of the viewport, while it is shown there. */
  update(view: CueView): { x: number; y: number } | undefined;
  hide(): undefined;
}

/** Metres. */
const ABOVE_HEAD = 0.16;
/** In device coordinates. Coming back takes more than staying, or the edge would flicker. */
const STAYS_WITHIN = { x: 0.99, y: 0.985 };
const RETURNS_WITHIN = { x: 0.96, y: 0.95 };

const sizes = new WeakMap<Element, { width: number; height: number }>();

/** Asked of the element in each frame, the size would force a layout after every move of a cue. */
function sizeOf(viewport: HTMLElement) {
  const known = sizes.get(viewport);
  if (known) return known;
  const read = () => ({ width: viewport.clientWidth, height: viewport.clientHeight });
  const size = read();
  new ResizeObserver(() => Object.assign(size, read())).observe(viewport);
  sizes.set(viewport, size);
  return size;
}

/** Keeps an element's bottom centre over a node of the scene, writing only what has changed. */
export function createPresenceCueProjector(
  element: HTMLElement,
  viewport: HTMLElement,
): PresenceCueProjector {
  const point = new Vector3();
  let inBounds = false;
  let wasActive = false;
  let written = "";
  element.style.left = element.style.top = "0px";

  function hide(): undefined {
    inBounds = false;
    if (!element.hidden) element.hidden = true;
  }

  function project(camera: Camera, head: Object3D): boolean {
    camera.updateWorldMatrix(true, false);
    head.getWorldPosition(point);
    point.y += ABOVE_HEAD;
    point.project(camera);
    const limit = inBounds ? STAYS_WITHIN : RETURNS_WITHIN;
    return Math.abs(point.x) <= limit.x && Math.abs(point.y) <= limit.y && Math.abs(point.z) <= 1;
  }

  return {
    update({ camera, head, visible = true, active = false }) {
      if (active !== wasActive) element.classList.toggle("is-visible", (wasActive = active));
      if (!visible || !camera || !head) return hide();
      // It fades out where it stood.
      if (!active) return undefined;
      const { width, height } = sizeOf(viewport);
      inBounds = width > 0 && height > 0 && project(camera, head);
      if (!inBounds) return hide();
      const x = (point.x * 0.5 + 0.5) * width;
      const y = (-point.y * 0.5 + 0.5) * height;
      const transform = `translate3d(${x.toFixed(2)}px, ${y.toFixed(2)}px, 0) translate(-50%, -100%)`;
      if (transform !== written) element.style.transform = written = transform;
      if (element.hidden) element.hidden = false;
      return { x, y };
    },
    hide,
  };
}
