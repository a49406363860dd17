import { expect, test, vi } from "vitest";
import { latePart, makeLateParts } from "./late-parts.ts";

test("a late part is made once, in idle time or at the first press", async () => {
  const [idle, pressed] = [vi.fn(async () => "idle"), vi.fn(async () => "pressed")];
  const parts = [latePart(idle), latePart(pressed)];
  const button = document.createElement("button");
  const press = parts[1]!.forPress(button, vi.fn());
  expect([parts[1]!.made, button.ariaBusy]).toEqual([undefined, "true"]);
  expect([await press, button.ariaBusy]).toEqual(["pressed", null]);
  const making = makeLateParts();
  expect(idle).not.toHaveBeenCalled();
  await making;
  expect(parts.map(({ made }) => made)).toEqual(["idle", "pressed"]);
  expect([idle, pressed].map(({ mock }) => mock.calls.length)).toEqual([1, 1]);
});

test("a part that couldn't be made holds up no other, and is made at a later press", async () => {
  const make = vi.fn(async () => "made").mockRejectedValueOnce(new TypeError("Failed to fetch"));
  const [lost, other] = [latePart(make), latePart(async () => "other")];
  await makeLateParts();
  expect([lost.made, other.made]).toEqual([undefined, "other"]);
  make.mockRejectedValueOnce(new TypeError("Failed to fetch"));
  const [button, say] = [document.createElement("button"), vi.fn()];
  expect([await lost.forPress(button, say), button.ariaBusy]).toEqual([undefined, null]);
  expect(await lost.forPress(button, say)).toBe("made");
  expect(say.mock.calls).toEqual([["加载失败，请重试"]]);
});

test("a part without a button is made the next time when its code didn't come", async () => {
  const make = vi.fn(async () => "made").mockRejectedValueOnce(new TypeError("Failed to fetch"));
  const lost = latePart(make);
  await makeLateParts();
  expect(lost.made).toBeUndefined();
  await makeLateParts();
  expect(lost.made).toBe("made");
  await makeLateParts();
  expect(make).toHaveBeenCalledTimes(2);
});
