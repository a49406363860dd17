import { isRecord } from "../../../lib/strict-records.ts";
import type { FurnitureAction } from "../world/furniture-action.ts";
import type { FurnitureWorld } from "../world/furniture-world.ts";
import { onlyStoryObject } from "../world/room-proofs.ts";
import {
  createFurnitureSocialClient,
  type FurnitureSocialClient,
  type FurnitureSocialClientOptions,
  type FurnitureSocialHandle,
} from "./furniture-social-client.ts";
import type { WateringFact } from "./plant-watering-intent.ts";
import { FurnitureSocialError } from "./social-error.ts";
import type { FurnitureSocialReceipt, WireRecord } from "./social-wire.ts";

export interface FurnitureSocialBinding {
  modelSha256: string;
  instanceId: string;
}

interface WaterCommand {
  requestToken: unknown;
  handle: FurnitureSocialHandle;
  receipt?: FurnitureSocialReceipt;
}

export type FurnitureSocialSession = ReturnType<typeof createFurnitureSocialSession>;

/** How the service names an action's piece of furniture: by the model's bytes and the baked object. */
export function furnitureSocialBinding(
  world: FurnitureWorld,
  { sourceInstance }: FurnitureAction,
): FurnitureSocialBinding | undefined {
  const { modelSha256 } = world.metadata;
  const instanceId = onlyStoryObject(world, sourceInstance)?.instanceId;
  return modelSha256 && instanceId ? { modelSha256, instanceId } : undefined;
}

/** The plant's panel among the publication's surfaces, with the revisions that a watering must expect. */
function plantPanel(listing: WireRecord, { modelSha256, instanceId }: FurnitureSocialBinding) {
  const surfaces = Array.isArray(listing.surfaces) ? listing.surfaces.filter(isRecord) : [];
  const surface = surfaces.find(({ type, enabled, binding }) => {
    if (type !== "plant_care" || enabled !== true || !isRecord(binding)) return false;
    const { instance, scene_model_sha256: model } = binding;
    return model === modelSha256 && isRecord(instance) && instance.id === instanceId;
  });
  if (typeof surface?.panel_id !== "string") return undefined;
  const expected = {
    expected_publication_revision: listing.publication_revision,
    expected_surface_revision: surface.revision,
    expected_revision: surface.water_revision,
  };
  return { id: surface.panel_id, expected };
}

/**
 * What one opened plant has to do with the service. It reads the plant's panel while the resident walks
 * there; for a guest, or in a room that isn't published, it asks nothing.
 */
export function createFurnitureSocialSession(
  port: FurnitureSocialClientOptions,
  { actionId, binding }: { actionId: string; binding: FurnitureSocialBinding | undefined },
) {
  const { accountId, publicationId } = port.getContext();
  let client: FurnitureSocialClient | undefined;
  let panel: ReturnType<typeof plantPanel>;
  let command: WaterCommand | undefined;
  let inFlight: Promise<unknown> | undefined;
  let active = true;

  async function readPanel() {
    if (!accountId || !publicationId || !binding) return;
    client = createFurnitureSocialClient(port);
    panel = plantPanel(await client.surfaces(), binding);
  }

  const commandFor = ({ requestToken }: WateringFact) =>
    command?.requestToken === requestToken ? command : undefined;

  async function settle(own: WaterCommand, request: Promise<FurnitureSocialReceipt | null>) {
    inFlight = request;
    try {
      own.receipt = (await request) ?? undefined;
      return own.receipt;
    } finally {
      inFlight = undefined;
    }
  }

  return {
    /** Without its panel a plant is watered all the same, and nothing is recorded. */
    opened: readPanel().catch(() => {}),
    snapshot: () => ({
      active,
      actionId,
      unknown: command !== undefined && client?.commandStatus(command.handle) === "unknown",
      pending: inFlight !== undefined,
      authenticated: Boolean(accountId),
      surface: { available: panel !== undefined },
    }),
    waterRequest(fact: WateringFact) {
      const own = commandFor(fact);
      return (
        own && { ...own.handle, status: client?.commandStatus(own.handle), receipt: own.receipt }
      );
    },
    async water(fact: WateringFact) {
      if (!client || !panel) throw new FurnitureSocialError("unavailable");
      if (commandFor(fact)) throw new FurnitureSocialError("already_submitted");
      const handle = client.prepare("water", panel.id, panel.expected);
      command = { requestToken: fact.requestToken, handle };
      return settle(command, client.submit(handle));
    },
    async resolveWater(fact: WateringFact) {
      const own = commandFor(fact);
      if (!client || !own) throw new FurnitureSocialError("unavailable");
      return settle(
        own,
        client.resolve(own.handle).then(({ receipt }) => receipt),
      );
    },
    /** A watering that is on its way may still arrive. */
    reset() {
      active = false;
      const close = () => client?.dispose();
      if (inFlight) inFlight.then(close, close);
      else close();
    },
  };
}
