import { linkAbort, unlessAborted } from "../../../lib/abort.ts";
import type { SpaceInteractionsRequest } from "../../../lib/page-events.ts";
import {
  demandInput,
  type FurnitureSocialCode,
  FurnitureSocialError,
  httpRefusal,
} from "./social-error.ts";
import { envelopeData, isToken, SERVICE_PATH, type WireRecord } from "./social-wire.ts";

export interface FurnitureSocialContext {
  environment: string | undefined;
  publicationId: string | undefined;
  /** Changes with the viewer. */
  identityEpoch: string | number | undefined;
  accountId?: string | null;
  /** Without a transport: "Bearer …". */
  authorization?: string;
  /** With a transport: it carries the account. */
  authenticated?: boolean;
  roomIdentity?: unknown;
}

type Answer = Pick<Response, "ok" | "status" | "json">;

export interface SocialChannelOptions {
  apiBaseUrl: string;
  /** Asked anew before and after every request. */
  getContext(): FurnitureSocialContext;
  fetchImpl?: typeof fetch;
  /** Takes the place of `fetchImpl`, for a host that keeps the credentials to itself. */
  transport?(request: SpaceInteractionsRequest): Promise<Answer>;
  timeoutMs?: number;
}

/**
 * For what waits between its requests: once somebody else has signed in or another room is shown, all
 * further ones are refused, so that nobody's words go out under another name.
 */
export function boundToPresent<Options extends SocialChannelOptions>(options: Options): Options {
  const stamp = () => JSON.stringify({ ...options.getContext(), authorization: undefined });
  const present = stamp();
  return {
    ...options,
    getContext() {
      if (stamp() !== present) throw new FurnitureSocialError("identity_changed");
      return options.getContext();
    },
  };
}

/** Who asks, about which publication. */
export interface Identity {
  publicationId: string;
  authenticated: boolean;
  authorization: string | undefined;
  stamp: string;
}

interface Call {
  method: string;
  /** The path below the publication. */
  suffix: string;
  body?: WireRecord;
  mutation?: boolean;
  signal?: AbortSignal;
}

const ENVIRONMENTS: readonly unknown[] = ["dev", "test", "prod", "local"];

function serviceRoot(apiBaseUrl: string): string {
  demandInput(URL.canParse(apiBaseUrl));
  const { protocol, hostname, username, password, search, hash, href } = new URL(apiBaseUrl);
  const isLocal = protocol === "http:" && (hostname === "localhost" || hostname === "127.0.0.1");
  demandInput((protocol === "https:" || isLocal) && !(username || password || search || hash));
  return href.replace(/\/$/, "") + SERVICE_PATH;
}

function identityOf(
  context: FurnitureSocialContext,
  root: string,
  hasTransport: boolean,
): Identity {
  const { environment, publicationId, identityEpoch: epoch, accountId = null } = context ?? {};
  const isSound =
    ENVIRONMENTS.includes(environment) &&
    (typeof epoch === "string" || Number.isSafeInteger(epoch));
  if (!isSound || !isToken(publicationId) || publicationId.length > 36) {
    throw new FurnitureSocialError("context_missing");
  }
  const isProven = hasTransport
    ? context.authenticated === true
    : /^Bearer \S+$/.test(context.authorization ?? "");
  const authenticated = Boolean(accountId) && isProven;
  if (accountId !== null && !authenticated) throw new FurnitureSocialError("identity_pending");
  const stamp = JSON.stringify([
    root,
    environment,
    publicationId,
    accountId,
    epoch,
    context.roomIdentity,
  ]);
  return {
    publicationId,
    authenticated,
    authorization: authenticated ? context.authorization : undefined,
    stamp,
  };
}

/** Single requests, each under the identity that it began with. Nothing is ever repeated. */
export function createSocialChannel(options: SocialChannelOptions) {
  const { getContext, transport, fetchImpl = globalThis.fetch, timeoutMs = 15_000 } = options;
  const root = serviceRoot(options.apiBaseUrl);
  demandInput(Number.isSafeInteger(timeoutMs) && timeoutMs >= 1 && timeoutMs <= 120_000);
  const inFlight = new Set<{ abort(): void }>();
  let disposed = false;

  function identity({ login = false } = {}): Identity {
    if (disposed) throw new FurnitureSocialError("closed");
    const now = identityOf(getContext(), root, Boolean(transport));
    if (login && !now.authenticated) throw new FurnitureSocialError("login_required");
    return now;
  }

  function isCurrent({ stamp }: Identity): boolean {
    try {
      return identity().stamp === stamp;
    } catch {
      return false;
    }
  }

  /** Throws what would keep a request from being sent at all. */
  function admit(as: Identity, signal?: AbortSignal) {
    if (!isCurrent(as)) throw new FurnitureSocialError("identity_changed");
    if (signal?.aborted) throw new FurnitureSocialError("cancelled");
  }

  function dispatch(as: Identity, call: Call, signal: AbortSignal): Promise<Answer> {
    const { method, body, mutation = false } = call;
    const { authenticated, authorization } = as;
    const path = `/${encodeURIComponent(as.publicationId)}${call.suffix}`;
    if (transport) {
      const copy = body && { body: structuredClone(body) };
      return transport({
        method,
        path: SERVICE_PATH + path,
        ...copy,
        signal,
        mutation,
        authenticated,
      });
    }
    return fetchImpl(root + path, {
      method,
      headers: {
        ...(authorization && { Authorization: authorization }),
        ...(body && { "Content-Type": "application/json" }),
      },
      body: body && JSON.stringify(body),
      cache: "no-store",
      credentials: "omit",
      redirect: "error",
      signal,
    });
  }

  async function send(as: Identity, call: Call): Promise<WireRecord> {
    admit(as, call.signal);
    const { mutation = false } = call;
    const fail = (code: FurnitureSocialCode): never => {
      throw new FurnitureSocialError(code, { outcomeUnknown: mutation });
    };
    const request = linkAbort(call.signal, timeoutMs);
    // A host's transport may let a write run on, so the deadline is kept here.
    const { signal } = request;
    inFlight.add(request);
    try {
      const answer = await unlessAborted(dispatch(as, call, signal), signal);
      if (!isCurrent(as)) fail("identity_changed");
      if (!answer.ok) throw httpRefusal(answer.status, mutation);
      const envelope: unknown = await unlessAborted(answer.json(), signal).catch(() =>
        fail("invalid_response"),
      );
      if (!isCurrent(as)) fail("identity_changed");
      return structuredClone(
        envelopeData(envelope, as.publicationId) ?? fail("unsupported_response"),
      );
    } catch (error) {
      if (error instanceof FurnitureSocialError) throw error;
      return fail("transport_error");
    } finally {
      request.release();
      inFlight.delete(request);
    }
  }

  return {
    identity,
    isCurrent,
    admit,
    send,
    assertOpen() {
      if (disposed) throw new FurnitureSocialError("closed");
    },
    dispose() {
      disposed = true;
      for (const request of inFlight) request.abort();
    },
  };
}
