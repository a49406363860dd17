import { createServer, type IncomingHttpHeaders } from "node:http";
import type { AddressInfo } from "node:net";
import { onTestFinished } from "vitest";
import { deploymentOrigins } from "../../../distribution/deployment-origins.ts";

export type BackendRequest = {
  method: string;
  /** Path and query as the real service would see them. */
  path: string;
  headers: IncomingHttpHeaders;
  body: unknown;
};

/** "stall" never answers, "drop" closes the connection. */
export type BackendAnswer =
  | "stall"
  | "drop"
  | {
      status?: number;
      headers?: Record<string, string>;
      /** Bytes as they are, anything else as JSON. */
      body?: unknown;
      /** Leaves the body unfinished. */
      stalls?: boolean;
    };

/**
 * A local server in the place of the public API and the model store, until the test ends. The
 * modules under test reach it through their ordinary transport routes.
 */
export async function startBackend(answer: (request: BackendRequest) => BackendAnswer) {
  const requests: BackendRequest[] = [];
  const server = createServer(async (incoming, response) => {
    let text = "";
    for await (const chunk of incoming) text += chunk;
    const { method = "", url = "", headers } = incoming;
    const request = { method, path: url, headers, body: text && JSON.parse(text) };
    requests.push(request);
    const reply = answer(request);
    if (reply === "stall") return;
    if (reply === "drop") {
      incoming.socket.destroy();
      return;
    }
    const { status = 200, body, stalls } = reply;
    const bytes = body instanceof Uint8Array ? body : JSON.stringify(body);
    response.writeHead(status, reply.headers);
    if (stalls) response.write(bytes);
    else response.end(bytes);
  });
  await new Promise<void>((resolve) => server.listen(0, "127.0.0.1", resolve));
  const origin = `http://127.0.0.1:${(server.address() as AddressInfo).port}`;
  globalThis.MARQUIL_TRANSPORT_ROUTES = [
    { origin: deploymentOrigins.cnProductionApi, prefixes: ["/"], localPrefix: origin },
    { origin: deploymentOrigins.cnModelStore, prefixes: ["/"], localPrefix: origin },
  ];
  onTestFinished(() => {
    globalThis.MARQUIL_TRANSPORT_ROUTES = undefined;
    server.closeAllConnections();
    server.close();
  });
  return { origin, requests, paths: () => requests.map(({ path }) => path) };
}

export const API = "/tolvane/api/v1";

/** A valid row of the public list; its ids follow from `index`. */
export function plazaRow(index = 0, members: Record<string, unknown> = {}) {
  const digits = index.toString(16).padStart(12, "0");
  return {
    publication_id: `0199a3b4-c5d6-7e8f-9a0b-${digits}`,
    public_share_id: `5f0c1d2e3a4b5c6d7e8f${digits}`,
    title: `Room ${index}`,
    elements: [{ id: "sunlit" }],
    is_featured: false,
    can_apply: false,
    favorite_count: 3,
    comment_count: 1,
    ...members,
  };
}
