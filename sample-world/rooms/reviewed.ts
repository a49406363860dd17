import type { ReviewedObject } from "../../src/mobile-opening/furniture/props/reviewed-objects.ts";
import type { Patch } from "../mesh/patch.ts";
import { fitTo } from "../mesh/triangles.ts";
import type { Item } from "./room.ts";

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
