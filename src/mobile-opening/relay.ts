/** What is left of a relay that older opening pages read through: every request is refused. */
interface RelayRefusal {
  kind: "configuration";
  code: string;
  error: string;
}

const RELAY_PATH = /^\/(?:(?:Marquil-mobile|app)\/)?opening-api\/(algorithm|ruskel)(\/.*)$/;

/** Paths that the relay once served, below its kind. */
const LEGACY_PATHS: Readonly<Record<string, readonly RegExp[]>> = {
  algorithm: [
    /^\/room-bake\/api\/v1\/scenes\/[0-9a-f]{32}$/,
    /^\/room-bake\/api\/assets\/[0-9a-f]{32}\/[\w./-]+$/,
  ],
  ruskel: [
    /^\/ruskel\/api\/v1\/room-stories\/space-shares\/[0-9a-f]{32}$/,
    /^\/ruskel\/api\/v1\/share-links\/st_[\w-]+\/space$/,
  ],
};

function refuse(request: Request, status: number, code: string, error: string): Response {
  const body: RelayRefusal = { kind: "configuration", code, error };
  return new Response(request.method === "HEAD" ? null : JSON.stringify(body), {
    status,
    headers: {
      "Content-Type": "application/json",
      "Cache-Control": "no-store",
      "X-Content-Type-Options": "nosniff",
    },
  });
}

function isLegacyPath(url: URL): boolean {
  const [, kind, rest] = RELAY_PATH.exec(url.pathname) ?? [];
  return !url.search && !!kind && LEGACY_PATHS[kind].some((path) => path.test(rest));
}

/** Nothing is ever forwarded upstream. */
export function roomRelay(request: Request): Response {
  if (request.method !== "GET" && request.method !== "HEAD") {
    return refuse(request, 405, "METHOD_NOT_ALLOWED", "Read only");
  }
  if (!isLegacyPath(new URL(request.url))) {
    return refuse(request, 403, "LEGACY_RELAY_INVALID", "Not allowed");
  }
  return refuse(
    request,
    410,
    "TOLVANE_LEGACY_SHARE_RESOLVER_UNAVAILABLE",
    "Legacy share resolver is unavailable for Tolvane",
  );
}

/** Entry of the deployment's request handler for `opening-api/`. */
export const onRequest = (context: { request: Request }): Response => roomRelay(context.request);
