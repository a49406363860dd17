import { type AnchorGroup, useOfAction, useOfCategory } from "../../body/furniture-categories.ts";
import type { FurnitureItem } from "../../room-model/resident-room.ts";

/** The furniture of this key, if it is of a kind that serves the action. */
export function itemFor(furniture: readonly FurnitureItem[], id: string, key: string | number) {
  const use = useOfAction(id);
  const item = furniture.find((piece) => piece.key === String(key));
  return use && useOfCategory(item?.category) === use ? item : undefined;
}

export function anchorOf<Anchor extends { key: string }>(
  anchors: Record<AnchorGroup, readonly Anchor[]>,
  id: string,
  key: string | number,
): Anchor | null {
  const group = useOfAction(id)?.group;
  return (group && anchors[group].find((anchor) => anchor.key === String(key))) ?? null;
}

/** Whether a test neither throws nor answers false. */
export function passes(test: () => unknown): boolean {
  try {
    return test() !== false;
  } catch {
    return false;
  }
}
