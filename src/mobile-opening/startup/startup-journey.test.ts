import { expect, test, vi } from "vitest";
import { attachStartupJourney, type JourneyPlaza } from "./startup-journey.ts";

/** A plaza that becomes ready with the given frame; there is one every 10 ms. */
function attach(readyAt: number, presentationOwned = false) {
  const events = new EventTarget();
  const frames: (() => void)[] = [];
  let frame = 0;
  const plaza = {
    prepareStartup: vi.fn(() => frame >= readyAt),
    enterFromStartup: vi.fn<JourneyPlaza["enterFromStartup"]>((hooks) => {
      if (frame < readyAt) return false;
      hooks.onReady({ mode: "fold" });
      hooks.onComplete({ mode: "planet" });
      return true;
    }),
  };
  const sent: unknown[] = [];
  for (const name of ["ready", "complete"]) {
    events.addEventListener(`marquil:startup-enter-${name}`, (event) =>
      sent.push((event as CustomEvent).detail),
    );
  }
  const dispose = attachStartupJourney(plaza, {
    events,
    now: () => frame * 10,
    raf: (run) => frames.push(run),
    cancel: () => frames.pop(),
    presentationOwned: () => presentationOwned,
  });
  const send = (name: string, detail: object) =>
    events.dispatchEvent(new CustomEvent(name, { detail }));
  /** Draws frames until none is wanted any more; gives their number. */
  const run = () => {
    const first = frame;
    for (; frames.length > 0; frame++) frames.pop()!();
    return frame - first;
  };
  return { plaza, sent, send, run, dispose };
}

test("the plaza is asked with every frame until it is ready, or for its time", () => {
  const slow = attach(30);
  slow.send("marquil:login-visible", { entrance: "startup" });
  expect(slow.run()).toBe(31);
  slow.send("marquil:startup-enter", { reason: "guest" });
  expect(slow.sent).toEqual([
    { mode: "fold", reason: "guest" },
    { mode: "planet", reason: "guest" },
  ]);

  const never = attach(Infinity);
  never.send("marquil:login-visible", { entrance: "startup" });
  expect(never.run()).toBe(201);
  never.send("marquil:startup-enter", { reason: "authenticated" });
  expect(never.run()).toBe(151);
  const given = { mode: "unavailable", animated: false, reason: "authenticated" };
  expect(never.sent).toEqual([given, given]);
});

test("it keeps out of the launch film's way, and is silent once disposed", () => {
  const owned = attach(0, true);
  const left = attach(0);
  left.dispose();
  for (const { send, plaza } of [owned, left]) {
    send("marquil:login-visible", { entrance: "startup" });
    send("marquil:startup-enter", { reason: "guest" });
    expect(plaza.prepareStartup).not.toHaveBeenCalled();
    expect(plaza.enterFromStartup).not.toHaveBeenCalled();
  }
});
