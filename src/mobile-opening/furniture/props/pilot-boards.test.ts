import { expect, it } from "vitest";
import { boardScope, createBoardRecordStore } from "./pilot-boards.ts";
import { testDevice } from "./testing/device.ts";

const scope = {
  environment: "prod",
  accountId: "a",
  ownerId: "o",
  roomId: "r",
  revision: "1",
  boardId: "b:1",
};

it("keeps the fields of a scope apart, and has none for nobody", () => {
  expect(boardScope(scope)).toBe("prod:a:o:r:1:b%3A1");
  for (const change of [
    { accountId: " GUEST " },
    { ownerId: "null" },
    { roomId: " " },
    { revision: 1 },
  ]) {
    expect(boardScope({ ...scope, ...change })).toBeUndefined();
  }
});

it("overwrites only a record that it has seen, and only with a fitting text", async () => {
  const device = testDevice();
  const [first, second] = [0, 1].map(() => createBoardRecordStore({ ...device, scope }));
  for (const text of [" ", "🙂".repeat(181)])
    await expect(first.save("guestbook", text)).rejects.toThrow("请写下1–180字");
  expect(await first.save("guestbook", "late", { isCurrent: () => false })).toBe(false);
  expect(device.texts.size).toBe(0);
  await first.save("guestbook", "🙂".repeat(180));
  await expect(second.save("graffiti", [])).rejects.toThrow("另一页更新了记录，请保留内容后重开");
  expect(second.load()).toEqual(first.snapshot());
  expect(await second.save("graffiti", [])).toMatchObject({ kind: "graffiti" });

  const other = createBoardRecordStore({ ...device, scope: { ...scope, accountId: "z" } });
  device.texts.set(other.key, device.texts.get(first.key)!);
  expect(other.load).toThrow("本机记录范围不符，原记录已保留");
});
