import { createSocialChannel, type Identity, type SocialChannelOptions } from "./social-channel.ts";
import { demandInput, FurnitureSocialError, isOutcomeUnknown } from "./social-error.ts";
import {
  commandRoute,
  type FurnitureSocialLookup,
  type FurnitureSocialReceipt,
  isChangesBody,
  isCommandBody,
  isLookupOf,
  isProgressKind,
  isReceiptOf,
  isSnapshotBody,
  isToken,
  isUuid,
  type SentCommand,
  type SocialOperation,
  type WireRecord,
} from "./social-wire.ts";

export interface FurnitureSocialClientOptions extends SocialChannelOptions {
  requestId?(): string;
}

/** The only key to a prepared command. */
export interface FurnitureSocialHandle {
  readonly clientRequestId: string;
  readonly operation: SocialOperation;
  readonly panelId: string;
}

export type CommandStatus = "prepared" | "sending" | "accepted" | "unknown" | "rejected";

interface FurnitureSocialCommand extends SentCommand {
  preparedAs: Identity;
  status: CommandStatus;
  receipt?: FurnitureSocialReceipt;
}

type Caller = { signal?: AbortSignal };
type Channel = ReturnType<typeof createSocialChannel>;

export type FurnitureSocialClient = ReturnType<typeof createFurnitureSocialClient>;

const LOGIN = { login: true };

/** A bad argument or context is thrown at the call; only the request itself rejects. */
function createReads({ identity, send }: Channel) {
  function post(as: Identity, suffix: string, body: unknown, isValid: boolean, caller?: Caller) {
    demandInput(isValid);
    return send(as, { method: "POST", suffix, body: body as WireRecord, signal: caller?.signal });
  }
  return {
    surfaces: (caller?: Caller) =>
      send(identity(), { method: "GET", suffix: "/surfaces", signal: caller?.signal }),
    snapshot: (body: object = {}, caller?: Caller) =>
      post(identity(), "/snapshot", body, isSnapshotBody(body), caller),
    changes: (body: object, caller?: Caller) =>
      post(identity(), "/changes", body, isChangesBody(body), caller),
    progress(
      panelId: string,
      { kind, contentKey }: { kind: string; contentKey: string },
      caller?: Caller,
    ) {
      const as = identity(LOGIN);
      demandInput(isToken(panelId) && isProgressKind(kind) && isToken(contentKey));
      const query = new URLSearchParams({ kind, content_key: contentKey });
      const suffix = `/surfaces/${encodeURIComponent(panelId)}/private-state?${query}`;
      return send(as, { method: "GET", suffix, signal: caller?.signal });
    },
    lookupRequest: (id: string, caller?: Caller) =>
      post(identity(LOGIN), "/commands/lookup", { client_request_id: id }, isUuid(id), caller),
  };
}

function acknowledge(command: FurnitureSocialCommand, receipt: FurnitureSocialReceipt) {
  command.status = "accepted";
  command.receipt ??= structuredClone(receipt);
}

/**
 * The space-interactions service, request by request. A write is prepared, submitted once and, if its
 * outcome is unknown, resolved: looked up by its id, never sent again.
 */
export function createFurnitureSocialClient(options: FurnitureSocialClientOptions) {
  const { requestId = () => crypto.randomUUID() } = options;
  const channel = createSocialChannel(options);
  const reads = createReads(channel);
  const commands = new WeakMap<FurnitureSocialHandle, FurnitureSocialCommand>();

  function commandOf(handle: FurnitureSocialHandle): FurnitureSocialCommand {
    channel.assertOpen();
    const command = commands.get(handle);
    demandInput(command);
    return command;
  }

  function prepare(
    operation: SocialOperation,
    panelId: string,
    input: object,
    target: { messageId?: string } = {},
  ): FurnitureSocialHandle {
    const preparedAs = channel.identity(LOGIN);
    demandInput(isCommandBody(operation, input) && isToken(panelId));
    const clientRequestId = requestId();
    const messageId = operation === "remove" ? target.messageId : undefined;
    demandInput(isUuid(clientRequestId) && (operation !== "remove" || isUuid(messageId)));
    const body = {
      schema_version: 1,
      ...structuredClone(input),
      client_request_id: clientRequestId,
    };
    const handle = Object.freeze({ clientRequestId, operation, panelId });
    const { publicationId } = preparedAs;
    commands.set(handle, {
      operation,
      publicationId,
      panelId,
      messageId,
      body,
      preparedAs,
      status: "prepared",
    });
    return handle;
  }

  async function submit(handle: FurnitureSocialHandle, { signal }: Caller = {}) {
    const command = commandOf(handle);
    if (command.status !== "prepared") throw new FurnitureSocialError("already_submitted");
    channel.admit(command.preparedAs, signal);
    command.status = "sending";
    try {
      const call = { ...commandRoute(command), body: command.body, mutation: true, signal };
      const receipt = await channel.send(channel.identity(LOGIN), call);
      if (!isReceiptOf(command, receipt)) {
        throw new FurnitureSocialError("invalid_receipt", { outcomeUnknown: true });
      }
      acknowledge(command, receipt);
      return receipt as FurnitureSocialReceipt;
    } catch (error) {
      // A lookup may have overtaken the answer.
      if (!command.receipt) command.status = isOutcomeUnknown(error) ? "unknown" : "rejected";
      else if (channel.isCurrent(command.preparedAs)) return structuredClone(command.receipt);
      throw error;
    }
  }

  /** "not_found" changes nothing: the command may still be on its way. */
  async function resolve(
    handle: FurnitureSocialHandle,
    caller?: Caller,
  ): Promise<FurnitureSocialLookup> {
    const command = commandOf(handle);
    channel.admit(command.preparedAs);
    const lookup: unknown = await reads.lookupRequest(handle.clientRequestId, caller);
    if (!isLookupOf(command, lookup)) throw new FurnitureSocialError("invalid_receipt");
    if (lookup.receipt) acknowledge(command, lookup.receipt);
    return lookup;
  }

  return {
    ...reads,
    prepare,
    submit,
    resolve,
    commandStatus: (handle: FurnitureSocialHandle) => commands.get(handle)?.status,
    dispose: channel.dispose,
  };
}
