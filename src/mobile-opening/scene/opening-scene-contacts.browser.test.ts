/*
 * Drives the contact binding with synthetic pointer and click events on a small page that has a
 * room, a strip and an input. The orbit, the feed and the gesture reset are shared mocks, so the
 * tests read ownership decisions from their calls, from `contacts.mixed` and from whether an event
 * was default-prevented. Each test gets a new binding on the one `document`, and time moves only
 * when a test advances `clock`.
 */
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { bindOpeningSceneContacts, type SceneContacts } from "./opening-scene-contacts.ts";

const orbit = { cancelTap: vi.fn(), reset: vi.fn(), adoptContacts: vi.fn(() => true) };
const feed = { reset: vi.fn() };
const resetGestures = vi.fn();
let contacts: SceneContacts;
let clock = 0;

beforeEach(() => {
  vi.clearAllMocks();
  document.body.innerHTML = `
    <div id="room"><canvas></canvas><button class="home-affordance"><i></i></button><a></a></div>
    <div id="strip"></div><input>`;
  contacts = bindOpeningSceneContacts({
    document,
    surface: document.getElementById("room")!,
    navigation: document.getElementById("strip")!,
    getOrbit: () => orbit,
    getFeed: () => feed,
    resetGestures,
    now: () => clock,
  });
});
// The listeners sit on `document`, so a binding left alive would answer the next test's events too
// and double the calls on the shared mocks.
afterEach(() => contacts.dispose());

/**
 * Pointer 1 alone is primary, and a primary touch makes the binding forget earlier contacts.
 * Sequences therefore start with id 1, unless they test exactly that.
 */
function send(type: string, selector: string, pointerId: number, init: PointerEventInit = {}) {
  const event = new PointerEvent(`pointer${type}`, {
    ...{ pointerId, pointerType: "touch", isPrimary: pointerId === 1 },
    ...{ bubbles: true, cancelable: true, ...init },
  });
  document.querySelector(selector)!.dispatchEvent(event);
  return event;
}

function click(selector: string) {
  // Clicks with `detail` 0 are let through by the binding, so 1 is needed to reach the
  // suppression.
  const event = new MouseEvent("click", { bubbles: true, cancelable: true, detail: 1 });
  document.querySelector(selector)!.dispatchEvent(event);
  return !event.defaultPrevented;
}

test.each([
  ["on the room", ["canvas", "i"], { adopted: false, mixed: false }],
  ["on both sides", ["canvas", "#strip"], { adopted: true, mixed: false }],
  ["on the strip", ["#strip", "#strip"], { adopted: true, mixed: false }],
  ["on the room and a control", ["canvas", "input"], { adopted: false, mixed: true }],
  ["on the room and a link in it", ["canvas", "a"], { adopted: false, mixed: true }],
  ["on the strip and with a third", ["#strip", "#strip", "canvas"], { adopted: true, mixed: true }],
])("fingers %s", (_, places, { adopted, mixed }) => {
  const downs = places.map((place, index) => send("down", place, index + 1));
  expect(orbit.adoptContacts).toHaveBeenCalledTimes(adopted ? 1 : 0);
  expect(feed.reset).toHaveBeenCalledTimes(adopted ? 1 : 0);
  expect(downs[1].defaultPrevented).toBe(adopted);
  expect(contacts.mixed).toBe(mixed);
  expect(resetGestures).toHaveBeenCalledTimes(mixed ? 1 : 0);
  places.forEach((place, index) => {
    // Checked before each lift: a mixture must last until the final finger is up.
    expect(contacts.mixed).toBe(mixed);
    send("up", place, index + 1);
  });
  expect(contacts.mixed).toBe(false);
});

test("an adopted pinch leaves no click behind, except on controls", () => {
  send("down", "canvas", 1);
  send("down", "#strip", 2);
  clock += 1000;
  send("up", "canvas", 1);
  // The lift at 1000 keeps clicks dead until 1500, and this is 1499. The second lift then extends
  // that to 1999, the moment at which the last click passes.
  clock += 499;
  expect([click("canvas"), click("#strip"), click("input")]).toEqual([false, false, true]);
  send("up", "#strip", 2);
  clock += 500;
  send("down", "canvas", 1);
  send("up", "canvas", 1);
  expect(click("canvas")).toBe(true);
});

test("a finger that comes back to a pinch which the orbit no longer takes blocks the feed", () => {
  send("down", "#strip", 1);
  send("down", "#strip", 2);
  send("up", "#strip", 2);
  // Both fingers are on the strip, so only the earlier adoption makes this refusal count as mixed.
  orbit.adoptContacts.mockReturnValueOnce(false);
  send("down", "#strip", 3);
  expect(contacts.mixed).toBe(true);
});

test("contacts whose end was missed are forgotten", () => {
  send("down", "input", 5);
  // Primary, so it drops the stale contact 5. The mouse press after it is not tracked at all.
  send("down", "canvas", 1);
  send("down", "input", 7, { pointerType: "mouse" });
  expect(contacts.mixed).toBe(false);
  send("down", "input", 6);
  expect(contacts.mixed).toBe(true);
  window.dispatchEvent(new Event("blur"));
  expect(contacts.mixed).toBe(false);
});
