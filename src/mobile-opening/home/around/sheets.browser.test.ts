import { expect, test } from "vitest";
import { createTestHome } from "../test-home.ts";
import "../../opening.css";
import "./sheets.css";

test("a keyboard in a flat window leaves the comment that is being written in sight", () => {
  const { commentsDialog: sheet } = createTestHome().home.elements;
  // What is left of a turned phone.
  const box = { left: 0, top: 12, width: 667, height: 140 };
  for (const [side, pixels] of Object.entries(box))
    sheet.style.setProperty(`--sheet-${side}`, `${pixels}px`);
  sheet.dataset.keyboard = "true";
  sheet.showModal();
  const field = sheet.querySelector("textarea")!.getBoundingClientRect();
  expect(field.bottom).toBeLessThan(box.top + box.height);
});
