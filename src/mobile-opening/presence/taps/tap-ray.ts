import {
  type Camera,
  type Intersection,
  type Material,
  type Mesh,
  type Object3D,
  Raycaster,
  Vector2,
} from "three";
import type { TapPosition } from "../../scene/input/scene-gestures.ts";

export type ViewRect = Pick<DOMRect, "left" | "top" | "width" | "height">;

/** A tap passes through what is fainter than this. */
export const TAP_OPACITY = 0.05;

/** The ray from the camera through a tap; null when the view has no size or the tap no place. */
export function tapRay(tap: TapPosition, camera: Camera, rect: ViewRect): Raycaster | null {
  const x = ((tap.clientX - rect.left) / rect.width) * 2 - 1;
  const y = 1 - ((tap.clientY - rect.top) / rect.height) * 2;
  if (!(rect.width > 0 && rect.height > 0 && Number.isFinite(x + y))) return null;
  camera.updateWorldMatrix(true, false);
  const ray = new Raycaster();
  ray.setFromCamera(new Vector2(x, y), camera);
  return ray;
}

/** Whether it is drawn, and with at least this opacity. */
export const isOpaque = ({ visible, transparent, opacity }: Material, least: number): boolean =>
  visible && !(transparent && opacity < least);

/** The same of the hit face's material. */
export function isOpaqueHit({ object, face }: Intersection, opacity: number): boolean {
  const own = (object as Mesh).material;
  const material: Material | undefined = Array.isArray(own) ? own[face?.materialIndex ?? 0] : own;
  return !material || isOpaque(material, opacity);
}

export const isShown = (node: Object3D | null): boolean =>
  !node || (node.visible && isShown(node.parent));

/** The foremost surface that the visitor can see along the ray. Rays themselves hit hidden things too. */
export function firstVisiblePresenceHit(
  ray: Raycaster,
  root: Object3D | null | undefined,
): Intersection | null {
  if (!root) return null;
  root.updateWorldMatrix(true, true);
  const hits = ray.intersectObject(root, true);
  return hits.find((hit) => isShown(hit.object) && isOpaqueHit(hit, TAP_OPACITY)) ?? null;
}
