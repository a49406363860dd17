/*
 * Drives the handoff between a room and the roaming view with fakes that log each step.
 * Restorations stay open until the test ends them, which lets it look at the states in between and
 * overtake a return halfway.
 */
import { expect, test } from "vitest";
import { createRoamHandoff, type RoamAction } from "./roam-handoff.ts";

const enter = (roomId: string): RoamAction => ({ action: "roam", roomId });

function handOff() {
  const done: string[] = [];
  const restores: { end(back: boolean): void; isCurrent(): boolean }[] = [];
  const roam = createRoamHandoff({
    // The view is the number of steps done so far, so 0 proves that the snapshot was taken before
    // the room was suspended.
    snapshot: () => ({ roomId: "a", view: done.length }),
    suspend: () => done.push("suspend"),
    clear: () => done.push("clear"),
    dispatch: ({ roomId }) => done.push(`roam ${roomId}`),
    restore: (_, isCurrent) => new Promise((end) => restores.push({ end, isCurrent })),
  });
  return { roam, done, restores };
}

test("the room makes way once, and comes back by one restoration", async () => {
  const { roam, done, restores } = handOff();
  expect(roam.open(enter("a"))).toBe(true);
  expect(roam.open(enter("a"))).toBe(false);
  expect(done).toEqual(["suspend", "clear", "roam a"]);
  const first = roam.resume();
  expect(roam.resume()).toBe(first);
  // The handoff waits one microtask before it calls restore, so `restores` has no entry until
  // then.
  await Promise.resolve();
  // A failed return keeps the snapshot, which is why the second resume can start a new
  // restoration.
  restores[0]!.end(false);
  expect(await first).toBe(false);
  expect(roam).toMatchObject({ active: false, pending: true, restoring: false });

  const second = roam.resume();
  await Promise.resolve();
  restores[1]!.end(true);
  expect(await second).toBe(true);
  expect(roam).toMatchObject({ active: false, pending: false, restoring: false });
  // Nothing is saved any more, so this is true without another restoration.
  expect(await roam.resume()).toBe(true);
});

test("a second entry takes over from an unfinished return, for the saved room only", async () => {
  const { roam, restores } = handOff();
  roam.open(enter("a"));
  const back = roam.resume();
  await Promise.resolve();
  expect(roam.reopen(enter("b"), () => true)).toBe(false);
  expect(roam.reopen(enter("a"), () => false)).toBe(false);
  expect(roam.reopen(enter("a"), ({ view }) => view === 0)).toBe(true);
  // Reopening has outdated the first return: even its success, reported next, gives false and
  // leaves the roaming view active.
  expect(restores[0]!.isCurrent()).toBe(false);
  restores[0]!.end(true);
  expect(await back).toBe(false);
  expect(roam.active).toBe(true);
  expect(roam.reopen(enter("a"), () => true)).toBe(false);
  roam.discard();
  expect(roam).toMatchObject({ active: false, pending: false });
});
