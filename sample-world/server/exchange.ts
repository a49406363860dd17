import type { IncomingMessage, ServerResponse } from "node:http";
import type { Fault } from "./faults.ts";

/** The request as handlers see it, and its body as text for the fault switches. */
export async function readRequest(message: IncomingMessage, scheme: string) {
  const chunks: Buffer[] = [];
  for await (const chunk of message) chunks.push(chunk);
  const body = Buffer.concat(chunks);
  const method = message.method ?? "GET";
  const headers = Object.entries(message.headers).filter(([name]) => !name.startsWith(":"));
  const request = new Request(`${scheme}://${message.headers.host}${message.url}`, {
    method,
    headers: headers.map(([name, value]): [string, string] => [name, String(value)]),
    body: method === "GET" || method === "HEAD" ? undefined : body,
  });
  return { request, text: body.toString() };
}

export function preflight(request: Request): Response {
  return new Response(null, {
    status: 204,
    headers: {
      "access-control-allow-methods": "GET, HEAD, POST, PUT, DELETE",
      "access-control-allow-headers": request.headers.get("access-control-request-headers") ?? "*",
      "access-control-max-age": "600",
    },
  });
}

const KEEP = { "cache-control": "max-age=600" };

/** The answer that a fault puts in place of the real one. */
export function faultyAnswer(fault: Fault | undefined): Response | undefined {
  if (typeof fault === "number") return Response.json({ code: String(fault) }, { status: fault });
  if (fault === "hotel") {
    const headers = { "content-type": "text/html; charset=utf-8", ...KEEP };
    return new Response("<html>欢迎入住，请先登录</html>", { headers });
  }
  if (typeof fault !== "object") return undefined;
  const headers = { "retry-after": String(fault.retryAfter) };
  return Response.json({ code: String(fault.status) }, { status: fault.status, headers });
}

/**
 * Any page may read any answer, without credentials. As object stores do, this says so only to a request
 * that tells where it comes from: a picture that an element has fetched is kept without such a right.
 */
export async function send(
  response: ServerResponse,
  answer: Response,
  fault?: Fault,
): Promise<void> {
  const body = Buffer.from(await answer.arrayBuffer());
  if (fault === "flip") body[body.length >> 1] ^= 0xff;
  response.writeHead(answer.status, {
    ...(response.req.headers.origin && {
      "access-control-allow-origin": "*",
      "access-control-expose-headers": "retry-after",
    }),
    "cache-control": "no-cache",
    "content-length": body.length,
    ...Object.fromEntries(answer.headers),
    ...(fault === "flip" && KEEP),
  });
  if (fault !== "cut") return void response.end(body);
  response.write(body.subarray(0, body.length >> 1), () => response.destroy());
}
