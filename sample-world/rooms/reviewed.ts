import type { ReviewedObject } from "../../src/mobile-opening/furniture/props/reviewed-objects.ts";
import type { Patch } from "../mesh/patch.ts";
import { fitTo } from "../mesh/triangles.ts";
import type { Item } from "./room.ts";

/** What the lamp stands on here; `reviewed-bakes.ts` tells builds for this world of it and the book. */
export const SIDEBOARD: ReviewedObject = {
  sourceInstance: 9,
  name: "餐边柜",
  instanceId: "cafe-9",
  assetId: "cafe-asset-9",
  bounds: { min: [-1.75, 0, -2.08], max: [-0.55, 0.84, -1.64] },
  parts: ["Instance_9_atlas_02"],
};

export const OPEN_BOOK: ReviewedObject = {
  sourceInstance: 12,
  name: "摊开的书",
  instanceId: "study-12",
  assetId: "study-asset-12",
  bounds: { min: [-1.02, 0.414, -0.62], max: [-0.7, 0.445, -0.4] },
  parts: ["Instance_12_atlas_03"],
};

/**
 * A piece that a prop is measured for, with the record's identity, atlases and bounds. `parts` are
 * its meshes, already turned as they stand.
 */
export function reviewedItems(
  object: ReviewedObject,
  category: string,
  ...parts: Patch[][]
): Item[] {
  const { sourceInstance: instance, instanceId, assetId, name, bounds } = object;
  const atlases = object.parts.flatMap((part) => part.match(/atlas_\d+$/) ?? []);
  const fitted = fitTo(parts.flat(), { min: [...bounds.min], max: [...bounds.max] });
  return parts.map(({ length }, part) => {
    const patches = fitted.splice(0, length);
    return { instance, instanceId, assetId, name, category, atlas: atlases[part], patches };
  });
}
