import { expect, test, vi } from "vitest";
import { ui } from "../../../localization/ui-text.ts";
import { publishedRoom } from "../test-rooms.ts";
import type { CommentRow } from "./comment-rows.ts";
import { createCommentTranslations, renderCommentTranslation } from "./comment-translation.ts";

const row: CommentRow = { id: "1", text: "好看", source: "user" };
const answer = {
  comment_id: "1",
  target_locale: "en-US",
  original_text: "好看",
  source_hash: "a".repeat(64),
  translated_text: "<b>Lovely</b>",
};

function start() {
  const page = { locale: "en-US" };
  const request = vi.fn(async () => answer);
  const translations = createCommentTranslations({
    enabled: true,
    getRoom: publishedRoom,
    getRows: () => [row],
    getLocale: () => page.locale,
    onChange() {},
    request,
  });
  const shown = () => {
    const [body, text] = [document.createElement("div"), document.createElement("p")];
    text.textContent = row.text;
    renderCommentTranslation(body, text, row, translations);
    return [text.textContent, body.querySelector("button")!.textContent];
  };
  return { page, request, translations, shown };
}

test("a translation of another text is refused; the right one is read once and shown as text", async () => {
  const { request, translations, shown } = start();
  request.mockResolvedValueOnce({ ...answer, original_text: "好看!" });
  await translations.toggle(row);
  expect(shown()).toEqual(["好看", ui("翻译失败，点击重试")]);
  await translations.toggle(row);
  expect(shown()).toEqual(["<b>Lovely</b>", ui("显示原文")]);
  await translations.toggle(row);
  expect(shown()).toEqual(["好看", ui("翻译")]);
  await translations.toggle(row);
  expect(request).toHaveBeenCalledTimes(2);
});

test("an answer that comes after a change of language is dropped", async () => {
  const { page, translations } = start();
  const asking = translations.toggle(row);
  page.locale = "de-DE";
  await asking;
  page.locale = "en-US";
  expect(translations.view(row)).toEqual({});
});
