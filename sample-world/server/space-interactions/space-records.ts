import { CATEGORY } from "../../../src/mobile-opening/body/furniture-categories.ts";
import {
  BAR_COUNTER,
  LIFT_DESK,
  STUDIO_DESK,
} from "../../../src/mobile-opening/furniture/props/reviewed-objects.ts";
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
  /** The id of an account. */
  author: string;
  content: unknown;
  created_at: string;
  revision: number;
  sequence: number;
  isRemoved: boolean;
}

/** All that visitors did with the furniture of one publication. */
export interface Space {
  /** The id of an account; an official room has none. */
  owner: unknown;
  surfaces: Map<string, Surface>;
  /** Newest first. */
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

/** What visitors share of the furniture that the page lays its props on. */
const PROP_SURFACES = new Map([
  [STUDIO_DESK.instanceId, ["guestbook", "photo_album"]],
  [BAR_COUNTER.instanceId, ["guestbook", "photo_album"]],
  [LIFT_DESK.instanceId, ["photo_album"]],
]);

const surfaceTypes = ({ instanceId, category }: StoryObject) =>
  category === CATEGORY.plant ? ["plant_care"] : (PROP_SURFACES.get(instanceId ?? "") ?? []);

/** Every plant of the room can be watered from the start, and every guestbook written in. */
export function createSpace(owner: unknown, document: ObjectsDocument | undefined): Space {
  const surfaces = (document?.objects ?? []).flatMap((object) =>
    surfaceTypes(object).map(
      (type): Surface => ({
        panel_id: `${type}:${object.instanceId}`,
        type,
        binding: {
          scene_model_sha256: document?.modelSha256,
          node_name: object.parts?.[0],
          instance: { namespace: "baked_object_id", id: object.instanceId },
        },
        enabled: true,
        allow_visitor_messages: type === "guestbook",
        revision: 1,
      }),
    ),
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
