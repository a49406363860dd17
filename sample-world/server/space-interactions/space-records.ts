import { CATEGORY } from "../../../src/mobile-opening/body/furniture-categories.ts";
import type {
  FurnitureSocialReceipt,
  WireRecord,
} from "../../../src/mobile-opening/furniture/service/social-wire.ts";
import type { StoryObject } from "../../../src/mobile-opening/furniture/world/furniture-world.ts";

export interface ObjectsDocument {
  modelSha256: string;
  objects: StoryObject[];
}

export interface Surface {
  panel_id: string;
  type: unknown;
  binding: unknown;
  enabled: unknown;
  allow_visitor_messages: unknown;
  revision: number;
}

export interface Message {
  id: string;
  panel_id: string;
  author: string;
  content: unknown;
  revision: number;
  sequence: number;
  isRemoved: boolean;
}

/** All that visitors did with the furniture of one publication. */
export interface Space {
  /** The id of an account; an official room has none. */
  owner: unknown;
  surfaces: Map<string, Surface>;
  messages: Message[];
  /** What anybody may hear of, in order: the first has the sequence 1. */
  changes: WireRecord[];
  /** An account's progress and its count of waterings, by `ownKey`. */
  own: Map<string, { revision: number; state?: unknown }>;
  /** By account and request id, with the request that earned each. */
  receipts: Map<string, { request: string; receipt: FurnitureSocialReceipt }>;
}

/** A sample publication is never revised, nor its history reset. */
export const PUBLICATION_REVISION = 1;
export const GENERATION = 1;

export const ownKey = (...parts: unknown[]) => JSON.stringify(parts);

/** Every plant of the room can be watered from the start. */
export function createSpace(owner: unknown, document: ObjectsDocument | undefined): Space {
  const plants = document?.objects.filter(({ category }) => category === CATEGORY.plant) ?? [];
  const surfaces = plants.map(
    ({ instanceId, parts }): Surface => ({
      panel_id: `plant:${instanceId}`,
      type: "plant_care",
      binding: {
        scene_model_sha256: document?.modelSha256,
        node_name: parts?.[0],
        instance: { namespace: "baked_object_id", id: instanceId },
      },
      enabled: true,
      allow_visitor_messages: false,
      revision: 1,
    }),
  );
  return {
    owner,
    surfaces: new Map(surfaces.map((surface) => [surface.panel_id, surface])),
    messages: [],
    changes: [],
    own: new Map(),
    receipts: new Map(),
  };
}
