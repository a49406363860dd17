import { Group } from "three";
import type { FurnitureAction } from "../../world/furniture-action.ts";
import type { FurnitureWorld } from "../../world/furniture-world.ts";
import { createMemoryObjects, type MemoryObjectsOptions } from "../memory-objects.ts";

export const bookAction = (kind: string): FurnitureAction => ({
  id: `desk-${kind}`,
  kind,
  label: kind,
  sourceInstance: 2,
  worldPosition: [0, 0, 0],
  frame: { center: [0, 0, 0], normal: [0, 1, 0], width: 0.2, height: 0.15 },
});

/** A desk with one object, which is opened if it can be, and at which the camera has arrived. */
export function openOnDesk(kind: string, options: MemoryObjectsOptions) {
  const memory = createMemoryObjects({
    registry: () => [bookAction(kind)],
    now: () => 5,
    ...options,
  });
  memory.load({ root: new Group() } as Partial<FurnitureWorld> as FurnitureWorld);
  memory.open(kind);
  memory.setReady();
  return memory;
}
