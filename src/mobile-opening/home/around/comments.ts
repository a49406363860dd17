import { onPageEvent, sendPageEvent } from "../../../lib/page-events.ts";
import { deviceStorage } from "../../../lib/storage.ts";
import { literalText } from "../../../localization/display-bindings.ts";
import { setUiText } from "../../../localization/ui-text.ts";
import {
  bindCommentSheet,
  renderOwnerStory,
  revealCommentRow,
} from "../../social/comments/comment-panel.ts";
import { bindLocalCommentError } from "../../social/comments/comment-store.ts";
import {
  bindPlazaCommentFeedback,
  type CommentRow,
  noLiveComments,
  sharedCommentsUnavailable,
} from "../../social/comments/plaza-comments.ts";
import type { Home } from "../home.ts";
import type { CommentOperations } from "../operations.ts";
import { createCommentList } from "./comment-list.ts";

const MAX_CHARACTERS = 300;
/** Heights between which the field follows its text, CSS pixels. */
const MIN_FIELD = 24;
const MAX_FIELD = 80;

function findSheet(dialog: HTMLDialogElement) {
  const find = <E extends HTMLElement>(id: string) => dialog.querySelector<E>(`#${id}`)!;
  return {
    total: find("commentsTotal"),
    previewLabel: dialog.querySelector<HTMLElement>(".comment-preview-label")!,
    roomTitle: find("commentsRoomTitle"),
    story: find("ownerStory"),
    scroll: find("commentsScroll"),
    list: find("commentsList"),
    form: find<HTMLFormElement>("commentForm"),
    text: find<HTMLTextAreaElement>("commentText"),
    send: find<HTMLButtonElement>("sendComment"),
    scope: find("commentScope"),
    length: find("commentLength"),
    feedback: find("commentFeedback"),
    refresh: find<HTMLButtonElement>("refreshComments"),
    close: find<HTMLButtonElement>("closeComments"),
  };
}

