/** Likes of unpublished rooms, which go through their inspiration boxes. */
import {
  type FavoriteRequest,
  type FavoriteState,
  type FavoriteTarget,
  onPageEvent,
  sendPageEvent,
} from "../../src/lib/page-events.ts";
import { callAccountService } from "./account-requests.ts";
import { askToSignIn } from "./panel.ts";
import { isSignedIn } from "./session.ts";

/** Counts the calls, so that a slow read never overwrites what a later write said. */
let latestCall = 0;

/** Reads the like, or writes it when `desired` is given, and tells the page. */
async function report(target: FavoriteTarget, desired?: boolean): Promise<void> {
  const call = ++latestCall;
  const { token, shareId, inspirationId } = target;
  const tell = (phase: FavoriteState["phase"], value: boolean | null = null) =>
    sendPageEvent("marquil:opening-favorite-state", {
      token,
      shareId,
      inspirationId,
      phase,
      value,
    });
  if (!isSignedIn()) return void tell("anonymous", false);
  const isWrite = desired !== undefined;
  tell(isWrite ? "writing" : "loading");
  const outcome = await callAccountService(inspirationId, isWrite ? "favorite" : "detail", {
    desired,
  });
  if (call !== latestCall) return;
  if ("data" in outcome) tell("ready", outcome.data.is_favorited === true);
  else tell(isWrite && outcome.code === "unknown" ? "unknown" : "error");
}

const isWrite = ({ mode, expiresAt }: FavoriteRequest) => mode === "set" && Date.now() < expiresAt;

export async function likeThroughBox(request: FavoriteRequest): Promise<void> {
  const { inspirationId, desired } = request;
  await report(request, isWrite(request) ? desired : undefined);
  if (isSignedIn()) return;
  await askToSignIn();
  if (!isSignedIn() || !isWrite(request)) return;
  await callAccountService(inspirationId, "favorite", { desired });
  // The account is another one, and so is the page's target.
  sendPageEvent("marquil:opening-favorite-probe");
}

export function answerInspirationBoxes(): void {
  onPageEvent("marquil:opening-favorite-observe", (target) => target && report(target));
  sendPageEvent("marquil:opening-favorite-probe");
}
