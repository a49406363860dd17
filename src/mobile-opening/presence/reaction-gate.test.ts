import { expect, test } from "vitest";
import { createPresenceReactionGate, type Respond } from "./reaction-gate.ts";

function setUp() {
  const clock = { now: 0 };
  const gate = createPresenceReactionGate({ now: () => clock.now });
  const actor = {};
  const bind = (respond: Respond, id = "human", enabled = true) =>
    gate.bind(actor, id, () => true, respond, { enabled });
  return { clock, gate, bind };
}

test("only an accepted reaction starts the cooldown, and only for its own id", () => {
  const { clock, bind } = setUp();
  const lives: (() => boolean)[] = [];
  const react = bind((live) => lives.push(live) > 0);
  expect([bind(() => "yes")(), bind(() => true, "human", false)()]).toEqual([false, false]);
  expect(react.call({ react: false })).toBe(false);
  expect(react()).toBe(true);
  clock.now = 2999;
  expect([react(), bind(() => true, "cat")(), lives[0]()]).toEqual([false, true, true]);
  clock.now = 3000;
  expect([react(), lives[0](), lives[1]()]).toEqual([true, false, true]);
});

test("a pending reaction holds off others, and counts for nothing after a cancel", async () => {
  const { gate, bind } = setUp();
  const early = bind(() => true);
  const pending = bind(() => Promise.resolve(true))();
  expect(early()).toBe(false);
  gate.cancel();
  expect([await pending, early(), bind(() => true)()]).toEqual([false, false, true]);
});
