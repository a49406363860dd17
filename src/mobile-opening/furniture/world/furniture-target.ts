import { Box3, Vector3 } from "three";
import type { Triple } from "../../../lib/numbers.ts";
import type { FurnitureItem } from "../../room-model/resident-room.ts";
import type { ActionFrame, FurnitureAction } from "./furniture-action.ts";
import type { PlainBounds } from "./furniture-world.ts";

const DOT_LIFT = 0.025;
const MIN_FRAME_SIDE = 0.12;

export const plainBounds = ({ min, max }: Box3): PlainBounds => ({
  min: min.toArray(),
  max: max.toArray(),
});

export const boxOf = ({ min, max }: PlainBounds) =>
  new Box3(new Vector3(...min), new Vector3(...max));

/** x outermost, then y, then z; the minimum first. */
export const boundsCorners = ({ min, max }: PlainBounds): Triple[] =>
  [min, max].flatMap(([x]) =>
    [min, max].flatMap(([, y]) => [min, max].map(([, , z]): Triple => [x, y, z])),
  );

export const aboveBounds = ({ min, max }: PlainBounds, lift: number): Triple => [
  (min[0] + max[0]) / 2,
  max[1] + lift,
  (min[2] + max[2]) / 2,
];

/** A box has no front: the normal is only a default. */
export const boundsFrame = ({ min, max }: PlainBounds): ActionFrame => ({
  center: [(min[0] + max[0]) / 2, (min[1] + max[1]) / 2, (min[2] + max[2]) / 2],
  width: Math.max(MIN_FRAME_SIDE, max[0] - min[0]),
  height: Math.max(MIN_FRAME_SIDE, max[1] - min[1]),
  normal: [0, 0, 1],
});

/** An action on a whole piece of furniture, with its dot on top of it. */
export function furnitureTarget(
  item: Pick<FurnitureItem, "key" | "nodes" | "bounds">,
  kind: string,
  label: string,
): FurnitureAction {
  const bounds = plainBounds(item.bounds);
  return {
    id: `${kind}:${item.key}`,
    kind,
    label,
    sourceInstance: Number(item.key),
    worldPosition: aboveBounds(bounds, DOT_LIFT),
    frame: boundsFrame(bounds),
    subjectPoints: boundsCorners(bounds),
    evidence: { node: item.nodes[0]?.name },
  };
}
