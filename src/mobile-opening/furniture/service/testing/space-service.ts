import { ACCOUNT_HEADER } from "../../../../../sample-world/account-shell/account-service.ts";
import { createSpaceInteractions } from "../../../../../sample-world/server/space-interactions/space-interactions.ts";
import type { WorldIndex } from "../../../../../sample-world/world-format.ts";
import type { StoryObject } from "../../world/furniture-world.ts";
import { createFurnitureSocialClient } from "../furniture-social-client.ts";
import type { FurnitureSocialContext } from "../social-channel.ts";

export const modelSha256 = "a".repeat(64);
const PLANT: StoryObject = { category: "植物", instanceId: "object_7", parts: ["Instance_7"] };

export type Spoil = (answer: Response) => Response | Promise<Response>;

/** The client's HTTP mode against the sample server's service. */
export function connect(object: StoryObject = PLANT) {
  const world = {
    rows: [{ publication_id: "p", author: { user_id: "owner" } }],
    results: { p: {} },
  };
  const serve = createSpaceInteractions(world as unknown as WorldIndex, async () => ({
    modelSha256,
    objects: [object],
  }));
  const context: FurnitureSocialContext = {
    environment: "test",
    publicationId: "p",
    identityEpoch: 1,
  };
  const signIn = (accountId?: string) =>
    Object.assign(context, { accountId, authorization: `Bearer ${accountId}` });
  const sent: string[] = [];
  const spoils: Spoil[] = [];
  const fetchImpl: typeof fetch = async (url, init) => {
    const request = new Request(url, init);
    const account = request.headers.get("authorization")?.slice(7);
    if (account) request.headers.set(ACCOUNT_HEADER, account);
    const path = new URL(request.url).pathname.split("/").slice(3);
    sent.push(path.at(-1)!);
    const data = await serve(request, path);
    const answer =
      typeof data === "number"
        ? new Response(null, { status: data })
        : Response.json({ code: 200, data });
    return spoils.shift()?.(answer) ?? answer;
  };
  signIn("me");
  const port = { apiBaseUrl: "https://api.example/", getContext: () => context, fetchImpl };
  return { port, client: createFurnitureSocialClient(port), context, signIn, sent, spoils };
}

export const lose: Spoil = () => Promise.reject(new TypeError("Failed to fetch"));
