/**
 * Who is signed in: a made-up account, in or out on this device alone. With `signed-in:sample-6` in the
 * storage it is the owner of that name, who is the host of their rooms.
 */
import { onPageEvent, sendPageEvent, type ViewerScope } from "../../src/lib/page-events.ts";
import { deviceStorage } from "../../src/lib/storage.ts";
import { SAMPLE_USER_ID } from "./account-service.ts";

const STORAGE_KEY = "sample-account";
export const SAMPLE_SCOPE: ViewerScope = `account:${"5a".repeat(32)}`;

/** The account's id; nothing for a guest. */
export function accountId(): string | undefined {
  const [state, id = SAMPLE_USER_ID] = deviceStorage.get(STORAGE_KEY)?.split(":") ?? [];
  return state === "signed-in" ? id : undefined;
}

export const isSignedIn = () => accountId() !== undefined;

/** The real thing is a digest of the account's id. */
function scope(): ViewerScope {
  const id = accountId();
  if (!id || id === SAMPLE_USER_ID) return id ? SAMPLE_SCOPE : "guest";
  const digits = Array.from(id, (character) => character.charCodeAt(0).toString(16)).join("");
  return `account:${digits.padEnd(64, "0").slice(0, 64)}`;
}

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
  sendPageEvent("marquil:recommendation-scope", { scope: scope() });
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
