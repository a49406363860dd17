import { afterEach, expect, onTestFinished, test, vi } from "vitest";
import { onPageEvent, sendPageEvent } from "../../lib/page-events.ts";
import { startupLocationHandoff } from "./startup-location.ts";

const root = document.documentElement;

afterEach(() => {
  document.body.replaceChildren();
  sessionStorage.clear();
});

function start(inside: string, skipLogin: boolean) {
  document.body.innerHTML = `<main class="phone">${inside}</main>`;
  const host = document.querySelector("main")!;
  const heard = vi.fn();
  onTestFinished(onPageEvent("marquil:startup-location-ready", heard));
  startupLocationHandoff(host, { skipLogin });
  const announcements = async () => {
    await new Promise((done) => setTimeout(done));
    return heard.mock.calls.length;
  };
  return { host, announcements };
}

test("a guest has arrived once the choice is made and the landing has gone", async () => {
  const { host, announcements } = start("", false);
  sendPageEvent("marquil:startup-enter", { reason: "nobody" as "guest" });
  expect(await announcements()).toBe(0);
  host.innerHTML = '<section class="dravenly-startup-landing"></section>';
  sendPageEvent("marquil:startup-enter", { reason: "guest" });
  expect(sessionStorage.getItem("tolvane-startup-guest-choice-v1")).toBe("browse");
  expect(await announcements()).toBe(0);
  host.replaceChildren();
  expect([await announcements(), host.dataset.startupLocationReady]).toEqual([1, "true"]);
  sendPageEvent("marquil:entry-login-settled", undefined);
  expect(await announcements()).toBe(1);
});

test.each([
  ["data-tolvane-opening-gate", "pending"],
  ["data-tolvane-entry-login-pending", "true"],
])("a visitor who needs no sign-in waits for %s", async (name, value) => {
  root.setAttribute(name, value);
  const { announcements } = start("", true);
  expect(await announcements()).toBe(0);
  root.removeAttribute(name);
  expect(await announcements()).toBe(1);
});
