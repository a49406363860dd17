/** The furniture's requests to the space-interactions service, which go out under the account. */
import { config } from "../../src/distribution/deployment-config.ts";
import { onPageEvent, type SpaceInteractionsRequest } from "../../src/lib/page-events.ts";
import { takeLostAnswer } from "./account-requests.ts";
import { ACCOUNT_HEADER } from "./account-service.ts";
import { accountId } from "./session.ts";

/** A write is never aborted: it would go on at the server all the same. */
async function call(request: SpaceInteractionsRequest): Promise<Response> {
  const { method, path, body, signal, mutation, authenticated } = request;
  const service = `${config.ruskelToolApiBase}/space-interactions/v1/`;
  const { href } = new URL(config.ruskelToolApiBase + path);
  // The account is lent for this one service only.
  if (!href.startsWith(service)) return new Response(null, { status: 404 });
  const account = authenticated && accountId();
  if (authenticated && !account) return new Response(null, { status: 401 });
  const isLost = mutation && takeLostAnswer();
  const response = await fetch(href, {
    method,
    headers: {
      ...(body && { "content-type": "application/json" }),
      ...(account && { [ACCOUNT_HEADER]: account }),
    },
    body: body && JSON.stringify(body),
    signal: mutation ? undefined : signal,
  });
  if (isLost) throw new Error("The answer was lost");
  return response;
}

export function answerSpaceInteractions(): void {
  onPageEvent("marquil:space-interactions-request", (request, event) => {
    event.preventDefault();
    call(request).then(request.resolve, request.reject);
  });
}
