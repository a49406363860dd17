import { expect, test } from "vitest";
import { onPageEvent, sendPageEvent } from "./page-events.ts";

test("a cancelled request counts as handled, and a removed listener hears nothing", () => {
  const heard: unknown[] = [];
  const stop = onPageEvent("marquil:startup-enter", (detail, event) => {
    heard.push(detail);
    event.preventDefault();
  });
  expect(sendPageEvent("marquil:startup-enter", { reason: "guest" }, { cancelable: true })).toBe(
    false,
  );
  stop();
  expect(sendPageEvent("marquil:startup-enter", { reason: "guest" }, { cancelable: true })).toBe(
    true,
  );
  expect(heard).toEqual([{ reason: "guest" }]);
});
