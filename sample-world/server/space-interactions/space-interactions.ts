/** The space-interactions service, in memory until the server stops. A header names the account. */
import { createHash } from "node:crypto";
import { isRecord } from "../../../src/lib/strict-records.ts";
import {
  isChangesBody,
  isSnapshotBody,
  type SocialOperation,
  type WireRecord,
} from "../../../src/mobile-opening/furniture/service/social-wire.ts";
import { ACCOUNT_HEADER } from "../../account-shell/account-service.ts";
import type { WorldIndex } from "../../world-format.ts";
import type { SocialAnswer } from "../social.ts";
import { runCommand } from "./space-commands.ts";
import {
  createSpace,
  GENERATION,
  type Message,
  type ObjectsDocument,
  ownKey,
  PUBLICATION_REVISION,
  type Space,
} from "./space-records.ts";

/** Answers the objects document that lies beside a model. */
export type ReadObjects = (modelUrl: string) => Promise<ObjectsDocument | undefined>;

interface Call {
  world: WorldIndex;
  space: Space;
  publicationId: string;
  account: string | null;
  body: WireRecord;
  query: URLSearchParams;
}

const PAGE_SIZE = 50;
/** By method and by what follows the panel in the path. */
const COMMANDS = new Map<string, SocialOperation>([
  ["PUT ", "configure"],
  ["POST messages", "message"],
  ["POST messages/*/remove", "remove"],
  ["PUT private-state", "progress"],
  ["POST water", "water"],
]);

const syncToken = (id: string) => createHash("sha256").update(`${id} ${GENERATION}`).digest("hex");

/** `water_revision` counts the asking account's own waterings, so that visitors never conflict. */
function surfaces({ space, publicationId, account }: Call) {
  return {
    publication_id: publicationId,
    publication_revision: PUBLICATION_REVISION,
    surfaces: [...space.surfaces.values()].map((surface) => ({
      ...surface,
      water_revision: space.own.get(ownKey(account, surface.panel_id, "water"))?.revision ?? 0,
    })),
  };
}

/** `removal` is what the asking account may do: take back its own message, or hide one as the host. */
function wireMessage({ world, space, account }: Call, message: Message) {
  const { id, panel_id, content, created_at, revision, author: user } = message;
  const author = world.rows.find((row) => row.author.user_id === user)?.author;
  const canHide = account !== null && account === space.owner;
  return {
    ...{ id, panel_id, content, created_at, revision },
    author: { nickname: author?.nickname ?? "示例账号" },
    removal: account === user ? "withdraw" : canHide ? "hide" : null,
  };
}

/** Messages come newest first; a page goes on after the last message of the one before. */
function snapshot(call: Call): SocialAnswer {
  const { space, body } = call;
  const sync_token = syncToken(call.publicationId);
  if (!isSnapshotBody(body)) return 422;
  if ((body.sync_token ?? sync_token) !== sync_token) return 409;
  const watermark = Number(body.watermark ?? space.changes.length);
  const messages = space.messages
    .slice(space.messages.findIndex(({ id }) => id === body.after_message_id) + 1)
    .filter(({ sequence, isRemoved }) => sequence <= watermark && !isRemoved)
    .slice(0, Number(body.limit ?? PAGE_SIZE))
    .map((message) => wireMessage(call, message));
  return { ...surfaces(call), messages, watermark, sync_token };
}

function changes({ space, body, publicationId }: Call): SocialAnswer {
  if (!isChangesBody(body)) return 422;
  if (body.sync_token !== syncToken(publicationId)) return 409;
  const since = Number(body.since);
  const page = space.changes.slice(since, since + Number(body.limit ?? PAGE_SIZE));
  return { changes: page, watermark: since + page.length };
}

function answer(call: Call, method: string, path: string[]): SocialAnswer {
  const { space, account, body, query } = call;
  const route = `${method} ${path.join("/")}`;
  if (route === "GET surfaces") return surfaces(call);
  if (route === "POST snapshot") return snapshot(call);
  if (route === "POST changes") return changes(call);
  if (!account) return 401;
  if (route === "POST commands/lookup") {
    const receipt = space.receipts.get(ownKey(account, body.client_request_id))?.receipt ?? null;
    return { state: receipt ? "accepted" : "not_found", receipt };
  }
  const [collection, panelId, ...rest] = path;
  if (collection !== "surfaces") return 404;
  const below = `${method} ${rest.map((part, at) => (at === 1 ? "*" : part)).join("/")}`;
  if (below === "GET private-state") {
    const key = ownKey(account, panelId, query.get("kind"), query.get("content_key"));
    return space.own.get(key) ?? { revision: 0, state: null };
  }
  const operation = COMMANDS.get(below);
  return operation ? runCommand({ ...call, account, operation, panelId, messageId: rest[1] }) : 404;
}

export function createSpaceInteractions(world: WorldIndex, readObjects: ReadObjects) {
  const spaces = new Map<string, Promise<Space>>();

  function spaceOf(id: string) {
    const author = world.rows.find(({ publication_id }) => publication_id === id)?.author;
    if (author && !spaces.has(id)) {
      const objects = readObjects(world.results[id].model_url);
      spaces.set(
        id,
        objects.then((document) => createSpace(author.user_id, document)),
      );
    }
    return spaces.get(id);
  }

  /** `path` begins with the publication. */
  return async (request: Request, path: string[]): Promise<SocialAnswer> => {
    const [publicationId, ...rest] = path.map((part) => part.replaceAll("%3A", ":"));
    const [space, sent] = await Promise.all([
      spaceOf(publicationId),
      request.json().catch(() => ({})),
    ]);
    if (!space) return 404;
    if (!isRecord(sent)) return 422;
    const account = request.headers.get(ACCOUNT_HEADER);
    const query = new URL(request.url).searchParams;
    const call = { world, space, publicationId, account, body: sent, query };
    const data = answer(call, request.method, rest);
    return typeof data === "number" ? data : { schema_version: 1, capability_version: 1, ...data };
  };
}
