/** Who is signed in: one made-up account, in or out on this device alone. */
import { onPageEvent, sendPageEvent } from "../../src/lib/page-events.ts";
import { deviceStorage } from "../../src/lib/storage.ts";

const STORAGE_KEY = "sample-account";
export const SAMPLE_SCOPE = `account:${"5a".repeat(32)}`;

export const isSignedIn = () => deviceStorage.get(STORAGE_KEY) === "signed-in";

/** Topics that depend on the account hear `marquil:plaza-account-changed`, as the page does. */
export function setSignedIn(signedIn: boolean): void {
  if (signedIn) deviceStorage.set(STORAGE_KEY, "signed-in");
  else deviceStorage.remove(STORAGE_KEY);
  announceChange();
}

function announceChange(): void {
  sendPageEvent("marquil:plaza-account-changed");
  reportScope();
  reportState();
}

function reportScope(): void {
  sendPageEvent("marquil:recommendation-scope", { scope: isSignedIn() ? SAMPLE_SCOPE : "guest" });
}

function reportState(): void {
  sendPageEvent("marquil:plaza-account-state", { ready: true, authenticated: isSignedIn() });
}

export function answerSession(): void {
  onPageEvent("marquil:recommendation-scope-request", reportScope);
  onPageEvent("marquil:plaza-account-probe", reportState);
  window.addEventListener("storage", ({ key }) => {
    if (key === STORAGE_KEY) announceChange();
  });
  reportScope();
  reportState();
}
