import { setUiAttribute, setUiText } from "../../../localization/ui-text.ts";
import { bindCommentDisplay, bindCommentProfile } from "../../social/comments/comment-panel.ts";
import {
  type CommentTranslations,
  renderCommentTranslation,
} from "../../social/comments/comment-translation.ts";
import type { CommentRow, LiveComments } from "../../social/comments/plaza-comments.ts";
import { createIcon } from "../icons.ts";

export interface CommentListOptions {
  translations: CommentTranslations;
  isPublished(): boolean;
  remove(commentId: string): unknown;
  loadMore(): unknown;
  /** Closes the sheet, before an author's page opens. */
  close(): void;
  onProfile(userId: string): void;
}

/** The rows of the comment sheet. */
export function createCommentList(options: CommentListOptions) {
  function render(list: HTMLElement, rows: readonly CommentRow[], live: LiveComments) {
    list.replaceChildren(...rows.map((row) => createRow(row, live)));
    if (!options.isPublished() || !live.more) return;
    const more = createButton("加载更多评论", options.loadMore);
    more.disabled = live.phase === "loading";
    list.append(more);
  }

  function createRow(row: CommentRow, live: LiveComments): HTMLElement {
    const article = document.createElement("article");
    article.setAttribute("role", "listitem");
    article.dataset.commentId = row.id;
    const body = document.createElement("div");
    body.className = "comment-body";
    const name = addPart(body, "span", "comment-name");
    const message = addPart(body, "p", "comment-message");
    const time = addPart(body, "span", "comment-time");
    bindCommentDisplay(name, row, "nickname");
    message.textContent = row.text;
    bindCommentDisplay(time, row, "age");
    const isOwnField = options.isPublished() && row.source === "user";
    if (isOwnField) renderCommentTranslation(body, message, row, options.translations);
    if (isOwnField && row.canDelete) body.append(createDeleteButton(row, live));
    article.append(createAvatar(row), body);
    return article;
  }

  function createAvatar(row: CommentRow): HTMLElement {
    const avatar = document.createElement(row.userId ? "button" : "span");
    avatar.className = "comment-avatar";
    if (avatar instanceof HTMLButtonElement) avatar.type = "button";
    avatar.append(createIcon("person"));
    if (!bindCommentProfile(avatar, row, options)) {
      avatar.ariaHidden = "true";
      if (avatar instanceof HTMLButtonElement) avatar.disabled = true;
    }
    const address = options.isPublished() && row.avatarUrl;
    if (address) avatar.append(createPortrait(avatar, address));
    return avatar;
  }

  /** The first press asks, the second deletes. */
  function createDeleteButton({ id }: CommentRow, live: LiveComments): HTMLButtonElement {
    let isAsked = false;
    const button = createButton("删除", () => {
      if (isAsked) return options.remove(id);
      isAsked = true;
      setUiText(button, "确认删除");
      setUiAttribute(button, "aria-label", "确认删除这条评论");
    });
    setUiAttribute(button, "aria-label", "删除我的评论");
    button.disabled = live.deleting !== undefined;
    return button;
  }

  return {
    render,
    find: (list: HTMLElement, id: string) =>
      [...list.querySelectorAll<HTMLElement>("article")].find(
        ({ dataset }) => dataset.commentId === id,
      ),
  };
}

function addPart(body: HTMLElement, tag: "span" | "p", className: string): HTMLElement {
  const part = document.createElement(tag);
  part.className = className;
  body.append(part);
  return part;
}

function createButton(text: string, press: () => unknown): HTMLButtonElement {
  const button = document.createElement("button");
  button.type = "button";
  button.className = "rn-control rn-control--secondary";
  setUiText(button, text);
  button.addEventListener("click", press);
  return button;
}

function createPortrait(avatar: HTMLElement, address: string): HTMLImageElement {
  const portrait = document.createElement("img");
  portrait.alt = "";
  portrait.loading = "lazy";
  portrait.decoding = "async";
  portrait.referrerPolicy = "no-referrer";
  portrait.addEventListener("load", () => avatar.classList.add("has-image"));
  portrait.addEventListener("error", () => portrait.remove());
  portrait.src = address;
  return portrait;
}
