/** The backend's public list of character packages. */
import { origins } from "../../../distribution/backend-service.ts";
import { buildDistribution } from "../../../distribution/build-distribution.ts";
import { abortError, linkAbort } from "../../../lib/abort.ts";
import { isRecord } from "../../../lib/strict-records.ts";
import { createSharedReads } from "../../../scene-assets/shared-reads.ts";
import { type CharacterCatalog, combineCharacterCatalog } from "./catalog.ts";

export interface CharacterCatalogResult extends CharacterCatalog {
  status: "ready" | "error";
  scope: "public";
  /** The zh-CN text of the failure. */
  error?: string;
}

export interface PublicCatalogOptions {
  fetchImpl?: typeof fetch;
  now?(): number;
  cacheMs?: number;
  /** For each page. */
  timeoutMs?: number;
}

export interface CharacterCatalogPort {
  /** A read that fails is a result too; only cancellation rejects. */
  load(signal: AbortSignal): Promise<CharacterCatalogResult>;
}

const PAGE_SIZE = 100;
/**
 * Bounds the loop if the service never finishes its list: at most 1000 pages of 100 items.
 */
const MAX_PAGES = 1000;
const UNREADABLE = "角色库暂时无法读取，请重试";

/** Region CN publishes its packages on the development service only. */
const ORIGIN =
  buildDistribution.region === "GLOBAL" ? buildDistribution.apiOrigin : origins.CN.development;

const cancelled = () => abortError("角色读取已取消");

type Transport = Required<Pick<PublicCatalogOptions, "fetchImpl" | "timeoutMs">>;

async function requestPage(
  page: number,
  signal: AbortSignal,
  { fetchImpl, timeoutMs }: Transport,
): Promise<unknown> {
  // Joins the caller's signal with the time limit, and tells afterwards whether it was the limit
  // that ended the request.
  const request = linkAbort(signal, timeoutMs);
  try {
    const response = await fetchImpl(`${ORIGIN}/ruskel/api/v1/character_package/list`, {
      method: "POST",
      headers: { "Content-Type": "application/json", Accept: "application/json" },
      body: JSON.stringify({ page, page_size: PAGE_SIZE }),
      credentials: "omit",
      referrerPolicy: "no-referrer",
      cache: "no-store",
      signal: request.signal,
    });
    if (!response.ok) throw new Error(UNREADABLE);
    // Awaited inside the `try`, so that a timeout or lost connection while the body arrives is
    // reported like one before it.
    return await response.json();
  } catch (error) {
    // Asked first, because a timeout also arrives here as a failed fetch and would otherwise be
    // passed on as that.
    if (request.timedOut) throw new Error("角色库连接超时，请重试");
    // `fetch` rejects with a TypeError when the network fails. Other errors, such as the one for a
    // bad status, keep their own text.
    throw error instanceof TypeError ? new Error("无法连接角色库，请检查网络后重试") : error;
  } finally {
    request.release();
  }
}

function readEnvelope(envelope: unknown): { items: unknown[]; total?: number } {
  // Accepts the code as the number 200 or the text "200".
  const data = isRecord(envelope) && String(envelope.code) === "200" && envelope.data;
  if (!isRecord(data) || !Array.isArray(data.items)) throw new Error("角色库响应异常，请重试");
  const { items, total } = data;
  // A total that isn't a whole number from 0 up is left out, and the reader then goes by page
  // length.
  return Number.isInteger(total) && Number(total) >= 0
    ? { items, total: Number(total) }
    : { items };
}

async function readPackages(signal: AbortSignal, transport: Transport): Promise<unknown[]> {
  const packages: unknown[] = [];
  const seen = new Set<string>();
  for (let page = 1; page <= MAX_PAGES; page += 1) {
    signal.throwIfAborted();
    const { items, total } = readEnvelope(await requestPage(page, signal, transport));
    // The ids in their order identify a page. Seeing the same ones twice means the service ignored
    // the page number, and going on would only collect duplicates.
    const signature = JSON.stringify(items.map((item) => (isRecord(item) ? item.id : null)));
    if (seen.has(signature)) throw new Error("角色列表分页未更新，请重试");
    seen.add(signature);
    packages.push(...items);
    // With a total of 201, pages of 100, 100 and 1 end the read. Without a total, a page under 100
    // ends it, so exactly 200 items take a third, empty page.
    if (total === undefined ? items.length < PAGE_SIZE : packages.length >= total) return packages;
    // Only reached when a total promises more than has come.
    if (items.length === 0) throw new Error("角色列表尚未读完，请重试");
  }
  throw new Error("角色数量超过本次读取范围，请重试");
}

/** Callers who ask at the same time share one read, and a good result is kept for a while. */
export function createPublicCharacterCatalogPort({
  fetchImpl = (input, init) => fetch(input, init),
  now = Date.now,
  cacheMs = 300_000,
  timeoutMs = 20_000,
}: PublicCatalogOptions = {}): CharacterCatalogPort {
  const reads = createSharedReads<CharacterCatalogResult>(cancelled);
  let cached: { result: CharacterCatalogResult; expiry: number } | undefined;

  // Turns failures into results, so callers sharing the read get the same error text instead of a
  // rejection. A thrown value without a message gets the general text.
  async function read(signal: AbortSignal): Promise<CharacterCatalogResult> {
    try {
      const catalog = combineCharacterCatalog(
        await readPackages(signal, { fetchImpl, timeoutMs }),
        [],
      );
      const result = { status: "ready", scope: "public", ...catalog } as const;
      // The time is taken after the last page, so a slow read doesn't shorten the cache's life. An
      // aborted read stores nothing.
      if (!signal.aborted) cached = { result, expiry: now() + cacheMs };
      return result;
    } catch (failure) {
      const error = (failure as Partial<Error> | undefined)?.message || UNREADABLE;
      return { status: "error", scope: "public", choices: [], error };
    }
  }

  return {
    async load(signal) {
      // Comes before the cache, so a cancelled caller is refused even when a result is at hand.
      if (signal.aborted) throw cancelled();
      const result =
        cached && now() < cached.expiry
          ? cached.result
          : await reads.join("list", read, { signal });
      // The cached object serves later callers too, so each gets a new list with new choice
      // objects. The copy is one level deep: an `appearance` is still shared.
      return { ...result, choices: result.choices.map((choice) => ({ ...choice })) };
    },
  };
}
