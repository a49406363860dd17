import type { Ray, Vector3 } from "three";

/**
 * What the renderer's test of a ray against triangles works out of the ray alone: its axes, the main
 * one last, and the shear that lays the ray along it.
 */
export interface TriangleRay {
  readonly x: number;
  readonly y: number;
  readonly z: number;
  readonly originX: number;
  readonly originY: number;
  readonly originZ: number;
  readonly shearX: number;
  readonly shearY: number;
  readonly scale: number;
  /** Where the last triangle was met, in lengths of the ray's direction. */
  distance: number;
}

const mainAxis = ({ x, y, z }: Vector3) => {
  const [width, height, depth] = [Math.abs(x), Math.abs(y), Math.abs(z)];
  return width >= height && width >= depth ? 0 : height >= depth ? 1 : 2;
};

export function createTriangleRay({ origin, direction }: Ray): TriangleRay {
  const z = mainAxis(direction);
  const main = direction.getComponent(z);
  // A negative main direction swaps the other two, which keeps the winding.
  const x = (z + (main >= 0 ? 1 : 2)) % 3;
  const y = (z + (main >= 0 ? 2 : 1)) % 3;
  return {
    x,
    y,
    z,
    originX: origin.getComponent(x),
    originY: origin.getComponent(y),
    originZ: origin.getComponent(z),
    shearX: direction.getComponent(x) / main,
    shearY: direction.getComponent(y) / main,
    scale: 1 / main,
    distance: -1,
  };
}
