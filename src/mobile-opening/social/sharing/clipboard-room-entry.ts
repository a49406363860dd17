/**
 * Leads a visitor who copied a share link into that room: once for each link, and only at a moment
 * that the host calls safe. Uses no page globals, so that any host can carry it.
 */
import { parsedJson } from "../outside-text.ts";
import { type ClipboardRoomTarget, isTargetKey, queryShowsTarget } from "./clipboard-room-link.ts";

export {
  type ClipboardProfile,
  type ClipboardRoomTarget,
  parseClipboardRoomLink,
} from "./clipboard-room-link.ts";

export const SHARE_CLIPBOARD_STORAGE_KEY = "marquil.share-clipboard.v1";
const HISTORY_LIMIT = 16;
const MAX_HISTORY_TEXT = 6000;

export interface ShareClipboardOptions {
  parse(text: string): ClipboardRoomTarget | null;
  readClipboard(): Promise<string>;
  storage: {
    getItem(key: string): Promise<unknown>;
    setItem(key: string, text: string): Promise<unknown>;
  };
  /** False, or a promise of it, means that nothing was opened. */
  navigate(query: string): unknown;
  /** The page's query, or its whole https address. */
  currentQuery?(): string;
  canNavigate?(): boolean;
  onPending?(target: ClipboardRoomTarget | null): void;
}

type Origin = "clipboard" | "link";

interface Candidate {
  target: ClipboardRoomTarget;
  origin: Origin;
  /** Its key has been written into the history. */
  claimed: boolean;
}

/** The keys of the links that were claimed, oldest first. A damaged history keeps the entry shut. */
function readHistory(stored: unknown): string[] {
  if (stored == null || stored === "") return [];
  const keys =
    typeof stored === "string" && stored.length <= MAX_HISTORY_TEXT && parsedJson(stored);
  if (!Array.isArray(keys) || keys.length > HISTORY_LIMIT || !keys.every(isTargetKey))
    throw new Error("invalid-history");
  return [...new Set(keys)];
}

/** What the host's function answers; undefined when it throws. */
function ask<T>(question: () => T): T | undefined {
  try {
    return question();
  } catch {
    return undefined;
  }
}

const copyOf = ({ key, query, options }: ClipboardRoomTarget) => ({
  key,
  query,
  options: { ...options },
});

function isShown({ key }: ClipboardRoomTarget, host: ShareClipboardOptions): boolean {
  const shows = (query = "") =>
    query.startsWith("https://") ? host.parse(query)?.key === key : queryShowsTarget(query, key);
  return ask(() => shows(host.currentQuery?.())) === true;
}

/** `check`, `accept` and `flush` give true only for a navigation that was made; none rejects. */
export function createShareClipboardEntry(host: ShareClipboardOptions) {
  let active = false;
  let disposed = false;
  /** An explicitly opened link has priority over the clipboard, until the next foreground period. */
  let suppressed = false;
  let generation = 0;
  let pending: Candidate | undefined;
  let reading: Promise<boolean> | undefined;
  let attempts = Promise.resolve(false);

  const isListening = () => active && !suppressed;
  const isSafe = () => ask(() => host.canNavigate?.()) === true;

  function setPending(candidate: Candidate | undefined): false {
    pending = candidate;
    ask(() => host.onPending?.(candidate ? copyOf(candidate.target) : null));
    return false;
  }

  function forgetRead() {
    generation += 1;
    reading = undefined;
  }

  function check(): Promise<boolean> {
    if (!isListening()) return Promise.resolve(false);
    reading ??= read(generation);
    return reading;
  }

  async function read(ticket: number): Promise<boolean> {
    const isWanted = () => isListening() && generation === ticket;
    try {
      await Promise.resolve();
      if (!isWanted()) return false;
      const text = await host.readClipboard();
      return isWanted() && (await accept(text));
    } catch {
      return false;
    } finally {
      if (generation === ticket) reading = undefined;
    }
  }

  async function accept(value: string, { source = "clipboard" }: { source?: Origin } = {}) {
    const isTaken = source === "link" ? !disposed : source === "clipboard" && isListening();
    const target = isTaken && ask(() => host.parse(value));
    if (!target || !isTargetKey(target.key)) return false;
    const same = pending?.target.key === target.key ? pending : undefined;
    if (source === "link") {
      if (same) same.origin = "link";
      suppressClipboard();
    }
    if (!same) setPending({ target: copyOf(target), origin: source, claimed: false });
    return flush();
  }

  function flush(): Promise<boolean> {
    const candidate = pending;
    if (!active || !candidate) return Promise.resolve(false);
    attempts = attempts.then(() => attempt(candidate)).catch(() => false);
    return attempts;
  }

  async function attempt(candidate: Candidate): Promise<boolean> {
    const { target } = candidate;
    const isLive = () => active && pending === candidate;
    if (!isLive()) return false;
    const history = readHistory(await host.storage.getItem(SHARE_CLIPBOARD_STORAGE_KEY));
    if (!isLive()) return false;
    if (!candidate.claimed && history.includes(target.key)) return setPending(undefined);
    if (!isShown(target, host) && !isSafe()) return false;
    if (!candidate.claimed) {
      const keys = [...history, target.key].slice(-HISTORY_LIMIT);
      await host.storage.setItem(SHARE_CLIPBOARD_STORAGE_KEY, JSON.stringify(keys));
      candidate.claimed = true;
    }
    if (!isLive()) return false;
    if (isShown(target, host)) return setPending(undefined);
    return isSafe() && (await enter(target)) !== false;
  }

  /** Nothing may come between the last safety test and this. A failed navigation stays consumed. */
  function enter({ query }: ClipboardRoomTarget): unknown {
    pending = undefined;
    try {
      return host.navigate(query);
    } finally {
      ask(() => host.onPending?.(null));
    }
  }

  function suppressClipboard(): void {
    if (disposed) return;
    suppressed = true;
    forgetRead();
    if (pending?.origin === "clipboard") setPending(undefined);
  }

  function setActive(value: boolean): void {
    const wasActive = active;
    active = value === true && !disposed;
    if (!wasActive || active) return;
    forgetRead();
    suppressed = false;
  }

  function dispose(): void {
    if (disposed) return;
    disposed = true;
    setActive(false);
    setPending(undefined);
  }

  return { check, accept, flush, setActive, suppressClipboard, dispose };
}

export type ShareClipboardEntry = ReturnType<typeof createShareClipboardEntry>;
