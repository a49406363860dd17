/*
 * Sends synthetic pointer events to a detached element and checks both results of a gesture: the
 * steps reported and the blocked click afterwards. All fingers go down before the first one moves,
 * so the two-finger row overlaps its touches.
 */
import { expect, test, vi } from "vitest";
import { bindRoomNavigation } from "./room-navigation.ts";

test.each<[string, number[][], number[]]>([
  ["up", [[10, -29]], [1]],
  ["down", [[0, 40]], [-1]],
  ["too short", [[0, -28]], []],
  ["sideways", [[50, -40]], []],
  [
    "with two fingers",
    [
      [0, -60],
      [0, -60],
    ],
    [],
  ],
])("a swipe %s", (_, fingers, expected) => {
  const region = document.createElement("div");
  const step = vi.fn();
  const navigation = bindRoomNavigation(region, { step });
  const send = (type: string, pointerId: number, clientX: number, clientY: number) =>
    region.dispatchEvent(new PointerEvent(type, { pointerId, clientX, clientY }));
  for (const id of fingers.keys()) send("pointerdown", id, 100, 100);
  fingers.forEach(([dx, dy], id) => {
    send("pointermove", id, 100 + dx, 100 + dy);
    send("pointerup", id, 100 + dx, 100 + dy);
  });
  expect(step.mock.calls.flat()).toEqual(expected);
  // Even the 28 px swipe that steps nowhere blocks this click, as it went beyond the 9 px slop.
  const click = new MouseEvent("click", { detail: 1, cancelable: true });
  expect(region.dispatchEvent(click)).toBe(false);
  navigation.dispose();
});
