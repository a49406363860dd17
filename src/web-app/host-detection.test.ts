import { afterEach, expect, test, vi } from "vitest";
import { isPlainWebTopLevel } from "./host-detection.ts";

afterEach(() => vi.unstubAllGlobals());

const ready = Promise.resolve();

test.each([
  [{}, true],
  [{ __MARQUIL_NATIVE_READY__: ready, __wxjs_environment: "browser" }, true],
  [{ __MARQUIL_NATIVE_READY__: ready, __MARQUIL_SESSION_VAULT_READY__: ready }, false],
  [{ __wxjs_environment: "miniprogram" }, false],
  [{ marquilDesktop: {} }, false],
  [{ appWebViewBridge: {} }, false],
  [{ __MARQUIL_APP_HOST__: {} }, false],
  [{ __MARQUIL_SHELL__: { platform: "ios" } }, false],
  [{ __MARQUIL_SHELL__: { platform: "web" } }, true],
  [{ top: {} }, false],
])("a window with %o is a plain tab: %s", (marks, plain) => {
  const page = {};
  vi.stubGlobal("window", Object.assign(page, { top: page }, marks));
  expect(isPlainWebTopLevel()).toBe(plain);
});

test("outside a page there is no tab", () => expect(isPlainWebTopLevel()).toBe(false));
