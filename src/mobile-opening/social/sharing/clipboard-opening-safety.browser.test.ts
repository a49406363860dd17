import { expect, onTestFinished, test, vi } from "vitest";
import { sendPageEvent } from "../../../lib/page-events.ts";
import {
  bindClipboardOpeningSafety,
  publishRoomEntryProtection,
} from "./clipboard-opening-safety.ts";

function bind(markup = "") {
  document.body.innerHTML = `<main class="phone" data-room-entry-ready="true"></main>${markup}`;
  const safety = bindClipboardOpeningSafety();
  onTestFinished(() => {
    safety.dispose();
    delete window.__MARQUIL_ROOM_ENTRY_PROTECTION__;
  });
  return safety;
}

test.each([
  ['<div class="dravenly-startup"></div>', false],
  ['<div class="dravenly-startup" data-leaving></div>', true],
  ['<div class="dravenly-startup" hidden></div>', true],
  ["<dialog open></dialog>", false],
  ['<div inert><p role="dialog"></p></div>', true],
  ["<input>", false],
])("with %s entry is safe: %s", (markup, isSafe) => {
  const { safe } = bind(markup);
  document.querySelector("input")?.focus();
  expect(safe()).toBe(isSafe);
});

test("subscribers follow the account product, its panels and the page", async () => {
  const heard = vi.fn();
  bind('<div id="opening-product-app"></div>').subscribe(heard);
  publishRoomEntryProtection(window, { ready: true });
  publishRoomEntryProtection(window, { ready: true, blocked: false });
  sendPageEvent("marquil:opening-action", { action: "favorite" });
  sendPageEvent("marquil:opening-action", { action: "mine" });
  sendPageEvent("marquil:opening-panel", { active: false });
  expect(heard.mock.calls.flat()).toEqual([false, false, true, false, true]);
  document.querySelector<HTMLElement>(".phone")!.inert = true;
  await expect.poll(() => heard.mock.lastCall).toEqual([false]);
});
