import { describe, expect, it } from "vitest";
import { ROOM_KEYS } from "../../../../sample-world/rooms/index.ts";
import { useOfCategory } from "../../body/furniture-categories.ts";
import { createGapMeter, watchBearing } from "../testing/bearing.ts";
import { moveIn, moveIntoMeasured, sampleRoom } from "../testing/furnished-home.ts";
import { jointOf, type startResident } from "../testing/test-resident.ts";

type Resident = ReturnType<typeof startResident>;

/** Sees every frame of the ways into this furniture and out of it again. */
function watchVisit(resident: Resident, gapOf: ReturnType<typeof createGapMeter>, name: string) {
  const { character, driver, until } = resident;
  function follow(phase: string): void {
    const look = watchBearing(character, gapOf);
    let { y } = jointOf(character, "Hips");
    until((frame) => {
      const before = y;
      y = jointOf(character, "Hips").y;
      const { soles, trunk, slide, twist } = look();
      const at = `${name}, ${phase}`;
      expect(Math.min(...soles, trunk), `${at}: hovers`).toBeLessThan(0.021);
      expect(slide, `${at}: slides on a foot`).toBeLessThan(0.02);
      expect(twist, `${at}: turns on a foot`).toBeLessThan(46);
      expect(Math.abs(y - before), `${at}: sinks for a foot left behind`).toBeLessThan(0.06);
      return frame.phase !== phase;
    });
  }
  until(({ phase }) => phase === "enter");
  follow("enter");
  expect(driver.state.phase, name).toBe("contact");
  resident.run(1);
  expect(driver.release()).toBe(true);
  until(({ phase }) => phase === "exit");
  follow("exit");
  until(({ phase }) => phase === "free");
}

describe("is always borne by a foot or the furniture, and takes steps", {
  timeout: 120_000,
}, () => {
  it.each(ROOM_KEYS)("in the %s, where a sidecar leads the way", async (key) => {
    const furnished = sampleRoom(key);
    const home = await moveIntoMeasured(furnished);
    const gapOf = createGapMeter(furnished.context.root!);
    const { beds, seats, plants } = home.room.anchors;
    expect(seats.length).toBeGreaterThan(0);
    for (const anchor of [...beds, ...seats, ...plants]) {
      const id = useOfCategory(anchor.category)!.actions[0];
      expect(home.driver.dispatch({ id, anchor, manual: true }).reason).toBeFalsy();
      watchVisit(home, gapOf, `${id} ${anchor.key}`);
    }
  });

  it.each(ROOM_KEYS)("in the %s, whose furniture is measured on demand", async (key) => {
    const furnished = sampleRoom(key);
    const home = await moveIn(furnished, "walk");
    const gapOf = createGapMeter(furnished.context.root!);
    let visits = 0;
    for (const item of home.room.furniture) {
      const id = useOfCategory(item.category)?.actions[0];
      if (!id || !(await home.requests.start({ id, key: item.key }, { wait: true }))) continue;
      watchVisit(home, gapOf, `${id} ${item.key}`);
      visits += 1;
    }
    expect(visits).toBeGreaterThan(2);
  });
});
