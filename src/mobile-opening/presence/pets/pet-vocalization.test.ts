import { expect, test, vi } from "vitest";
import { createPetVocalizationScheduler, type SoundingPet } from "./pet-vocalization.ts";

const MEOW = { approved: true, species: "cat", motionId: "Lick", file: "meow.mp3", at: 1 };

function setUp() {
  const room = { allowed: true, seconds: 0 };
  const [cancel, warm] = [vi.fn(), vi.fn()];
  const scheduler = createPetVocalizationScheduler({
    bindings: [{ ...MEOW, approved: false, at: 0 }, { ...MEOW, file: "" }, MEOW],
    allowed: () => room.allowed,
    now: () => 1000 * room.seconds,
    warm,
    play: () => ({ cancel }),
  });
  /** Whether this frame started a voice. */
  const hears = (pet: Partial<SoundingPet> = {}) => {
    const before = scheduler.diagnostics.played;
    scheduler.update([
      { id: "cat-white", motionId: "Lick", sequence: 1, time: 1, playing: true, ...pet },
    ]);
    return scheduler.diagnostics.played > before;
  };
  return { room, scheduler, hears, cancel, warm };
}

test("a performance is warmed once and sounds once, at its moment", () => {
  const { room, scheduler, hears, warm } = setUp();
  expect([hears({ id: "free-boxer" }), hears({ time: 0.9 }), hears({ time: 1.18 })]).toEqual([
    false,
    false,
    true,
  ]);
  room.seconds = 100;
  expect(hears()).toBe(false);
  expect(warm).toHaveBeenCalledOnce();
  expect(scheduler.diagnostics).toEqual({ configured: 1, played: 1, tracked: 1 });
});

test("a moment that was late, muted or reset is used up", () => {
  const { room, scheduler, hears } = setUp();
  expect([hears({ time: 1.2 }), hears()]).toEqual([false, false]);
  room.allowed = false;
  hears({ sequence: 2 });
  room.allowed = true;
  expect(hears({ sequence: 2 })).toBe(false);
  hears({ sequence: 3, time: 0 });
  scheduler.reset();
  expect([hears({ sequence: 3 }), hears({ sequence: 4 })]).toEqual([false, true]);
});

test("the room rests for 40 s and a cat for 70 s, also when it was away", () => {
  const { room, hears } = setUp();
  const visits = [
    [0, "cat-white"],
    [39, "cat-black"],
    [45, "cat-white"],
    [45, "cat-black"],
    [85, "cat-white"],
  ] as const;
  const heard = visits.map(([seconds, id]) => {
    room.seconds = seconds;
    return hears({ id });
  });
  expect(heard).toEqual([true, false, false, true, true]);
});

test.each([
  ["its motion ends", { playing: false }, true],
  ["another performance begins", { sequence: 2, time: 0 }, true],
  ["the cat leaves", { id: "free-boxer" }, true],
  ["sound is switched off", {}, false],
])("a voice stops when %s", (_, next, allowed) => {
  const { room, hears, cancel } = setUp();
  hears();
  hears();
  expect(cancel).not.toHaveBeenCalled();
  room.allowed = allowed;
  hears(next);
  expect(cancel).toHaveBeenCalledOnce();
});
