/*
 * Follows a resident through its actions in a real page and checks its body against the furniture.
 * A test sets the time slider, gives a command or uses the menu, then plays frames until the
 * session reports the wanted action and phase. Only then are joints measured, since they are read
 * from the pose of that moment. The session state, the bones and the furniture boxes all come from
 * `window.presence.tourContext()`.
 */
import type { Page } from "playwright";
import { expect, test } from "vitest";
import { ROUTINE_ROOM_ID } from "../sample-world/routine-room/routine-room.ts";
import { visitAdaptive } from "./harness/adaptive-page.ts";
import type { DrivenFrames } from "./harness/driven-frames.ts";
import { touch } from "./harness/finger.ts";
import { sendWalking } from "./harness/resident-page.ts";
import { keepScreenshot, shareSite, site } from "./harness/site.ts";

shareSite({ residents: true });

/**
 * The fields have the names of those in the session state, so that an action can be matched
 * against it directly. A null `targetKey` expects an action without furniture.
 */
interface Action {
  id: string;
  targetKey: string | null;
}

/**
 * An asymmetric matcher, so it can stand for a single coordinate inside `toEqual`. Both ends are
 * excluded.
 */
const between = (low: number, high: number) =>
  expect.toSatisfy((value: number) => value > low && value < high, `${low} to ${high}`);

const session = (page: Page) => page.evaluate(() => window.presence.tourContext().sessionState());

/** Plays until the action is in its phase, at its own piece of furniture. */
async function reaches(page: Page, frames: DrivenFrames, action: Action, phase = "contact") {
  // The wait looks only at the action and its phase. The target is checked afterwards, so a
  // resident at the wrong piece fails with a readable difference instead of a timeout.
  await frames.untilTrue(
    ({ id, phase }) => {
      const now = window.presence.tourContext().sessionState();
      return now?.id === id && now.phase === phase;
    },
    { id: action.id, phase },
  );
  expect(await session(page)).toMatchObject({ ...action, phase });
}

/** Where joints are in the room, and the box of a piece of furniture. */
const measure = (page: Page, names: string[], key: string) =>
  page.evaluate(
    ({ names, key }) => {
      // This function runs in the page and cannot see the test's variables, so the names and the
      // key are handed over as an argument.
      const { actorBones, room } = window.presence.tourContext();
      const joints = names.map((name) => {
        // The matrix is stored column by column, so elements 12 to 14 are the joint's position in
        // the world. The world position is needed because the furniture boxes are in room
        // coordinates.
        const [x, y, z] = actorBones![name]!.matrixWorld.elements.slice(12);
        return { x, y, z };
      });
      return { joints, ...room!.furniture.find((piece) => piece.key === key)!.bounds };
    },
    { names, key },
  );

/** The joints lie over the piece, at a height between these two. */
async function expectOver(page: Page, key: string, names: string[], [low, high]: number[]) {
  // Across the floor the limits are the piece's own box; only the heights come from the caller.
  const { joints, min, max } = await measure(page, names, key);
  for (const joint of joints) {
    expect(joint).toEqual({
      x: between(min.x, max.x),
      y: between(low, high),
      z: between(min.z, max.z),
    });
  }
  await keepScreenshot(page, `adaptive-${(await session(page))?.id}-${key}`);
}

async function waters(page: Page, frames: DrivenFrames, key: string) {
  const read = () =>
    page.evaluate((plant) => {
      const { room, watering, plantWateringState } = window.presence.tourContext();
      const revision = room?.actionGeometry?.getRevision();
      // `phase` comes after the spread so that it is the state of this plant, whatever
      // `watering()` returns.
      return { revision, ...watering(), phase: plantWateringState(plant)?.phase };
    }, key);
  // Noted before the pour and compared at the end: watering must leave the revision of the action
  // geometry as it was.
  const { revision } = await read();
  await reaches(page, frames, { id: "plant", targetKey: key });
  // Each poll plays six frames before it reads, so the polling itself moves the action on. That is
  // why the interval can be as short as 1 ms.
  const tick = async () => {
    await frames.play(6);
    return read();
  };
  const polling = { interval: 1 };
  const trembling = expect.toSatisfy((metres: number) => metres > 0.001);
  // The pour has to be caught while it lasts, with the plant moved by more than 0.001, or the
  // picture below would not show it.
  await expect
    .poll(tick, polling)
    .toMatchObject({ status: "watering", plantDisplacement: trembling });
  await keepScreenshot(page, "adaptive-pour");
  await expect.poll(tick, polling).toMatchObject({ phase: "completed", revision });
}

