// Not built yet: liking a room. The count is shown, and a click says that the service is away.
import type { RoomEntry } from "../../feed/plaza-rooms.ts";

/** The room as the account shell is told about it. */
export interface OpeningRoomSnapshot {
  shareId: string;
  title: string;
  thumbnail: string | null;
  inspirationId?: string;
}

export interface OpeningFavoriteOptions {
  button: HTMLButtonElement;
  count: HTMLElement;
  getCurrentRoom(): RoomEntry | undefined;
  getTheme(): string | undefined;
  toast(text: string): void;
}

export function createOpeningFavorite({
  button,
  count,
  getCurrentRoom,
  toast,
}: OpeningFavoriteOptions) {
  const refresh = () => {
    const likes = getCurrentRoom()?.favoriteCount;
    count.textContent = Number.isSafeInteger(likes) ? String(likes) : "—";
  };
  const currentRoomSnapshot = (): OpeningRoomSnapshot | undefined => {
    const room = getCurrentRoom();
    return room && { shareId: room.id, title: room.title, thumbnail: room.thumbnailUrl ?? null };
  };
  button.addEventListener("click", () => toast("喜欢服务暂不可用，请重试。"));
  return {
    refresh,
    roomChanged: refresh,
    currentRoomSnapshot,
    roomSnapshot: async () => currentRoomSnapshot(),
  };
}

export type OpeningFavorite = ReturnType<typeof createOpeningFavorite>;
