import { isAbortError } from "../../../lib/abort.ts";

export { openingRoamIdentity, openingShareUrl } from "./share-links.ts";

export interface ShareOutcome {
  copied: boolean;
  shared: boolean;
  /** The visitor closed the share sheet. */
  cancelled: boolean;
  supported: boolean;
  /** The clipboard or the share sheet had not answered when the wait ended. */
  pending?: true;
}

export interface SharePlatform {
  share?(data: { title: string; url: string }): Promise<void>;
  clipboard?: { writeText(text: string): Promise<void> };
}

export interface ShareOptions {
  url: string;
  title: string;
  browser?: SharePlatform;
  notify?(text: string): void;
  /** Offers the link for copying by hand. */
  manualCopy?(url: string): void;
  /** The share still belongs to the room on screen. */
  isActive?(): boolean;
  clock?: Pick<typeof globalThis, "setTimeout" | "clearTimeout">;
  timeoutMs?: number;
}

type Attempt = "done" | "failed" | "cancelled" | "pending";

const DEFAULT_WAIT_MS = 10_000;
const MAX_WAIT_MS = 60_000;

/** Platforms with an unsettled operation. A wait that ends frees the button, never the capability. */
const copying = new WeakSet<SharePlatform>();
const sharing = new WeakSet<SharePlatform>();

/** Copies the link and opens the share sheet. Call it within the click; it never rejects. */
export async function shareOpening(options: ShareOptions): Promise<ShareOutcome> {
  const { url, title, browser = navigator, isActive = () => true } = options;
  const supported = typeof browser?.share === "function";
  if (!isActive()) return { copied: false, shared: false, cancelled: false, supported };

  const attempt = (inFlight: WeakSet<SharePlatform>, start: () => Promise<void>) =>
    bounded(tracked(inFlight, browser, start), options);
  // The clipboard comes first: the share sheet uses up the click's activation.
  const [copy, share] = await Promise.all([
    attempt(copying, () => browser.clipboard!.writeText(url)),
    supported ? attempt(sharing, () => browser.share!({ title, url })) : ("failed" as const),
  ]);
  if (isActive()) {
    const notice = noticeFor(copy, share);
    if (notice) options.notify?.(notice);
    if (copy !== "done") options.manualCopy?.(url);
  }
  return {
    copied: copy === "done",
    shared: share === "done",
    cancelled: share === "cancelled",
    supported,
    ...((copy === "pending" || share === "pending") && { pending: true }),
  };
}

async function tracked(
  inFlight: WeakSet<SharePlatform>,
  browser: SharePlatform,
  start: () => Promise<void>,
): Promise<Attempt> {
  if (inFlight.has(browser)) return "pending";
  try {
    inFlight.add(browser);
    await start();
    return "done";
  } catch (error) {
    return isAbortError(error) ? "cancelled" : "failed";
  } finally {
    inFlight.delete(browser);
  }
}

function bounded(attempt: Promise<Attempt>, { clock = globalThis, timeoutMs = 0 }: ShareOptions) {
  const isUsable = Number.isFinite(timeoutMs) && timeoutMs > 0;
  const waitMs = isUsable ? Math.min(timeoutMs, MAX_WAIT_MS) : DEFAULT_WAIT_MS;
  return new Promise<Attempt>((resolve) => {
    const timer = clock.setTimeout(() => resolve("pending"), waitMs);
    void attempt.then((result) => {
      clock.clearTimeout(timer);
      resolve(result);
    });
  });
}

function noticeFor(copy: Attempt, share: Attempt): string | undefined {
  if (copy === "done")
    return share === "pending" ? "空间链接已复制，系统分享结果尚未确认。" : "空间链接已复制";
  if (share === "pending") return "系统分享尚未结束，结果未确认，请手动复制链接。";
  return copy === "pending" ? "复制结果尚未确认，请手动复制链接。" : undefined;
}
