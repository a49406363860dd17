/** The buttons of the page that lead into the account product. */
import {
  type FavoriteRequest,
  onPageEvent,
  type PageEvents,
  sendPageEvent,
} from "../../src/lib/page-events.ts";
import { loseNextAnswer } from "./account-requests.ts";
import { likeThroughBox } from "./inspiration-boxes.ts";
import { openPanel, releasePage } from "./panel.ts";
import { showProfile } from "./profile.ts";
import { isSignedIn, setSignedIn } from "./session.ts";
import { shellTexts } from "./texts.ts";

async function showAccount(): Promise<void> {
  const texts = shellTexts();
  const close = { id: "close", label: texts.close };
  const actions = isSignedIn()
    ? [close, { id: "toggle", label: texts.signOut }, { id: "lose", label: texts.loseAnswer }]
    : [{ id: "toggle", label: texts.signIn }, close];
  const content = document.createElement("marquil-version-label");
  const choice = await openPanel({
    title: texts.account,
    text: texts.aboutAccount,
    content,
    actions,
    namesTerms: true,
  });
  if (choice === "toggle") setSignedIn(!isSignedIn());
  if (choice === "lose") loseNextAnswer();
}

/** Says openly that the feature isn't here. Roaming would draw the room itself, so it gets the GPU. */
function showElsewhere(action: string): Promise<unknown> {
  const texts = shellTexts();
  const titles = new Map([
    ["create", texts.create],
    ["feedback", texts.feedback],
    ["roam", texts.roam],
  ]);
  const title = titles.get(action) ?? texts.account;
  const actions = [{ id: "close", label: texts.backToRoom }];
  return openPanel({ title, text: texts.elsewhere, actions }, action !== "roam");
}

function perform({ action, favorite, userId }: PageEvents["marquil:opening-action"]) {
  if (action === "favorite") return likeThroughBox(favorite as FavoriteRequest).then(releasePage);
  sendPageEvent("marquil:opening-shell-ready");
  if (action === "public-profile") return showProfile(String(userId));
  return action === "mine" ? showAccount() : showElsewhere(action);
}

export function answerActions(): void {
  // After the event has reached all its listeners, which would hear the answer before the question.
  onPageEvent("marquil:opening-action", (detail) => queueMicrotask(() => perform(detail)));
}
