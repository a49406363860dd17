import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { onPageEvent, sendPageEvent } from "../lib/page-events.ts";
import type { OptionalAssetEvent } from "./optional-asset-delivery.ts";
import { installOptionalAssetStatus } from "./optional-asset-status.ts";

const husky = "marquil-roam/assets/pets/red-deer-husky.glb";
let hear: (event: OptionalAssetEvent) => void;
const reader = {
  subscribe: (listener: typeof hear) => {
    hear = listener;
    return () => {};
  },
  cancel: vi.fn(),
  retryDownload: vi.fn(async () => new Response()),
  suspend: vi.fn(),
  resume: vi.fn(),
};
let dispose: () => void;
beforeEach(() => {
  vi.clearAllMocks();
  dispose = installOptionalAssetStatus({ reader });
});
afterEach(() => dispose());

const tell = (phase: OptionalAssetEvent["phase"], more: Partial<OptionalAssetEvent> = {}) =>
  hear({ path: husky, firstRun: false, phase, total: 9_876_608, ...more });
const card = () => document.querySelector<HTMLElement>(".tolvane-resource-status");
const captions = () =>
  [...document.querySelectorAll(".tolvane-resource-label")].map(({ textContent }) => textContent);
const button = (text: string) =>
  [...document.querySelectorAll("button")].find((one) => one.dataset.uiText === text)!;

test("only a transfer that takes a while is shown, with its progress", async () => {
  tell("loading", { loaded: 5 });
  tell("ready");
  tell("cached");
  tell("loading", { loaded: 3 * 1024 * 1024 });
  expect(card()).toBeNull();
  await expect.poll(() => card()).not.toBeNull();
  expect(card()!.querySelector("output")!.textContent).toBe("3.0 / 9.4 MB");
  const meter = card()!.querySelector("[role=progressbar]")!;
  expect([meter.getAttribute("aria-valuenow"), meter.getAttribute("aria-valuemax")]).toEqual([
    "3145728",
    "9876608",
  ]);
  const fill = card()!.querySelector(".tolvane-resource-fill")!;
  expect(fill.getBoundingClientRect().width / meter.getBoundingClientRect().width).toBeCloseTo(
    0.318,
    2,
  );

  // The scene behind stays reachable, the buttons are large enough for a finger.
  const { left, top, width, height } = card()!.getBoundingClientRect();
  const behind = document.elementFromPoint(left + 20, top + height / 2);
  expect(card()!.contains(behind)).toBe(false);
  expect([left, width]).toEqual([25, 340]);
  const cancel = button("取消").getBoundingClientRect();
  expect(Math.min(cancel.width, cancel.height)).toBeGreaterThanOrEqual(44);
  tell("ready");
  expect(card()).toBeNull();
});

test("the last three failures are shown, furniture's own never", () => {
  for (const size of [1, 2, 3, 4]) tell("failed", { path: `${size}`, total: size * 2 ** 20 });
  tell("failed", { path: "mobile-assets/model-fallbacks/x.glb" });
  expect(captions()).toHaveLength(3);
  expect(card()!.querySelector("output")!.textContent).toBe("0.0 / 2.0 MB");
  const counts = [1, 2, 3, 4].map(() => {
    button("关闭").click();
    return captions().length;
  });
  expect(counts).toEqual([3, 2, 1, 0]);
});

test("a visitor's cancellation stays on offer, any other is forgotten", () => {
  tell("failed");
  tell("cancelled", { code: "ASSET_CANCELLED" });
  expect(card()).toBeNull();
  tell("failed");
  button("重试").click();
  reader.cancel.mockImplementationOnce(() => tell("cancelled"));
  button("取消").click();
  expect(reader.cancel).toHaveBeenCalledWith(husky);
  expect(captions()).toEqual(["操作已取消"]);
  expect(button("重试")).toBeDefined();
});

test("a retry that brought the file tells those who wait for it", async () => {
  const heard: unknown[] = [];
  const stop = new AbortController();
  onPageEvent("tolvane-resource-retry", (detail) => heard.push(detail), stop);
  onPageEvent("marquil:retry-room-presence", () => heard.push("presence"), stop);
  tell("failed", { firstRun: true });
  button("重试").click();
  expect(captions()).toEqual(["加载中…"]);
  await expect.poll(() => heard).toEqual([{ path: husky }, "presence"]);
  stop.abort();
});

test("a retry that ends before any transfer is shown as failed, or as cancelled by its visitor", async () => {
  tell("failed");
  const unread = new Error("no policy");
  reader.retryDownload.mockRejectedValueOnce(unread).mockRejectedValueOnce(unread);
  button("重试").click();
  await expect.poll(() => captions()).toEqual(["加载失败，请重试"]);
  button("重试").click();
  button("取消").click();
  await new Promise((next) => setTimeout(next));
  expect(captions()).toEqual(["操作已取消"]);
});

test("the card follows the language and the page's visibility, once a window", () => {
  expect(installOptionalAssetStatus({ reader })).toBe(dispose);
  expect(reader.resume).toHaveBeenCalledTimes(1);
  window.dispatchEvent(new Event("pagehide"));
  expect(reader.suspend).toHaveBeenCalledTimes(1);
  window.dispatchEvent(new Event("pageshow"));
  expect(reader.resume).toHaveBeenCalledTimes(2);
  vi.spyOn(document, "hidden", "get").mockReturnValueOnce(true);
  document.dispatchEvent(new Event("visibilitychange"));
  expect(reader.suspend).toHaveBeenCalledTimes(2);
  tell("failed");
  button("关闭").textContent = "Close";
  sendPageEvent("marquil:display-locale-changed");
  expect(button("关闭").textContent).toBe("关闭");
});
