import { readDisplayLocale } from "../../../every-page/mobile-display-format.ts";
import { onPageEvent } from "../../../lib/page-events.ts";
import { deviceStorage } from "../../../lib/storage.ts";
import { bindText } from "../../../localization/display-bindings.ts";
import { type CommentRow, sharedCommentsUnavailable } from "../../social/comments/comment-rows.ts";
import { ambientActive, phoneInert, plazaActive } from "../guards.ts";
import type { Home } from "../home.ts";
import type { CommentOperations } from "../operations.ts";
import type { CommentSheet } from "./comment-sheet.ts";

/** The comment button with its count. The sheet's code comes with the first press. */
export function createComments(
  home: Home<"status" | "time-panel" | "panels" | "comments" | "observations">,
): CommentOperations {
  const { elements, make, peers, ops, state } = home;
  const store = make.createCommentStore(deviceStorage);
  let sheet: CommentSheet | undefined;

  function startComments() {
    elements.commentsToggle.addEventListener("click", openComments);
    onPageEvent("marquil:plaza-account-changed", () => {
      peers.plaza?.clearNearbyProfileReturn();
      peers.favorite?.roomChanged();
    });
  }

  async function openComments() {
    if (sheet) return sheet.open();
    const room = state.list.current;
    const code = await import("./comment-sheet.ts").catch(() => undefined);
    if (!code) return ops.toast("加载失败，请重试");
    sheet ??= code.createCommentSheet(home, { store, localRows });
    const isCovered = phoneInert(home) || plazaActive(home) || ambientActive(home);
    if (state.list.current === room && !isCovered) sheet.open();
  }

  function localRows(): CommentRow[] {
    const room = state.list.current;
    if (!room || sharedCommentsUnavailable(room)) return [];
    const samples = (room.community?.comments ?? []) as unknown as CommentRow[];
    return [...samples, ...store.list(room.id)];
  }

  function renderCommunity() {
    const room = state.list.current;
    const total = room?.publicationId ? (room.commentCount ?? 0) : localRows().length;
    const shown = () =>
      sharedCommentsUnavailable(room) ? "—" : total.toLocaleString(readDisplayLocale());
    for (const element of document.querySelectorAll("#commentCount, #commentsTotal"))
      bindText(element, shown);
    sheet?.render();
  }

  return {
    startComments,
    renderCommunity,
    openComments,
    closeComments: () => sheet?.close(),
    resetComments: () => sheet?.reset(),
    restoreDraft: () => sheet?.restoreDraft(),
    hasDraft: () => sheet?.hasDraft() ?? false,
  };
}
