import bootCopyTable from "virtual:boot-copy";
import { afterEach, expect, test, vi } from "vitest";
import { sendPageEvent } from "../lib/page-events.ts";
import { createBootCopy } from "../mobile-opening/boot/boot-copy.ts";
import { applyWebAppTheme } from "./page-theme.ts";
import { returnSignInCode } from "./sign-in-callback.ts";
import { startWebAppBoot } from "./web-app-boot.ts";

const testPage = location.href;
const STATE = "0123456789abcdef0123456789abcdef";

afterEach(() => {
  window.opener = null;
  document.body.innerHTML = "";
  document.documentElement.removeAttribute("data-theme");
  sessionStorage.clear();
  history.replaceState(null, "", testPage);
});

test("only a well-formed sign-in code reaches the page that asked for it", () => {
  const cases: [string, boolean][] = [
    [`?code=a_B-9&state=${STATE}`, true],
    [`?code=a&code=b&state=${STATE}`, false],
    [`?code=a&state=${STATE.toUpperCase()}`, false],
    [`?code=a%20b&state=${STATE}`, false],
    [`?code=${"a".repeat(513)}&state=${STATE}`, false],
    ["", false],
  ];
  for (const [query, accepted] of cases) {
    const postMessage = vi.fn();
    window.opener = { postMessage };
    document.body.innerHTML = '<p id="status">正在返回登录页面…</p>';
    history.replaceState(null, "", `/oauth/wechat/callback/${query}#x`);
    returnSignInCode(window);
    expect(location.href).toBe(`${location.origin}/oauth/wechat/callback/`);
    expect(document.body.textContent, query).toBe(
      accepted ? "正在返回登录页面…" : "登录会话已失效，请返回原页面重新登录。",
    );
    const message = { type: "marquil:wechat-code", code: "a_B-9", state: STATE };
    expect(postMessage.mock.calls).toEqual(accepted ? [[message, location.origin]] : []);
  }
});

test("the web app page opens in the light that the address or the home screen names", () => {
  const cases: [query: string, stored: string, theme: string][] = [
    ["?theme=night", "day", "night"],
    ["?theme=", "night", "night"],
    ["?theme=dusk", "night", "day"],
    ["", "", "day"],
  ];
  for (const [query, stored, theme] of cases) {
    sessionStorage.setItem("marquil-opening-theme", stored);
    history.replaceState(null, "", `/mobile.html${query}`);
    applyWebAppTheme(window);
    expect(document.documentElement.dataset.theme, query).toBe(theme);
  }
});

test("a failure while the web app page parses stays on its panel until the app mounts", () => {
  const copy = createBootCopy(window, document, bootCopyTable);
  startWebAppBoot(window, copy, vi.fn());
  sendPageEvent("marquil:boot-error", {});
  document.body.innerHTML = `<section id="marquil-boot"><p id="marquil-boot-message"></p>
    <button id="marquil-boot-retry" hidden></button></section>`;
  document.dispatchEvent(new Event("readystatechange"));
  expect(document.querySelector("p")!.textContent).toBe(copy.text("opening.boot.failed"));
  expect(document.querySelector("button")!.hidden).toBe(false);
  sendPageEvent("marquil:mounted");
  expect(document.getElementById("marquil-boot")).toBeNull();
});
