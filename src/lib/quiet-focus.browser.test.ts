import { expect, onTestFinished, test } from "vitest";
import { userEvent } from "vitest/browser";
import { focusQuietly } from "./quiet-focus.ts";

test("who came by key sees the focus that a script passes on, and who pressed doesn't", async () => {
  const panel = document.createElement("div");
  const surface = Object.assign(document.createElement("main"), { tabIndex: 0 });
  const back = Object.assign(document.createElement("button"), { textContent: "Back" });
  panel.append(back);
  document.body.append(panel, surface);
  onTestFinished(() => document.body.replaceChildren());
  // As in Safari, a press gives the button no focus.
  back.addEventListener("mousedown", (event) => event.preventDefault());
  back.addEventListener("click", () => {
    panel.remove();
    focusQuietly(surface);
  });
  const isRinged = () => surface.matches(":focus-visible:not([data-pointer-focus])");
  await userEvent.tab();
  await userEvent.keyboard("{Enter}");
  expect([document.activeElement, isRinged()]).toEqual([surface, true]);
  document.body.append(panel);
  await userEvent.click(back);
  expect([document.activeElement, isRinged()]).toEqual([surface, false]);
});
