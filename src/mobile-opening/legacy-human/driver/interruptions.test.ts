import { expect, it } from "vitest";
import { between, createRandom } from "../../../../sample-world/random.ts";
import { ROOM_KEYS } from "../../../../sample-world/rooms/index.ts";
import { useOfCategory } from "../../body/furniture-categories.ts";
import { moveIn, sampleRoom } from "../testing/furnished-home.ts";
import { FRAME, jointOf, onFloor } from "../testing/test-resident.ts";

const SEED = Number(process.env.SEED) || 1;

it.each(ROOM_KEYS)(
  `neither sticks nor jumps when a visitor keeps changing their mind in the %s (seed ${SEED})`,
  async (name) => {
    const { room, driver, requests, character, tick, walkTo } = await moveIn(
      sampleRoom(name),
      "walk",
    );
    const random = createRandom(SEED);
    const pick = <Item>(items: readonly Item[]) => items[Math.floor(random() * items.length)];
    const uses = room.furniture.flatMap(({ key, category }) =>
      (useOfCategory(category)?.actions ?? []).map((id) => ({ id, key })),
    );
    function tapFloor(): void {
      const place = onFloor(between(random, -3, 3), between(random, -3, 3));
      expect(walkTo(room.graph!.destination!(place) ?? room.home).reason).toBeNull();
    }
    const tapFurniture = () => requests.start(pick(uses), { wait: true });
    const wishes = [
      tapFloor,
      tapFurniture,
      tapFurniture,
      () => expect(driver.commandInPlace("wave")).toBe(true),
      () => expect(driver.release()).toBe(true),
      () => expect(driver.startFreeActivity()).toBe(true),
    ];
    const phases = new Set<string>();
    let hips = jointOf(character, "Hips");
    for (let count = 0; count < 150; count += 1) {
      await pick(wishes)();
      for (let left = pick([0.3, 1, 3, 6]) * random(); left > 0; left -= FRAME) {
        const { reason, entryFallback } = tick();
        const before = hips;
        hips = jointOf(character, "Hips");
        expect(reason ?? entryFallback).toBeNull();
        expect(hips.distanceTo(before)).toBeLessThan(0.2);
      }
      phases.add(driver.state.phase);
    }
    expect([...phases]).toEqual(expect.arrayContaining(["approach", "contact", "free"]));
  },
);

it.each([
  ["studio", 3],
  ["bedroom", 5],
] as const)(
  "turns back at any moment of sitting down in the %s without a leap",
  async (name, key) => {
    const { driver, requests, character, until, tick } = await moveIn(sampleRoom(name), "walk");
    for (let frames = 1; frames < 20; frames += 1) {
      expect(await requests.start({ id: "relax", key }, { wait: true })).toBe(true);
      until(({ phase }) => phase === "enter");
      for (let frame = 0; frame < frames; frame += 1) tick();
      expect(driver.release()).toBe(true);
      let hips = jointOf(character, "Hips");
      until(({ phase }) => {
        const before = hips;
        hips = jointOf(character, "Hips");
        expect(hips.distanceTo(before), `after ${frames} frames`).toBeLessThan(0.2);
        return phase === "free";
      });
    }
  },
);