test("a resident of the adaptive engine lives through a day", async () => {
  const { page, frames } = await visitAdaptive(site, ROUTINE_ROOM_ID);
  const slider = page.locator("#timeSlider");
  // The resident reads at piece 3, but its hands are measured over piece 1.
  await reaches(page, frames, { id: "read", targetKey: "3" });
  await frames.play(20);
  await expectOver(page, "1", ["LeftHand", "RightHand"], [0.76, 0.86]);

  await slider.fill("0.77");
  await waters(page, frames, "17");

  await slider.fill("2");
  await reaches(page, frames, { id: "sleep", targetKey: "0" });
  await expectOver(page, "0", ["Head", "Hips", "LeftFoot", "RightFoot"], [0.5, 1.1]);

  // The time goes back from 2 to 1.15, so the resident has to leave piece 0 for piece 3.
  await slider.fill("1.15");
  await reaches(page, frames, { id: "relax", targetKey: "3" });
  await expectOver(page, "3", ["Hips"], [0.45, 0.7]);

  await sendWalking(page);
  // The departure is awaited before the arrival, which shows that the resident first gives up its
  // seat and then walks.
  await reaches(page, frames, { id: "idle", targetKey: null }, "departure-turn");
  await frames.until('#viewport[data-presence-tap-result*="arrived"]');
});

test("in a room with a sofa it sits down there, but not to a desk", async () => {
  const { page, frames } = await visitAdaptive(site, site.world.rows[0].public_share_id);
  // `true` means only that the command was taken. The refusal shows later, in the state of the
  // piece.
  expect(await page.evaluate(() => window.presence.commandFurniture("read", "1"))).toBe(true);
  await frames.untilTrue(
    () => window.presence.tourContext().furnitureState("1")?.status === "rejected",
    null,
  );
  // The same piece accepts another action, so the earlier rejection must not block it.
  expect(await page.evaluate(() => window.presence.commandFurniture("relax", "1"))).toBe(true);
  await reaches(page, frames, { id: "relax", targetKey: "1" });
  await expectOver(page, "1", ["Hips"], [0.45, 0.7]);
});

test("its menu sends it to bed, and a tap gets it up again", async () => {
  const { page, frames } = await visitAdaptive(site, ROUTINE_ROOM_ID);
  await page.evaluate(() =>
    dispatchEvent(new CustomEvent("marquil:interact-companion", { detail: { kind: "human" } })),
  );
  await frames.play(30);
  await touch(page.getByRole("button", { name: "动作", exact: true }));
  await touch(page.getByRole("button", { name: "上床休息" }));
  await frames.until('#viewport[data-presence-bed-action="lying"]');
  await frames.play(30);
  await keepScreenshot(page, "adaptive-bed");
  // While the resident lies in bed, a command for other furniture is refused at once.
  expect(await page.evaluate(() => window.presence.commandFurniture("relax", "3"))).toBe(false);
  expect(await page.evaluate(() => [...window.heardModes])).toContain("walk");

  const tapFloor = () =>
    page.evaluate(() => window.presence.interactAt({ clientX: 195, clientY: 470 }));
  // The tap only starts the getting up. The bed action must be idle again before the resident is
  // sent walking.
  expect(await tapFloor()).toBe(true);
  await frames.until('#viewport[data-presence-bed-action="idle"]');
  await sendWalking(page);
  await frames.until('#viewport[data-presence-tap-result*="arrived"]');
});
