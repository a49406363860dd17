import { onPageEvent, sendPageEvent } from "../../src/lib/page-events.ts";
import { deviceStorage } from "../../src/lib/storage.ts";
import { openSheet } from "./sheet.ts";
import { shellTexts } from "./texts.ts";

/**
 * Stands in for the account product beside the opening page: one made-up account that is signed in
 * or out on this device alone. It answers what the page asks at its start, and says openly that
 * everything else of an account isn't here.
 */
const STORAGE_KEY = "sample-account";
const SAMPLE_SCOPE = `account:${"5a".repeat(32)}`;

const isSignedIn = () => deviceStorage.get(STORAGE_KEY) === "signed-in";

function reportSession(): void {
  const status = isSignedIn() ? "authenticated" : "anonymous";
  const platform = matchMedia("(min-width: 900px)").matches ? "desktop" : "web";
  sendPageEvent("marquil:startup-session", { status, region: "CN", platform });
}

function reportScope(): void {
  sendPageEvent("marquil:recommendation-scope", { scope: isSignedIn() ? SAMPLE_SCOPE : "guest" });
}

function setSignedIn(signedIn: boolean): void {
  if (signedIn) deviceStorage.set(STORAGE_KEY, "signed-in");
  else deviceStorage.remove(STORAGE_KEY);
  sendPageEvent("marquil:plaza-account-changed");
  reportScope();
}

/** The choice at the start. Closing the sheet without one is a guest's way in. */
async function offerSignIn(): Promise<void> {
  const texts = shellTexts();
  const choice = openSheet({
    ...texts.entrance,
    actions: [
      { id: "authenticated", label: texts.signIn },
      { id: "guest", label: texts.lookAround },
    ],
  });
  sendPageEvent("marquil:login-visible", { entrance: "startup" });
  const reason = (await choice) ?? "guest";
  if (reason === "authenticated") setSignedIn(true);
  sendPageEvent("marquil:login-hidden", { entrance: "startup" });
  sendPageEvent("marquil:startup-enter", { reason });
  settleNativeLogin();
}

/** A phone shell may have begun a sign-in of its own, which the page waits for. */
function settleNativeLogin(): void {
  document.documentElement.removeAttribute("data-tolvane-entry-login-pending");
  sendPageEvent("marquil:entry-login-settled", undefined);
}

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

onPageEvent("marquil:startup-prepare", reportSession);
onPageEvent("marquil:startup-login-request", () => void offerSignIn());
onPageEvent("marquil:recommendation-scope-request", reportScope);
onPageEvent("marquil:opening-action", ({ action }) => void showAccount(action));

// The page may have asked before this script was there. Hearing of the session, it may ask again.
const phone = document.querySelector<HTMLElement>(".phone");
if (phone?.dataset.startupLogin === "requested") void offerSignIn();
else if (phone?.dataset.startupSession) reportSession();
reportScope();
