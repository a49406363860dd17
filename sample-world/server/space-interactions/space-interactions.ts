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
  type ObjectsDocument,
  ownKey,
  PUBLICATION_REVISION,
  type Space,
} from "./space-records.ts";

/** Answers the objects document that lies beside a model. */
export type ReadObjects = (modelUrl: string) => Promise<ObjectsDocument | undefined>;

interface Call {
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
    .map(({ id, panel_id, content, revision }) => ({ id, panel_id, content, revision }));
  return { ...surfaces(call), messages, watermark, sync_token };
}

function changes({ space, body, publicationId }: Call): SocialAnswer {
  if (!isChangesBody(body)) return 422;
  if (body.sync_token !== syncToken(publicationId)) return 409;
  const page = space.changes.slice(Number(body.since)).slice(0, Number(body.limit ?? PAGE_SIZE));
  return { changes: page, watermark: space.changes.length };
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
    const data = answer({ space, publicationId, account, body: sent, query }, request.method, rest);
    return typeof data === "number" ? data : { schema_version: 1, capability_version: 1, ...data };
  };
}
