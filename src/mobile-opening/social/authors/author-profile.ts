// Not built yet: finding an author whose room does not name them. Named authors already open.
import { sendPageEvent } from "../../../lib/page-events.ts";
import type { RoomEntry } from "../../feed/plaza-rooms.ts";
import { publicAuthorProfileId } from "../../feed/room-presentation.ts";

export interface AuthorProfileOptions {
  host?: HTMLElement;
  getCurrentRoom(): RoomEntry | undefined;
  getTheme(): string | undefined;
}

export function createAuthorProfile({ getCurrentRoom, getTheme }: AuthorProfileOptions) {
  return {
    /** True when the account shell was asked to show the author's public page. */
    open: async (): Promise<boolean> => {
      const room = getCurrentRoom();
      const userId = publicAuthorProfileId(room?.community?.author, room?.ownerUserId);
      if (!userId) return false;
      sendPageEvent("marquil:opening-action", {
        action: "public-profile",
        theme: getTheme() ?? "day",
        userId,
      });
      return true;
    },
    close(_restore?: boolean) {},
    roomChanged() {},
    /** The author is being looked up, or their page is open. */
    active: false,
    dispose() {},
  };
}

export type AuthorProfile = ReturnType<typeof createAuthorProfile>;
