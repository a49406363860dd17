// Not built yet: placing the comment sheet above a software keyboard. Its rows already work.

import { formatDisplayDate } from "../../../every-page/mobile-display-format.ts";
import { bindText, literalText } from "../../../localization/display-bindings.ts";
import { setUiAttribute, setUiText } from "../../../localization/ui-text.ts";
import type { RoomEntry } from "../../feed/plaza-rooms.ts";
import type { CommentRow } from "./plaza-comments.ts";

export function bindCommentSheet(_dialog: HTMLDialogElement, _host: HTMLElement) {
  return { update() {}, dispose() {} };
}

const PUBLIC_PROFILE = /^(?!author_)[A-Za-z0-9][A-Za-z0-9_-]{0,63}$/;

/** Makes the avatar open its author's public page; false when the row names none. */
export function bindCommentProfile(
  avatar: HTMLElement,
  row: CommentRow,
  { close, onProfile }: { close(): void; onProfile(userId: string): void },
): boolean {
  const { userId } = row;
  if (!userId || !PUBLIC_PROFILE.test(userId)) return false;
  setUiAttribute(avatar, "aria-label", "查看公开主页");
  avatar.addEventListener("click", () => {
    close();
    onProfile(userId);
  });
  return true;
}

export function bindCommentDisplay(
  element: HTMLElement,
  row: CommentRow,
  field: "nickname" | "age",
): void {
  const { createdAt } = row;
  if (field === "nickname") literalText(element, row.nickname ?? "");
  else if (row.source === "user" && createdAt)
    bindText(element, () => formatDisplayDate(createdAt));
  else literalText(element, row.age_label ?? "");
}

/** Scrolls the container just enough to show the row, a tall one from its top. */
export function revealCommentRow(container: HTMLElement, row: HTMLElement): void {
  const frame = container.getBoundingClientRect();
  const box = row.getBoundingClientRect();
  if (box.top < frame.top) container.scrollTop += box.top - frame.top;
  else if (box.bottom > frame.bottom)
    container.scrollTop += Math.min(box.top - frame.top, box.bottom - frame.bottom);
}

const STORY_LABELS: Record<string, string> = {
  generated_seed: "房主自述 · 示例",
  ai_generated: "房主自述 · AI 补全",
};

/** The owner's words about the room; hidden when there are none. */
export function renderOwnerStory(container: HTMLElement, room: RoomEntry | undefined): void {
  container.replaceChildren();
  const story = room?.community?.owner_story;
  container.hidden = !story?.text;
  if (!story?.text) return;
  const heading = document.createElement("h3");
  const name = document.createElement("span");
  const nickname = room?.profile?.nickname ?? room?.community?.author?.nickname;
  if (nickname) literalText(name, nickname);
  else setUiText(name, "房主");
  const label = document.createElement("small");
  setUiText(label, STORY_LABELS[story.source ?? ""] ?? "房主自述");
  heading.append(name, label);
  container.append(heading);
  for (const paragraph of story.text.split(/[\r\n]+/).filter((text) => text.trim())) {
    const element = document.createElement("p");
    literalText(element, paragraph);
    container.append(element);
  }
}
