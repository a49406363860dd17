/** Leads from the shown room to its author's public profile, which the account shell shows. */
import { onPageEvent, sendPageEvent } from "../../../lib/page-events.ts";
import { loadPlazaAuthorDirectory } from "../../feed/plaza-catalog.ts";
import type { RoomEntry } from "../../feed/plaza-rooms.ts";
import { publicAuthorProfileId } from "../../feed/room-presentation.ts";
import { observeSocial, socialId } from "../social-observation.ts";
import { createAuthorPage } from "./author-page.ts";

export interface AuthorProfileOptions {
  host?: HTMLElement;
  getCurrentRoom(): RoomEntry | undefined;
  getTheme?(): string | undefined;
  load?(
    signal: AbortSignal,
    room: RoomEntry,
  ): Promise<{ byScene: ReadonlyMap<string, { socialUserId?: string }> }>;
  onPublicProfile?(userId: string): void;
  clock?: Pick<typeof globalThis, "setTimeout" | "clearTimeout">;
}

const READ_LIMIT_MS = 15_000;

export function createAuthorProfile({
  host = document.body,
  getCurrentRoom,
  getTheme = () => "day",
  load = loadPlazaAuthorDirectory,
  onPublicProfile = (userId) =>
    sendPageEvent("marquil:opening-action", {
      action: "public-profile",
      theme: getTheme() ?? "day",
      userId,
    }),
  clock = globalThis,
}: AuthorProfileOptions) {
  const { dialog, show } = createAuthorPage({ back: close, retry: open });
  const lifetime = new AbortController();
  const { signal } = lifetime;
  let reading: { control: AbortController; timer: ReturnType<typeof setTimeout> } | undefined;
  let opened: { roomId: string; opener: HTMLElement | null } | undefined;

  function endRead(): void {
    reading?.control.abort();
    clock.clearTimeout(reading?.timer);
    reading = undefined;
    opened?.opener?.removeAttribute("aria-busy");
  }

  function close(restore = true): void {
    const opener = opened?.opener;
    endRead();
    opened = undefined;
    if (dialog.open) dialog.close();
    if (restore) opener?.focus();
  }

  /** True when the profile was handed over. */
  async function open(): Promise<boolean> {
    const room = getCurrentRoom();
    if (signal.aborted || !room) return false;
    close(false);
    opened = { roomId: room.id, opener: document.activeElement as HTMLElement | null };
    const userId =
      publicAuthorProfileId(room.community?.author, room.ownerUserId) ?? (await lookUp(room));
    if (!userId) return false;
    observeSocial("author_page_view", { view_id: socialId(), share_id: room.id });
    close(false);
    onPublicProfile(userId);
    return true;
  }

  async function lookUp(room: RoomEntry): Promise<string | undefined> {
    const control = new AbortController();
    const settle = (userId?: string) => {
      endRead();
      if (getCurrentRoom()?.id !== room.id) return undefined;
      if (!userId) show(room, "error", getTheme());
      return userId;
    };
    reading = { control, timer: clock.setTimeout(() => settle(), READ_LIMIT_MS) };
    opened?.opener?.setAttribute("aria-busy", "true");
    show(room, "loading", getTheme());
    const directory = await load(control.signal, room).catch(() => undefined);
    return control.signal.aborted
      ? undefined
      : settle(directory?.byScene.get(room.id)?.socialUserId);
  }

  host.append(dialog);
  dialog.addEventListener("cancel", () => close());
  // The event comes late: a retry has opened the page again by then.
  dialog.addEventListener("close", () => !dialog.open && close());
  document.addEventListener("visibilitychange", () => document.hidden && close(false), { signal });
  window.addEventListener("pagehide", () => close(false), { signal });
  onPageEvent("marquil:opening-panel", (detail) => detail && close(false), { signal });

  return {
    open,
    close,
    roomChanged(): void {
      if (opened && opened.roomId !== getCurrentRoom()?.id) close(false);
    },
    /** The author is being looked up, or their page is open. */
    get active(): boolean {
      return reading !== undefined || dialog.open;
    },
    dispose(): void {
      lifetime.abort();
      close(false);
      dialog.remove();
    },
  };
}

export type AuthorProfile = ReturnType<typeof createAuthorProfile>;
