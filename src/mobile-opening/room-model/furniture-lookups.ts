import { type AnchorGroup, useOfAction, useOfCategory } from "../body/furniture-categories.ts";
import type { ActionAnchor } from "./action-request.ts";
import type { FurnitureItem } from "./resident-room.ts";

/** The furniture of this key, if it is of a kind that serves the action. */
export function itemFor(furniture: readonly FurnitureItem[], id: string, key: string | number) {
  const use = useOfAction(id);
  const item = furniture.find((piece) => piece.key === String(key));
  return use && useOfCategory(item?.category) === use ? item : undefined;
}

type Anchors<Anchor> = Record<AnchorGroup, readonly Anchor[]>;

/** None for an action that needs no furniture. */
export function anchorsFor<Anchor = ActionAnchor>(
  anchors: Anchors<NoInfer<Anchor>>,
  id: string,
): readonly Anchor[] {
  const group = useOfAction(id)?.group;
  return group ? anchors[group] : [];
}

export const anchorOf = <Anchor extends { key: string }>(
  anchors: Anchors<Anchor>,
  id: string,
  key: string | number,
): Anchor | null =>
  anchorsFor<Anchor>(anchors, id).find((anchor) => anchor.key === String(key)) ?? null;
