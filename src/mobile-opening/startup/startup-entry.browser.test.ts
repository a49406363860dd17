import { expect, onTestFinished, test } from "vitest";
import { tabStorage } from "../../lib/storage.ts";
import { SEEN_KEY } from "./startup-policy.ts";

test("the mini-program's cover stays away from a home screen that was there before it", async () => {
  const { href } = location;
  history.replaceState(null, "", "?miniapp=1.2.3");
  tabStorage.set(SEEN_KEY, "seen");
  onTestFinished(() => {
    history.replaceState(null, "", href);
    tabStorage.remove(SEEN_KEY);
  });
  document.body.innerHTML =
    '<main class="phone" data-room-entry-ready="true"><div id="viewport"></div></main>';
  await import("./startup-entry.ts");
  await import("../social/mini-program/mini-startup.ts");
  await new Promise((done) => setTimeout(done));
  expect(document.querySelector("#mini-startup")).toBeNull();
});
