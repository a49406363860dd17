import {
  createFurnitureSocialClient,
  type FurnitureSocialClient,
  type FurnitureSocialClientOptions,
  type FurnitureSocialHandle,
} from "./furniture-social-client.ts";
import type { WateringFact } from "./plant-watering-intent.ts";
import { FurnitureSocialError } from "./social-error.ts";
import { type FurnitureSocialBinding, findPanel, type SocialPanel } from "./social-panel.ts";
import type { FurnitureSocialReceipt } from "./social-wire.ts";

interface WaterCommand {
  requestToken: unknown;
  handle: FurnitureSocialHandle;
  receipt?: FurnitureSocialReceipt;
}

export type FurnitureSocialSession = ReturnType<typeof createFurnitureSocialSession>;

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
  let panel: SocialPanel | undefined;
  let command: WaterCommand | undefined;
  let inFlight: Promise<unknown> | undefined;
  let active = true;

  async function readPanel() {
    if (!accountId || !publicationId || !binding) return;
    client = createFurnitureSocialClient(port);
    panel = findPanel(await client.surfaces(), "plant_care", binding);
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
      const expected = { ...panel.expected, expected_revision: panel.surface.water_revision };
      const handle = client.prepare("water", panel.id, expected);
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
