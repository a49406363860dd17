import { Box3, BoxGeometry, Group, Mesh } from "three";
import type { Triple } from "../../../lib/numbers.ts";

/** A solid between two corners; a negative instance makes it part of the building. */
export function block(sourceInstance: unknown, min: Triple, max: Triple): Mesh {
  const [width, height, depth] = max.map((high, axis) => high - min[axis]);
  const mesh = new Mesh(new BoxGeometry(width, height, depth));
  mesh.position.fromArray(max.map((high, axis) => (high + min[axis]) / 2));
  mesh.userData = { sourceInstance };
  return mesh;
}

/** Some things on a floor at height 0, which is four metres square unless given. */
export function boxRoom(
  things: readonly Mesh[] = [],
  { floors = [block(-1, [-2, -0.1, -2], [2, 0, 2])] } = {},
) {
  const root = new Group().add(...floors, ...things);
  return { root, bounds: new Box3().setFromObject(root) };
}
