/** The buttons of the page that lead into the account product. */
import { onPageEvent, sendPageEvent } from "../../src/lib/page-events.ts";
import { isSignedIn, setSignedIn } from "./session.ts";
import { openSheet } from "./sheet.ts";
import { shellTexts } from "./texts.ts";

async function showAccount(action: string): Promise<void> {
  const texts = shellTexts();
  sendPageEvent("marquil:opening-shell-ready");
  const toggle = isSignedIn() ? texts.signOut : texts.signIn;
  const choice = await openSheet({
    ...(action === "mine" ? texts.account : texts.elsewhere),
    actions: [...(action === "mine" ? [{ id: "toggle", label: toggle }] : []), texts.close],
  });
  if (choice === "toggle") setSignedIn(!isSignedIn());
}

export function answerActions(): void {
  onPageEvent("marquil:opening-action", ({ action }) => void showAccount(action));
}
