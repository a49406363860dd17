import type { Page } from "playwright";
import { touchAt } from "./finger.ts";
import { data } from "./room-page.ts";

/** Places in the middle of a phone's screen, of which some show floor in every sample room. */
export const ROOM_SPOTS = [470, 440, 500, 410, 380].flatMap((y) =>
  [195, 150, 240, 110, 280].map((x) => ({ x, y })),
);

export const told = async (page: Page, name: string) =>
  JSON.parse((await data(page, name)) ?? "{}");

/**
 * Whether the tap after this one is told of, and accepted or refused. It counts once no second tap can
 * follow, and the floor may have to be looked at first; one on an actor never counts. Runs in the page.
 */
function isTold(before: string | undefined): boolean {
  const { presenceTapSequence, presenceLastTap = "{}" } =
    document.querySelector<HTMLElement>("#viewport")!.dataset;
  return presenceTapSequence !== before && JSON.parse(presenceLastTap).accepted !== null;
}

/** Taps about the room until the resident takes a tap as a walk of a metre or more. */
export async function sendWalking(page: Page, spots = ROOM_SPOTS): Promise<number[]> {
  for (const { x, y } of spots) {
    const from =
      (await data(page, "presenceActorPosition")) ?? (await data(page, "presencePosition"));
    const [fromX, , fromZ] = from!.split(",").map(Number);
    const before = await data(page, "presenceTapSequence");
    await touchAt(page, x, y);
    await page.waitForFunction(isTold, before, { polling: 50, timeout: 3000 }).catch(() => {});
    const tap = await told(page, "presenceLastTap");
    const walks = tap.x === x && tap.y === y && tap.accepted && tap.groundEvidence;
    if (walks && Math.hypot(tap.target[0] - fromX, tap.target[2] - fromZ) >= 1) return tap.target;
    await page.keyboard.press("Escape");
  }
  throw new Error("No tap met open floor");
}