/** The sheet in which visitors talk about a room, and the drafts they leave there. */
export function createComments(home: Home): CommentOperations {
  const { elements, make, peers, ops, state } = home;
  const { commentsDialog: dialog, commentsToggle, phone } = elements;
  const sheet = findSheet(dialog);
  const drafts = new Map<string, string>();
  const store = make.createCommentStore(deviceStorage);
  let live = noLiveComments;
  /** Places the sheet anew, above a software keyboard for one. */
  let placeSheet = () => {};

  const room = () => state.list.current;
  const isUnavailable = () => sharedCommentsUnavailable(room());
  const characters = (text: string) => [...text].length;

  const comments = make.createPlazaComments({
    getRoom: room,
    onChange: takeLiveComments,
    onConfirmed({ publicationId, content }) {
      // The visitor may have swiped on; a draft that stayed behind would be sent a second time.
      const sentTo = [room(), ...state.list.rooms].find((r) => r?.publicationId === publicationId);
      if (!sentTo || drafts.get(sentTo.id)?.trim() !== content) return;
      drafts.delete(sentTo.id);
      if (sentTo === room()) writeText("");
    },
  });
  const translations = make.createCommentTranslations({
    getRoom: room,
    getRows: () => live.items,
    onChange: renderCommunity,
  });
  const list = createCommentList({
    translations,
    isPublished: () => room()?.publicationId !== undefined,
    remove: comments.remove,
    loadMore: () => comments.load(true),
    close: closeComments,
    onProfile: (userId) =>
      sendPageEvent("marquil:opening-action", {
        action: "public-profile",
        theme: ops.theme(),
        userId,
      }),
  });

  /** Live comments of a published room; else the samples it comes with and this device's notes. */
  function rows(): CommentRow[] {
    const current = room();
    if (!current || isUnavailable()) return [];
    if (current.publicationId) return live.items;
    const samples = (current.community?.comments ?? []) as unknown as CommentRow[];
    return [...samples, ...store.list(current.id)];
  }

  function startComments() {
    placeSheet = bindCommentSheet(dialog, phone).update;
    commentsToggle.addEventListener("click", openComments);
    sheet.close.addEventListener("click", closeComments);
    sheet.refresh.addEventListener("click", () => comments.load());
    sheet.text.addEventListener("input", onInput);
    sheet.form.addEventListener("submit", onSubmit);
    dialog.addEventListener("click", closeOutside);
    dialog.addEventListener("close", onClosed);
    onPageEvent("marquil:plaza-login", closeComments);
    onPageEvent("marquil:plaza-account-changed", () => {
      peers.plaza?.clearNearbyProfileReturn();
      translations.reset();
      comments.accountChanged();
      peers.favorite?.roomChanged();
    });
    onPageEvent("marquil:display-locale-changed", () => {
      if (!dialog.open) return;
      translations.reset();
      renderCommunity();
      if (room()?.publicationId) comments.localeChanged();
    });
  }

  // Opening and closing

  function openComments() {
    const current = room();
    if (!current || dialog.open) return;
    dialog.dataset.theme = ops.theme() ?? "day";
    placeSheet();
    dialog.showModal();
    const view_id = make.socialId();
    if (view_id && current.publicationId)
      ops.observe("comments_view", { view_id, publication_id: current.publicationId });
    sheet.scroll.scrollTop = 0;
    setUiText(sheet.feedback, "");
    onInput();
    renderCommunity();
    ops.syncInert();
    sheet.close.focus({ preventScroll: true });
    placeSheet();
    if (current.publicationId) comments.load();
  }

  function closeComments() {
    if (dialog.open) dialog.close();
  }

  /** A press beside or above the sheet closes it; below it lies the keyboard. */
  function closeOutside({ target, clientX, clientY }: MouseEvent) {
    const { left, right, top } = dialog.getBoundingClientRect();
    if (target === dialog && (clientX < left || clientX > right || clientY < top)) closeComments();
  }

  function onClosed() {
    translations.reset();
    comments.close();
    ops.syncInert();
    commentsToggle.focus({ preventScroll: true });
  }

  // Writing

  function onInput() {
    const current = room();
    const { text } = sheet;
    if (current) drafts.set(current.id, text.value);
    sheet.length.textContent = `${characters(text.value)}/${MAX_CHARACTERS}`;
    sheet.form.dataset.hasText = String(text.value.trim() !== "");
    updateSend();
    text.style.height = `${MIN_FIELD}px`;
    const content = text.scrollHeight - (text.clientHeight - MIN_FIELD);
    text.style.height = `${Math.min(MAX_FIELD, Math.max(MIN_FIELD, content))}px`;
  }

  function updateSend() {
    const isHeldBack = room()?.publicationId !== undefined && !live.canSend;
    sheet.send.disabled = isUnavailable() || !sheet.text.value.trim() || isHeldBack;
  }

  function writeText(text: string) {
    sheet.text.value = text;
    onInput();
  }

  async function onSubmit(event: SubmitEvent) {
    event.preventDefault();
    const current = room();
    if (!current || isUnavailable()) return;
    const { value } = sheet.text;
    if (!current.publicationId) return keepNote(current.id, value);
    const isSent = await comments.send(value);
    if (!isSent || room() !== current) return;
    if (sheet.text.value === value) writeText("");
    setUiText(sheet.feedback, "评论已发表");
  }

  function keepNote(roomId: string, text: string) {
    try {
      store.add(roomId, text);
    } catch (error) {
      return bindLocalCommentError(sheet.feedback, error);
    }
    writeText("");
    renderCommunity();
    setUiText(sheet.feedback, "已保存");
    sheet.scroll.scrollTop = sheet.scroll.scrollHeight;
  }

  // Showing

  function takeLiveComments(next: typeof live) {
    const { confirmedId } = next;
    const isNew = confirmedId !== undefined && confirmedId !== live.confirmedId;
    live = { ...next };
    if (!room()?.publicationId) return;
    renderCommunity();
    const row = isNew && dialog.open && list.find(sheet.list, confirmedId);
    if (row) revealCommentRow(sheet.scroll, row);
  }

  function renderCommunity() {
    const current = room();
    const isPublished = current?.publicationId !== undefined;
    const shown = rows();
    const total = (isPublished ? current.commentCount : shown.length) ?? 0;
    for (const element of [sheet.total, commentsToggle.querySelector("#commentCount")!])
      element.textContent = isUnavailable() ? "—" : String(total);
    literalText(sheet.roomTitle, current?.title ?? "");
    renderOwnerStory(sheet.story, current);
    list.render(sheet.list, shown, live);
    sheet.list.ariaBusy = String(isPublished && live.phase === "loading");
    sheet.previewLabel.hidden = isPublished || isUnavailable();
    sheet.refresh.hidden = !isPublished || !(live.error || live.pendingOutcome);
    sheet.refresh.disabled = live.phase === "loading";
    setUiText(sheet.scope, isPublished ? "发表后公开可见" : "仅本机可见");
    if (isUnavailable()) {
      setUiText(sheet.scope, "评论入口暂不可用");
      setUiText(sheet.feedback, "这个分享入口暂时无法读取评论，请从广场进入该空间");
    } else if (isPublished) bindPlazaCommentFeedback(sheet.feedback, live);
    updateSend();
  }

  return {
    startComments,
    renderCommunity,
    resetComments() {
      comments.reset();
      translations.reset();
    },
    restoreDraft() {
      writeText(drafts.get(room()?.id ?? "") ?? "");
      setUiText(sheet.feedback, "");
    },
    hasDraft: () => [...drafts.values()].some((text) => text.trim() !== ""),
    openComments,
    closeComments,
  };
}
