import bootCopyTable from "virtual:boot-copy";
import { expect, test, vi } from "vitest";
import { DISPLAY_LOCALES } from "../../localization/locales.ts";
import { createBootCopy } from "./boot-copy.ts";
import { startOpeningBoot } from "./opening-boot.ts";
import { openTestPage } from "./test-page.ts";

async function start(locale: string) {
  const page = await openTestPage();
  Object.assign(page.window, { __MARQUIL_DISPLAY_COMMIT__: { locale, mode: "manual" } });
  const setTimeout = vi.spyOn(page.window, "setTimeout");
  const reload = vi.fn();
  const copy = createBootCopy(page.window, page.document, bootCopyTable);
  startOpeningBoot(page.window, copy, reload);
  const text = (id: string) => page.document.getElementById(id)!.textContent!.trim();
  const retry = page.document.getElementById("retryRoom") as HTMLButtonElement;
  /** Runs what the boot does when it has waited long enough, once for each wait. */
  const lose = () => (setTimeout.mock.calls.pop()![0] as () => void)();
  return { ...page, copy, reload, text, retry, lose };
}

test("the page says in the visitor's language that it opens, and what to do when it can't", async () => {
  const page = await start("de-DE");
  expect(page.root.lang).toBe("de-DE");
  expect([page.text("loading"), page.text("roomTitle"), page.retry.hidden]).toEqual([
    "Dein Raum wird geöffnet…",
    "Raum wird geladen",
    true,
  ]);
  expect(page.copy.say("广场")).not.toMatch(/广场|^$/);
  page.send("marquil:opening-failed");
  expect(page.text("loading")).toBe("Laden fehlgeschlagen. Versuche es erneut.");
  expect(page.document.getElementById("loading")!.dataset.uiText).toBe("加载失败，请重试。");
  expect([page.retry.hidden, page.text("retryRoom")]).toEqual([false, "Erneut versuchen"]);
  expect(page.document.getElementById("viewport")!.ariaBusy).toBe("false");
  page.retry.click();
  expect(page.reload).toHaveBeenCalledTimes(1);
});

test("a loaded catalogue has the say, and the home takes over for good", async () => {
  const page = await start("fr-FR");
  const runtime = { revision: 1, ui: (source: string) => `[${source}]` };
  Object.assign(page.window, { marquilDisplayLocale: runtime });
  page.send("marquil:opening-failed");
  expect(page.text("loading")).toBe("[加载失败，请重试。]");
  // What it lacks it gives back.
  runtime.ui = (source) => source;
  page.send("marquil:opening-failed");
  expect(page.text("loading")).toMatch(/^[^\p{Script=Han}]+$/u);
  page.send("marquil:opening-ready");
  page.document.getElementById("loading")!.textContent = "home";
  page.send("marquil:opening-failed");
  page.retry.click();
  expect(page.text("loading")).toBe("home");
  expect(page.reload).not.toHaveBeenCalled();
  expect(page.root.dataset.openingCodeMs).toMatch(/^\d+$/);
});

test("a home that stays away has failed, unless a sign-in keeps it waiting", async () => {
  const page = await start("de-DE");
  const sheet = page.document.body.appendChild(page.document.createElement("dialog"));
  sheet.open = true;
  page.lose();
  expect(page.retry.hidden).toBe(true);
  sheet.open = false;
  page.lose();
  expect(page.retry.hidden).toBe(false);
});

test("every display locale has every boot text", () => {
  const keys = Object.keys(bootCopyTable["zh-CN"]!);
  for (const { id } of DISPLAY_LOCALES) expect(Object.keys(bootCopyTable[id]!), id).toEqual(keys);
});
