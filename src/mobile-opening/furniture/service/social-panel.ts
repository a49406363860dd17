import { isRecord } from "../../../lib/strict-records.ts";
import type { FurnitureAction } from "../world/furniture-action.ts";
import type { FurnitureWorld } from "../world/furniture-world.ts";
import { onlyStoryObject } from "../world/room-proofs.ts";
import type { WireRecord } from "./social-wire.ts";

export interface FurnitureSocialBinding {
  modelSha256: string;
  instanceId: string;
}

export interface SocialPanel {
  id: string;
  /** What a command must expect, besides the revision of what it changes. */
  expected: { expected_publication_revision: unknown; expected_surface_revision: unknown };
  surface: WireRecord;
}

/** How the service names an action's piece of furniture: by the model's bytes and the baked object. */
export function furnitureSocialBinding(
  world: FurnitureWorld,
  { sourceInstance }: FurnitureAction,
): FurnitureSocialBinding | undefined {
  const { modelSha256 } = world.metadata;
  const instanceId = onlyStoryObject(world, sourceInstance)?.instanceId;
  return modelSha256 && instanceId ? { modelSha256, instanceId } : undefined;
}

/** The panel of this type at the piece of furniture, among the publication's surfaces. */
export function findPanel(
  listing: WireRecord,
  panelType: string,
  { modelSha256, instanceId }: FurnitureSocialBinding,
): SocialPanel | undefined {
  const surfaces = Array.isArray(listing.surfaces) ? listing.surfaces.filter(isRecord) : [];
  const surface = surfaces.find(({ type, enabled, binding }) => {
    if (type !== panelType || enabled !== true || !isRecord(binding)) return false;
    const { instance, scene_model_sha256: model } = binding;
    return model === modelSha256 && isRecord(instance) && instance.id === instanceId;
  });
  if (typeof surface?.panel_id !== "string") return undefined;
  const expected = {
    expected_publication_revision: listing.publication_revision,
    expected_surface_revision: surface.revision,
  };
  return { id: surface.panel_id, expected, surface };
}
