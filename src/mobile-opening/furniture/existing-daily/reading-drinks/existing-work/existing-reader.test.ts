import { expect, it } from "vitest";
import { createTextReaderController, paginateReaderText } from "./existing-reader.ts";

const file = (content: BlobPart, name = "a.TXT") => new File([content], name);

it.each([
  [1000, 400, [400, 560, 40]],
  [1000, 309, [309, 560, 131]],
  [1000, 308, [560, 440]],
  [560, 400, [560]],
])("pages %i characters whose %ith is a line break", (length, lineBreak, sizes) => {
  const text = `${"🙂".repeat(lineBreak - 1)}\n${"字".repeat(length - lineBreak)}`;
  const pages = paginateReaderText(text);
  expect([pages.map((page) => [...page].length), pages.join("")]).toEqual([sizes, text]);
});

it.each([
  [file("a", "a.md"), "请选择 TXT 文稿"],
  [file("a".repeat(524289)), "文稿需小于 512 KB"],
  [file("a".repeat(524288)), "文稿需小于 512 KB，正文不超过 25 万字"],
  [file("a\fb"), "这不是纯文本，请使用 UTF-8 TXT"],
  [file(new Uint8Array([99, 97, 102, 233])), "文字编码无法识别，请使用 UTF-8 TXT"],
  [file("\ufeff\r\n"), "这篇文稿还没有正文"],
  [{ name: "a.txt", size: 1 }, "当前环境无法读取，请重新选择"],
  [
    { name: "a.txt", size: 1, text: () => Promise.reject(new Error("gone")) },
    "文稿读取失败，请重新选择",
  ],
])("refuses a file, and drops the text before it (%#)", async (refused, error) => {
  const reader = createTextReaderController();
  await reader.openFile(file("before"));
  expect(await reader.openFile(refused)).toBe(false);
  expect(reader.getState()).toMatchObject({
    phase: "error",
    error,
    filename: refused.name,
    text: "",
  });
});

it("turns within the text, and drops a read that was overtaken", async () => {
  const reader = createTextReaderController();
  const [overtaken, read] = [file("old"), file(`${"a".repeat(400)}\r${"b\t".repeat(100)}`)].map(
    (one) => reader.openFile(one),
  );
  expect([await overtaken, await read]).toEqual([false, true]);
  expect([-1, 2, 1, 1].map((by) => reader.turn(by))).toEqual([false, false, true, false]);
  expect(reader.getState().text).toBe("b\t".repeat(100));
  const late = reader.openFile(file("late"));
  reader.pause();
  expect([await late, reader.getState().phase]).toEqual([false, "empty"]);
});
