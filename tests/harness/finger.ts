import { setTimeout } from "node:timers/promises";
import type { CDPSession, Locator, Page } from "playwright";

/** How long a finger rests on what it presses, while the page goes on drawing. */
const PRESS_MS = 100;
/** Chromium makes no click of a touch in the first 0.4 s after a drag. No hand is that quick. */
const AFTER_DRAG_MS = 500;

interface Point {
  x: number;
  y: number;
  /** Tells several fingers apart. */
  id?: number;
}

const sessions = new WeakMap<Page, Promise<CDPSession>>();
const draggedAt = new WeakMap<Page, number>();

function devtoolsOf(page: Page): Promise<CDPSession> {
  const session = sessions.get(page) ?? page.context().newCDPSession(page);
  sessions.set(page, session);
  return session;
}

/** Fingers come down at these places, move there, or lift, and then there are no places. */
export async function moveFingers(
  page: Page,
  type: "touchStart" | "touchMove" | "touchEnd" | "touchCancel",
  touchPoints: Point[] = [],
): Promise<void> {
  const devtools = await devtoolsOf(page);
  if (type === "touchMove") draggedAt.set(page, Date.now());
  await devtools.send("Input.dispatchTouchEvent", { type, touchPoints });
}

/** Touches this place as a finger does, which stays: a tap of Playwright's own is over at once. */
export async function touchAt(page: Page, x: number, y: number): Promise<void> {
  await devtoolsOf(page);
  const rest = (draggedAt.get(page) ?? 0) + AFTER_DRAG_MS - Date.now();
  if (rest > 0) await setTimeout(rest);
  // A busy page answers late, and a finger that waited for it would press for long.
  const isDown = moveFingers(page, "touchStart", [{ x, y }]);
  const isUp = setTimeout(PRESS_MS).then(() => moveFingers(page, "touchEnd"));
  await Promise.all([isDown, isUp]);
}

export async function drag(page: Page, from: Point, to: Point): Promise<void> {
  await moveFingers(page, "touchStart", [from]);
  for (const share of [1 / 3, 2 / 3, 1]) {
    const x = from.x + (to.x - from.x) * share;
    const y = from.y + (to.y - from.y) * share;
    await moveFingers(page, "touchMove", [{ x, y }]);
  }
  await moveFingers(page, "touchEnd");
}

/** Where a finger meets this control. Runs in the page. */
function findPlace(control: Element) {
  if (control.matches(':disabled, [aria-disabled="true"]')) throw new Error("It is disabled");
  const { left, top, width, height } = control.getBoundingClientRect();
  const [x, y] = [left + width / 2, top + height / 2];
  if (!control.contains(document.elementFromPoint(x, y))) throw new Error("It is covered");
  return { x, y };
}

/** Touches a control once it has come to rest and can be reached. Benches and commands have no Vitest to wait with. */
export async function touch(control: Locator, { timeout = 120_000 } = {}): Promise<void> {
  const end = Date.now() + timeout;
  // A hidden one would be waited for, even once another has taken its place.
  const shown = control.filter({ visible: true });
  // Where all cores are busy, a few frames take seconds.
  const patience = { timeout: Math.min(timeout, 20_000) };
  const seek = async () => {
    await shown.scrollIntoViewIfNeeded(patience);
    return shown.evaluate(findPlace, undefined, patience);
  };
  for (;;) {
    const place = await seek().catch((cause) => {
      if (Date.now() > end) throw new Error(`${control} can't be touched`, { cause });
    });
    if (place) return touchAt(control.page(), place.x, place.y);
    await setTimeout(50);
  }
}
