import { randomUUID } from "node:crypto";
import {
  type FurnitureSocialReceipt,
  isCommandBody,
  isToken,
  isUuid,
  receiptTerms,
  type SentCommand,
  type SocialOperation,
} from "../../../src/mobile-opening/furniture/service/social-wire.ts";
import { GENERATION, ownKey, PUBLICATION_REVISION, type Space } from "./space-records.ts";

type Command = SentCommand & { space: Space; account: string };
/** The new revision of what was changed, or the HTTP status of a refusal. */
type Effect = { revision: number; entityId?: string } | number;

function raiseOwn({ space, account, panelId, body }: Command, ...name: unknown[]): Effect {
  const key = ownKey(account, panelId, ...name);
  const before = space.own.get(key)?.revision ?? 0;
  if (body.expected_revision !== before) return 409;
  space.own.set(key, { revision: before + 1, state: body.state });
  return { revision: before + 1 };
}

const EFFECTS: Record<SocialOperation, (command: Command) => Effect> = {
  configure({ space, account, panelId, body }) {
    if (account !== space.owner) return 403;
    const { type, binding, enabled, allow_visitor_messages } = body;
    const revision = Number(body.expected_surface_revision) + 1;
    space.surfaces.set(panelId, {
      panel_id: panelId,
      type,
      binding,
      enabled,
      allow_visitor_messages,
      revision,
    });
    return { revision };
  },
  message({ space, account, panelId, body }) {
    if (account !== space.owner && !space.surfaces.get(panelId)?.allow_visitor_messages) return 403;
    const [id, sequence] = [randomUUID(), space.changes.length + 1];
    const { content } = body;
    space.messages.unshift({
      id,
      panel_id: panelId,
      author: account,
      content,
      created_at: new Date().toISOString(),
      revision: 1,
      sequence,
      isRemoved: false,
    });
    return { revision: 1, entityId: id };
  },
  remove({ space, account, panelId, messageId, body }) {
    const message = space.messages.find(
      ({ id, panel_id }) => id === messageId && panel_id === panelId,
    );
    if (!message || message.isRemoved) return 404;
    if (account !== (body.action === "hide" ? space.owner : message.author)) return 403;
    if (body.expected_revision !== message.revision) return 409;
    message.isRemoved = true;
    message.revision += 1;
    return { revision: message.revision, entityId: message.id };
  },
  progress(command) {
    const { content_key, state } = command.body;
    return raiseOwn(command, (state as { kind: string }).kind, content_key);
  },
  water(command) {
    const isPlant = command.space.surfaces.get(command.panelId)?.type === "plant_care";
    return isPlant ? raiseOwn(command, "water") : 422;
  },
};

function carryOut(command: Command): FurnitureSocialReceipt | number {
  const { space, operation, panelId, body } = command;
  const surface = space.surfaces.get(panelId);
  if (operation !== "configure" && !surface?.enabled) return 404;
  if (body.expected_publication_revision !== PUBLICATION_REVISION) return 409;
  if (body.expected_surface_revision !== (surface?.revision ?? 0)) return 409;
  const effect = EFFECTS[operation](command);
  if (typeof effect === "number") return effect;
  const change = {
    ...receiptTerms(command),
    panel_id: panelId,
    entity_id: effect.entityId ?? null,
    sequence: operation === "progress" ? null : space.changes.length + 1,
  };
  if (change.sequence) space.changes.push(change);
  return {
    schema_version: 1,
    capability_version: 1,
    ...change,
    publication_id: command.publicationId,
    revision: effect.revision,
    surface_revision: surface && operation !== "configure" ? surface.revision : effect.revision,
    generation: GENERATION,
    replayed: false,
  };
}

/** A request that was seen before gets its receipt again and changes nothing; another under its id is refused. */
export function runCommand(command: Command): FurnitureSocialReceipt | number {
  const { space, account, operation, panelId, messageId } = command;
  const { schema_version, client_request_id: id, ...body } = command.body;
  if (schema_version !== 1 || !isUuid(id) || !isToken(panelId) || !isCommandBody(operation, body))
    return 422;
  const request = JSON.stringify([operation, panelId, messageId, body]);
  const earlier = space.receipts.get(ownKey(account, id));
  if (earlier) return earlier.request === request ? { ...earlier.receipt, replayed: true } : 409;
  const receipt = carryOut(command);
  if (typeof receipt !== "number") space.receipts.set(ownKey(account, id), { request, receipt });
  return receipt;
}
