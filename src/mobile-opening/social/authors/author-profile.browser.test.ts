/*
 * Follows an author look-up from `open` to its end with answers that the tests release by hand.
 * `start` builds a profile whose first load waits for `slow` and whose later ones wait for
 * `retried`. The tests then decide which comes first: the answer, the time limit or a change of
 * room. `onPublicProfile` may be called only when the answer is in time and the room is still the
 * same.
 */
import { expect, onTestFinished, test, vi } from "vitest";
import { deferred } from "../../../lib/testing/deferred.ts";
import { publishedRoom, shareId } from "../test-rooms.ts";
import { createAuthorProfile } from "./author-profile.ts";

const directory = { byScene: new Map([[shareId("a"), { socialUserId: "ann" }]]) };

function start() {
  // Only the timeouts are faked; promises and the dialog's events keep running by themselves.
  vi.useFakeTimers({ toFake: ["setTimeout", "clearTimeout"] });
  // The markup must appear as plain text in the name.
  const profile = { nickname: "<b>Ann</b>", avatarUrl: "javascript:alert(1)" };
  const page = { room: publishedRoom("a", { profile }) };
  const slow = deferred<typeof directory>();
  const retried = deferred<typeof directory>();
  const onPublicProfile = vi.fn();
  const author = createAuthorProfile({
    getCurrentRoom: () => page.room,
    load: vi.fn(() => retried.promise).mockReturnValueOnce(slow.promise),
    onPublicProfile,
  });
  onTestFinished(() => {
    author.dispose();
    vi.useRealTimers();
  });
  const dialog = document.querySelector<HTMLDialogElement>(".author-page")!;
  return { page, author, dialog, slow, retried, onPublicProfile };
}

test("a look-up gives up after 15 s, ignores its late answer, and can be retried", async () => {
  const { author, dialog, slow, retried, onPublicProfile } = start();
  const opening = author.open();
  expect(dialog.querySelector(".author-page-name")!.textContent).toBe("<b>Ann</b>");
  await vi.advanceTimersByTimeAsync(14_999);
  expect(dialog.dataset.state).toBe("loading");
  await vi.advanceTimersByTimeAsync(1);
  // The answer comes after the limit has passed, so it must neither close the error page nor
  // report a profile.
  slow.resolve(directory);
  expect([await opening, dialog.dataset.state, author.active]).toEqual([false, "error", true]);
  dialog.querySelector<HTMLElement>(".author-page-retry")!.click();
  // A dialog's close event comes later than the closing itself. By then the retry has opened the
  // dialog again, and the old event must not end the new look-up.
  await new Promise((closed) => dialog.addEventListener("close", closed));
  expect(dialog.open).toBe(true);
  retried.resolve(directory);
  // Another full 15 s go by to show that the retry's own limit no longer strikes after success.
  await vi.advanceTimersByTimeAsync(15_000);
  expect([onPublicProfile.mock.calls, author.active]).toEqual([[["ann"]], false]);
});

test("the author of a room that has gone isn't shown", async () => {
  const { page, author, slow, onPublicProfile } = start();
  const opening = author.open();
  page.room = publishedRoom("b");
  slow.resolve(directory);
  expect(await opening).toBe(false);
  expect(onPublicProfile).not.toHaveBeenCalled();
});

test("another room closes the page", async () => {
  const { page, author, slow, onPublicProfile } = start();
  const opening = author.open();
  // The room is still the same at this first call, so the look-up goes on; only the second call
  // ends it.
  author.roomChanged();
  expect(author.active).toBe(true);
  page.room = publishedRoom("b");
  author.roomChanged();
  slow.resolve(directory);
  expect([await opening, author.active]).toEqual([false, false]);
  expect(onPublicProfile).not.toHaveBeenCalled();
});
