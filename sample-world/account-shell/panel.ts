/** Borrowing the screen from the page, and giving it back. */
import { sendPageEvent } from "../../src/lib/page-events.ts";
import { setSignedIn } from "./session.ts";
import { openSheet, type Sheet } from "./sheet.ts";
import { shellTexts } from "./texts.ts";

let openPanels = 0;

/** Tells the page that it is free again, unless a panel still holds it. */
export function releasePage(): void {
  if (openPanels === 0) sendPageEvent("marquil:opening-panel", false);
}

/** The room stays as the sheet's backdrop; without `retainScene` the page frees it meanwhile. */
export async function openPanel(sheet: Sheet, retainScene = true): Promise<string | undefined> {
  const opener = document.activeElement as HTMLElement | null;
  openPanels += 1;
  sendPageEvent("marquil:opening-panel", { active: true, retainScene });
  try {
    return await openSheet({ ...sheet, closesOutside: true });
  } finally {
    openPanels -= 1;
    releasePage();
    // The browser's own attempt came while the page was still inert.
    opener?.focus({ preventScroll: true });
  }
}

export async function askToSignIn(): Promise<void> {
  if (openPanels > 0) return;
  const texts = shellTexts();
  sendPageEvent("marquil:plaza-login");
  const choice = await openPanel({
    title: texts.signInFirst,
    text: texts.aboutAccount,
    namesTerms: true,
    actions: [
      { id: "sign-in", label: texts.signIn },
      { id: "close", label: texts.lookAround },
    ],
  });
  if (choice === "sign-in") setSignedIn(true);
}
