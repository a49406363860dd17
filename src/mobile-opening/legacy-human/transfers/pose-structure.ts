import { type Object3D, Vector3 } from "three";
import type { Character } from "../../../lib/game/character/character.ts";
import { updateWorld } from "../../../lib/game/character/rig-space.ts";
import { isFinitePoint } from "../../room-model/floor-graph-port.ts";
import type { StructuralCollision } from "../../room-model/resident-room.ts";
import type { PoseCoreResult } from "../point-room-port.ts";

/** What is absent lets everything pass. */
export type WallTests = Partial<Pick<StructuralCollision, "wallClear" | "wallSegment">>;

const CORE_BONES = ["Hips", "Spine", "Spine1", "Spine2", "Neck", "Head"];
const SEGMENT_STEP = 0.08;

export const liesUnder = (node: Object3D | null, root: Object3D): boolean =>
  node !== null && (node === root || liesUnder(node.parent, root));

function isSegmentClear(walls: WallTests, from: Vector3, to: Vector3): boolean {
  if (walls.wallSegment) return walls.wallSegment(from, to);
  const parts = Math.max(1, Math.ceil(from.distanceTo(to) / SEGMENT_STEP));
  for (let part = 1; part < parts; part += 1) {
    if (walls.wallClear?.(from.clone().lerp(to, part / parts)) === false) return false;
  }
  return true;
}

/** Whether the body from hips to head is inside the building. A lying body's root is at its feet. */
export function inspectFurniturePoseStructure(
  { root, bones, disposed }: Pick<Character, "root" | "bones" | "disposed">,
  walls: WallTests = {},
): PoseCoreResult {
  const unavailable = { status: "blocked", reason: "furniture-pose-core-unavailable" } as const;
  if (disposed) return unavailable;
  updateWorld(root);
  const names = CORE_BONES.filter((name) => bones[name]);
  const nodes = names.length ? names.map((name) => bones[name]!) : [root];
  const points = nodes.map((node) => new Vector3().setFromMatrixPosition(node.matrixWorld));
  if (!nodes.every((node) => liesUnder(node, root)) || !points.every(isFinitePoint)) {
    return unavailable;
  }
  const core = points.map((point, at) => ({
    name: names[at] ?? "RootFallback",
    position: point.toArray(),
  }));
  const isInside = points.every(
    (point, at) =>
      walls.wallClear?.(point) !== false &&
      (at === 0 || isSegmentClear(walls, points[at - 1], point)),
  );
  if (isInside) return { status: "supported", core };
  return { status: "blocked", reason: "furniture-contact-outside-structure", core };
}
