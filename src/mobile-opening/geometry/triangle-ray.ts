import type { Ray, Vector3 } from "three";

const mainAxis = ({ x, y, z }: Vector3) => {
  const [width, height, depth] = [Math.abs(x), Math.abs(y), Math.abs(z)];
  return width >= height && width >= depth ? 0 : height >= depth ? 1 : 2;
};

/**
 * What the renderer's test of a ray against triangles works out of the ray alone: its axes, the main
 * one last, and the shear that lays the ray along it. It can be aimed again, because each one leaves
 * ten numbers of garbage, and a frame follows thousands of rays.
 */
export class TriangleRay {
  x = 0;
  y = 1;
  z = 2;
  // Never whole at first, so that the runtime keeps room for fractions.
  originX = 0.5;
  originY = 0.5;
  originZ = 0.5;
  shearX = 0.5;
  shearY = 0.5;
  scale = 0.5;
  /** Where the last triangle was met, in lengths of the ray's direction. */
  distance = 0.5;

  aim({ origin, direction }: Ray): this {
    const z = mainAxis(direction);
    const main = direction.getComponent(z);
    // A negative main direction swaps the other two, which keeps the winding.
    const x = (z + (main >= 0 ? 1 : 2)) % 3;
    const y = (z + (main >= 0 ? 2 : 1)) % 3;
    this.x = x;
    this.y = y;
    this.z = z;
    this.originX = origin.getComponent(x);
    this.originY = origin.getComponent(y);
    this.originZ = origin.getComponent(z);
    this.shearX = direction.getComponent(x) / main;
    this.shearY = direction.getComponent(y) / main;
    this.scale = 1 / main;
    this.distance = -1;
    return this;
  }
}
