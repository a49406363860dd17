import { expect, onTestFinished, test } from "vitest";
import { keepFocusIn } from "./focus-keeper.ts";

test("the card holds the focus of a disabled control and hands it back, unless the visitor moves on", () => {
  document.body.innerHTML = "<section><button></button><button></button></section>";
  onTestFinished(() => document.body.replaceChildren());
  const [card, arrow, other] = document.body.querySelectorAll<HTMLElement>("*");
  const keep = keepFocusIn(card);
  const focusWhen = (disabled: boolean) => {
    arrow.toggleAttribute("disabled", disabled);
    keep();
    return document.activeElement;
  };
  arrow.focus();
  expect(focusWhen(true)).toBe(card);
  expect(focusWhen(false)).toBe(arrow);
  focusWhen(true);
  other.focus();
  expect(focusWhen(false)).toBe(other);
  other.blur();
  expect(focusWhen(false)).toBe(document.body);
});
