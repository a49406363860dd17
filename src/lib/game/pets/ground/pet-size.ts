import type { PetPoint } from "./ground-step.ts";

/** Metres: the height of a pet of size 1, and the radius of its body. */
export const REFERENCE_HEIGHT = 0.68;
const REFERENCE_RADIUS = 0.32;
/** Metres that stay free above and below a pet. */
export const BODY_MARGIN = 0.04;

export const sizeOfHeight = (height: number) => height / REFERENCE_HEIGHT;

export const bodyRadius = (height: number) => REFERENCE_RADIUS * sizeOfHeight(height);

/** Whether pets of these heights, standing at these points, come nearer than their bodies and `gap`. */
export function bodiesMeet(a: PetPoint, heightA: number, b: PetPoint, heightB: number, gap = 0) {
  if (a.y >= b.y + heightB + BODY_MARGIN || a.y + heightA + BODY_MARGIN <= b.y) return false;
  const space = bodyRadius(heightA + heightB) + gap;
  return (a.x - b.x) ** 2 + (a.z - b.z) ** 2 < space * space;
}
