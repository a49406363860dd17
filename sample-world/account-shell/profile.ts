/** A member's public profile: their rooms, any of which leads into their author space. */
import { onPageEvent, sendPageEvent } from "../../src/lib/page-events.ts";
import { ui } from "../../src/localization/ui-text.ts";
import { loadPlazaCatalog } from "../../src/mobile-opening/feed/plaza-catalog.ts";
import type { PlazaRoom } from "../../src/mobile-opening/feed/plaza-rooms.ts";
import { publicAuthorProfileId } from "../../src/mobile-opening/feed/room-presentation.ts";
import {
  readAuthorSpaceBookmark,
  writeAuthorSpaceBookmark,
} from "../../src/mobile-opening/social/authors/author-space-bookmark.ts";
import { SAMPLE_USER_ID } from "./account-service.ts";
import { openPanel } from "./panel.ts";
import { element } from "./sheet.ts";
import { shellTexts } from "./texts.ts";

let entries = 0;

/** Gives the page's reason when it refuses. */
function enterAuthorSpace(
  request: { userId: string; selectedRoomId: string; rooms: PlazaRoom[] },
  signal: AbortSignal,
): Promise<string | undefined> {
  const token = `sample-entry-${++entries}`;
  const rooms = request.rooms.map((room) => ({ ...room, ownerUserId: request.userId }));
  return new Promise((resolve) => {
    const stop = onPageEvent("marquil:author-spaces-result", (result) => {
      if (result.token !== token) return;
      stop();
      resolve(result.message);
    });
    signal.addEventListener("abort", () =>
      sendPageEvent("marquil:author-spaces-cancel", { token }),
    );
    sendPageEvent("marquil:author-spaces-open", { ...request, token, rooms });
  });
}

function roomTile({ title, thumbnailUrl }: PlazaRoom, choose: () => void): HTMLElement {
  const cover = Object.assign(new Image(), { alt: "", loading: "lazy", src: thumbnailUrl ?? "" });
  const tile = Object.assign(element("button", ""), { className: "sample-room" });
  tile.append(cover, element("span", title));
  tile.addEventListener("click", choose);
  return tile;
}

async function fillProfile(
  view: HTMLElement,
  userId: string,
  signal: AbortSignal,
  spaceId?: string,
) {
  const texts = shellTexts();
  const sheet = view.closest("dialog")!;
  const status = sheet.querySelector("p")!;
  const catalog = await loadPlazaCatalog({ signal }).catch(() => undefined);
  if (!catalog) return status.replaceChildren(ui("加载失败，请重试"));
  const rooms = catalog.filter((room) => publicAuthorProfileId(room.community.author) === userId);
  const name = userId === SAMPLE_USER_ID ? texts.account : rooms[0]?.profile?.nickname;
  if (name) sheet.querySelector("h2")!.textContent = name;
  status.textContent = `${texts.publicRooms} · ${rooms.length}`;

  async function choose(selectedRoomId: string) {
    view.ariaBusy = "true";
    const refusal = await enterAuthorSpace({ userId, selectedRoomId, rooms }, signal);
    view.ariaBusy = null;
    if (refusal) status.textContent = ui(refusal);
    else sheet.close();
  }
  view.append(...rooms.map((room) => roomTile(room, () => choose(room.id))));
  if (spaceId) await choose(spaceId);
}

/** With `spaceId` it goes straight on into that room. */
export async function showProfile(userId: string, spaceId?: string): Promise<void> {
  const content = Object.assign(element("div", ""), { className: "sample-rooms" });
  const visit = new AbortController();
  const closed = openPanel({
    title: ui("公开主页"),
    text: ui("正在读取公开资料…"),
    content,
    actions: [{ id: "close", label: shellTexts().backToRoom }],
  });
  void fillProfile(content, userId, visit.signal, spaceId);
  await closed;
  visit.abort();
}

/** The page writes the bookmark of an author space; following and clearing it is the shell's part. */
export function answerAuthorSpaces(): void {
  onPageEvent("marquil:author-spaces-return", () => writeAuthorSpaceBookmark(null));
  const bookmark = readAuthorSpaceBookmark(location.href);
  if (!bookmark) return;
  const follow = () => void showProfile(bookmark.userId, bookmark.spaceId);
  if (document.querySelector('.phone[data-room-entry-ready="true"]')) follow();
  else onPageEvent("marquil:opening-ready", follow);
}
