import { expect, test, vi } from "vitest";
import { createOpeningAccountAction } from "./account-action.ts";

const room = { shareId: "a", title: "Studio", thumbnail: null };

test("each button hands the account shell what its screen needs", async () => {
  const sent: unknown[] = [];
  const target = new EventTarget();
  target.addEventListener("marquil:opening-action", (event) => {
    sent.push((event as CustomEvent).detail);
  });
  const toast = vi.fn();
  const accountAction = createOpeningAccountAction({
    toast,
    getTheme: () => "night",
    currentRoomSnapshot: () => room,
    roomSnapshot: async () => ({ ...room, inspirationId: "i" }),
    canObserveQuick: () => {
      throw new Error("observation must not hold the action up");
    },
    target,
  });
  await accountAction("messages");
  await accountAction("mine", "published");
  await accountAction("mine", "other");
  await accountAction("create");
  await accountAction("apply");
  expect(sent).toEqual([
    { action: "messages", theme: "night" },
    { action: "mine", target: "published", theme: "night", room },
    { action: "mine", theme: "night", room },
    { action: "create", theme: "night", room },
    { action: "apply", theme: "night", room: { ...room, inspirationId: "i" } },
  ]);
  expect(toast).toHaveBeenCalledWith("正在打开…");
});
