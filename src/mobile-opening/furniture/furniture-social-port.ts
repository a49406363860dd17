import { config } from "../../distribution/deployment-config.ts";
import { sendPageEvent } from "../../lib/page-events.ts";
import type { FurnitureContext } from "./furniture-context.ts";
import type { SocialChannelOptions } from "./service/social-channel.ts";

/** How the furniture reaches the space-interactions service for the shown room. */
export type FurnitureSocialPort = SocialChannelOptions;

/** The page holds no credentials, so the account shell makes the request. */
const transport: FurnitureSocialPort["transport"] = (request) =>
  new Promise((resolve, reject) => {
    const detail = { ...request, resolve, reject };
    const isUntaken = sendPageEvent("marquil:space-interactions-request", detail, {
      cancelable: true,
    });
    if (isUntaken) resolve(new Response(null, { status: 404 }));
  });

export function createFurnitureSocialPort(home: {
  getContext(): FurnitureContext;
}): FurnitureSocialPort {
  const base = config.ruskelToolApiBase;
  return {
    // With a transport the base only names the service; the client takes no plain HTTP but its own host's.
    apiBaseUrl: base.startsWith("https:") ? base : location.origin,
    transport,
    getContext() {
      const { environment, room, identityEpoch, accountId, roomId, modelSha256 } =
        home.getContext();
      return {
        environment,
        publicationId: room?.id === roomId ? room?.publicationId : undefined,
        identityEpoch,
        accountId,
        authenticated: accountId !== undefined,
        roomIdentity: [roomId, modelSha256],
      };
    },
  };
}
