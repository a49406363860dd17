import { expect, test } from "vitest";
import { createTestHome } from "../test-home.ts";
import { createStatus } from "./status.ts";

test("a screen reader hears once what is said twice in a row, and again after something else", () => {
  const { home, ops } = createTestHome(createStatus);
  const told = new MutationObserver(() => {});
  told.observe(home.elements.loading, { childList: true });
  const isTold = (text: string) => {
    ops.status(text, "loading");
    return told.takeRecords().length > 0;
  };
  const texts = ["暂无公开空间", "加载中…", "加载中…", "暂无公开空间"];
  expect(texts.map(isTold)).toEqual([true, true, false, true]);
  ops.showRoomReady();
  expect(isTold("暂无公开空间")).toBe(true);
});
