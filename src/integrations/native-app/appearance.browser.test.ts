import { expect, onTestFinished, test, vi } from "vitest";
import { sendPageEvent } from "../../lib/page-events.ts";
import { bindNativeAppearance, surfaceAppearance } from "./appearance.ts";

test("the bars' icons turn dark where the colour turns light", () => {
  const themeOf = (sceneColor: string) => surfaceAppearance({ sceneColor }).theme;
  expect(["#757575", "#767676", "#fff"].map(themeOf)).toEqual(["night", "day", "night"]);
});

test("a burst of changes is sent once, a failed send again, and a panel hides the scene", async () => {
  vi.useFakeTimers();
  const apply = vi.fn();
  const dispose = bindNativeAppearance({ document, window, apply });
  onTestFinished(() => {
    dispose();
    vi.useRealTimers();
  });
  const sentAfter = async (...colors: string[]) => {
    apply.mockClear();
    for (const color of colors) {
      document.documentElement.dataset.sceneBackground = color;
      await vi.advanceTimersByTimeAsync(10);
    }
    await vi.advanceTimersByTimeAsync(48);
    return apply.mock.calls.map(([{ color }]) => color);
  };
  apply.mockRejectedValueOnce(new Error("busy"));
  expect(await sentAfter("#111111", "#222222", "#AABBCC")).toEqual(["#aabbcc"]);
  expect(await sentAfter("#aabbcc")).toEqual(["#aabbcc"]);
  expect(await sentAfter("#aabbcc")).toEqual([]);
  sendPageEvent("marquil:opening-panel", { active: true });
  expect(await sentAfter()).toEqual(["#0c0d10"]);
});
