import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { markStaticDisplayError, readStaticDisplayError } from "./display-errors.ts";
import {
  appendShellLocale,
  committedShellLocale,
  EXPLICIT_SHELL_LOCALE_KEY,
  hasShellLocalePreferenceOwner,
  observeShellLocalePreference,
  publishShellLocale,
  resolvedShellLocale,
  SHELL_LOCALE_KEY,
} from "./shell-display-locale.ts";

const testPage = location.href;
let frame: HTMLIFrameElement;
let inner: Window & { __MARQUIL_DISPLAY_COMMIT__?: unknown };

const commit = (page: Window, value: unknown) =>
  Object.assign(page, { __MARQUIL_DISPLAY_COMMIT__: value });

beforeEach(() => {
  frame = document.body.appendChild(document.createElement("iframe"));
  inner = frame.contentWindow!;
});

afterEach(() => {
  frame.remove();
  commit(window, undefined);
  localStorage.clear();
  history.replaceState(null, "", testPage);
});

test("a frame shows what the nearest page of its origin has committed", () => {
  localStorage.setItem(SHELL_LOCALE_KEY, "fr");
  expect(resolvedShellLocale(inner)).toBe("fr-FR");
  commit(window, { locale: "EN_us", mode: "manual" });
  commit(inner, { locale: "ja-JP", mode: "automatic" });
  expect(committedShellLocale(inner)).toEqual({ ui_locale: "en-US", ui_mode: "manual" });
  publishShellLocale("ko", "system", inner);
  expect(resolvedShellLocale(inner)).toBe("ko-KR");
  expect(appendShellLocale("/pages/paste", inner)).toBe(
    "/pages/paste?ui_locale=ko-KR&ui_mode=system",
  );
  publishShellLocale("klingon", "system", inner);
  expect(resolvedShellLocale(inner)).toBe("ko-KR");
});

test("a page of another origin neither gives nor blocks", async () => {
  commit(window, { locale: "ja-JP", mode: "manual" });
  const loaded = new Promise((resolve) => frame.addEventListener("load", resolve, { once: true }));
  frame.setAttribute("sandbox", "allow-scripts");
  frame.srcdoc = "";
  await loaded;
  expect(committedShellLocale(frame.contentWindow!)).toBeNull();
});

test("mini-program pages are Chinese until the user chose the system language", () => {
  expect(resolvedShellLocale()).toBe("en-US");
  history.replaceState(null, "", "?miniapp=3.12.0");
  expect(resolvedShellLocale(inner)).toBe("zh-CN");
  localStorage.setItem(SHELL_LOCALE_KEY, "system");
  expect(resolvedShellLocale()).toBe("zh-CN");
  localStorage.setItem(EXPLICIT_SHELL_LOCALE_KEY, "system");
  expect(resolvedShellLocale()).toBe("en-US");
  localStorage.setItem(SHELL_LOCALE_KEY, "pt_PT");
  expect(resolvedShellLocale()).toBe("pt-BR");
});

test("only the latest owner hears of a changed preference", () => {
  const [first, second] = [vi.fn(), vi.fn()];
  const stopFirst = observeShellLocalePreference(first);
  const stopSecond = observeShellLocalePreference(second);
  const store = (init: StorageEventInit) =>
    window.dispatchEvent(new StorageEvent("storage", { storageArea: localStorage, ...init }));
  store({ key: "other" });
  store({ key: SHELL_LOCALE_KEY, storageArea: sessionStorage });
  expect(second).not.toHaveBeenCalled();
  store({ key: SHELL_LOCALE_KEY });
  store({ key: null });
  window.dispatchEvent(new PageTransitionEvent("pageshow", { persisted: true }));
  window.dispatchEvent(new PageTransitionEvent("pageshow", { persisted: false }));
  expect(second).toHaveBeenCalledTimes(3);
  expect(first).not.toHaveBeenCalled();
  stopFirst();
  expect(hasShellLocalePreferenceOwner()).toBe(true);
  stopSecond();
  expect(hasShellLocalePreferenceOwner()).toBe(false);
});

test("an error keeps its latest authored message, and other values have none", () => {
  const error = new Error("socket closed");
  markStaticDisplayError(error, "网络异常");
  expect(markStaticDisplayError(error, "还剩 {count} 次", { count: 2 })).toBe(error);
  expect(readStaticDisplayError(error)).toEqual({
    source: "还剩 {count} 次",
    values: { count: 2 },
  });
  expect(error.message).toBe("socket closed");
  expect(markStaticDisplayError("a text", "网络异常")).toBe("a text");
  for (const value of ["text", 4, null, {}]) expect(readStaticDisplayError(value)).toBeUndefined();
});
