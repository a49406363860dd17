import { describe, expect, it } from "vitest";
import type { RoomKey } from "../../../../sample-world/rooms/index.ts";
import { yieldToTimers } from "../../../lib/yielding.ts";
import type { ActionAnchor } from "../../room-model/action-request.ts";
import { planDistance } from "../../room-model/floor/floor-samples.ts";
import { isPointPlacementRoom } from "../placement/placement-types.ts";
import { moveIn, moveIntoMeasured, sampleRoom } from "../testing/furnished-home.ts";
import { createChild, jointOf } from "../testing/test-resident.ts";

type Home = Awaited<ReturnType<typeof moveIn>>;

const USABLE = {
  living: { relax: ["1", "4", "14"], sleep: [], plant: ["5", "17"] },
  bedroom: { relax: ["5", "15"], sleep: ["1"], plant: ["10", "19"] },
  studio: { relax: ["1", "3"], sleep: [], plant: ["11", "16"] },
  records: { relax: ["5", "14"], sleep: ["1"], plant: ["11"] },
  cafe: { relax: ["1", "4", "5"], sleep: [], plant: ["7", "12"] },
  study: { relax: ["1", "16"], sleep: [], plant: ["5", "11"] },
};
const COMMANDS = Object.entries(USABLE).flatMap(([room, uses]) =>
  Object.entries(uses).flatMap(([id, keys]) =>
    keys.map((key) => [id, room as RoomKey, key] as const),
  ),
);

function expectResting({ character }: Home, id: string, { position, surface = 0 }: ActionAnchor) {
  const [hips, head, foot] = ["Hips", "Head", "LeftFoot"].map((name) => jointOf(character, name));
  expect(hips.y - surface).toBeGreaterThan(0.03);
  if (id === "sleep") {
    expect(hips.y - surface, "the duvet adds 5 cm").toBeLessThan(0.17);
    expect(Math.abs(head.y - hips.y)).toBeLessThan(0.25);
    expect(head.z, "the head is at the headboard").toBeLessThan(foot.z - 1);
    return;
  }
  expect(hips.y - surface).toBeLessThan(0.11);
  expect(planDistance(hips, position!)).toBeLessThan(0.05);
  expect(foot.y).toBeLessThan(0.1);
}

/** The can arrives in real time, so the resident's clock waits for it. */
async function water({ driver, tick, until }: Home, look = () => {}) {
  const isAwaited = () => {
    const { plantWatering } = tick();
    look();
    return plantWatering?.reason === "watering-prop-loading";
  };
  while (isAwaited()) await yieldToTimers();
  until(({ plantWatering }) => {
    look();
    return plantWatering?.completed || plantWatering?.phase === "failed";
  });
  expect(driver.state.plantWatering).toMatchObject({ completed: true, reason: null });
}

describe("on foot", () => {
  it.each(COMMANDS)("%s: %s %s is walked into and out of", async (id, room, key) => {
    const home = await moveIn(sampleRoom(room), "walk");
    const { requests, driver, character, until } = home;
    const accepted = await requests.start({ id, key }, { wait: true });
    expect(accepted, requests.request?.preparationReason).toBe(true);
    let hips = jointOf(character, "Hips");
    function withoutJump(isDone: boolean): boolean {
      const before = hips;
      hips = jointOf(character, "Hips");
      expect(hips.distanceTo(before)).toBeLessThan(0.15);
      return isDone;
    }
    until(() => withoutJump(driver.atFurniture(key)));
    expect(driver.state).toMatchObject({ movementPolicy: "walk", entryFallback: null });
    const anchor = requests.request!.anchor!;
    if (id === "plant") await water(home);
    else expectResting(home, id, anchor);
    hips = jointOf(character, "Hips");
    expect(driver.release()).toBe(true);
    const can = character.root.parent!.getObjectByName("legacy-watering-can");
    const canSize = () => (can?.visible ? can.scale.x : 0);
    let size = canSize();
    until(({ phase }) => {
      // The can dwindles in the hand, and is gone when the body stands.
      expect(size - canSize()).toBeLessThan(0.3);
      size = canSize();
      return withoutJump(phase === "free");
    });
    expect(size).toBe(0);
    expect(home.at.distanceTo(anchor.approach)).toBeLessThan(0.001);
  });

  it("on longer legs waters without folding up at once", async () => {
    const home = await moveIn(sampleRoom("living"), "walk", await createChild(1.15));
    await home.requests.start({ id: "plant", key: "17" }, { wait: true });
    let head = jointOf(home.character, "Head");
    await water(home, () => {
      const before = head;
      head = jointOf(home.character, "Head");
      expect(head.distanceTo(before)).toBeLessThan(0.1);
    });
  });

  it("straightens up gradually when called away while the water runs", async () => {
    const home = await moveIn(sampleRoom("living"), "walk");
    const { requests, driver, character, until } = home;
    await requests.start({ id: "plant", key: "17" }, { wait: true });
    while (home.tick().plantWatering?.phase !== "pour") await yieldToTimers();
    home.run(0.6);
    driver.release();
    let head = jointOf(character, "Head");
    until(({ phase }) => {
      const before = head;
      head = jointOf(character, "Head");
      expect(head.distanceTo(before)).toBeLessThan(0.05);
      return phase === "free";
    });
  });

  it("faces the way of the café's shell chair, from its middle", async () => {
    const { requests } = await moveIn(sampleRoom("cafe"), "walk");
    await requests.start({ id: "relax", key: "4" }, { wait: true });
    const { yaw, position, bounds } = requests.request!.anchor!;
    expect(yaw).toBeCloseTo(Math.PI, 1);
    expect(position!.x).toBeCloseTo((bounds.min.x + bounds.max.x) / 2, 2);
  });

  it("leaves the plant on the high shelf alone", async () => {
    const { requests } = await moveIn(sampleRoom("living"), "walk");
    expect(await requests.start({ id: "plant", key: "18" }, { wait: true })).toBe(false);
    expect(requests.request?.preparationReason).toBe("plant-soil-out-of-reach");
  });
});

describe("by placement", () => {
  it.each(COMMANDS)("%s: %s %s carries the body", async (id, name, key) => {
    const home = await moveIn(sampleRoom(name), "placement");
    const { requests, driver, character, room } = home;
    home.run(0.1);
    const accepted = await requests.start({ id, key }, { wait: true });
    expect(accepted, requests.request?.preparationReason).toBe(true);
    const anchor = requests.request!.anchor!;
    const question = { character, id, anchor, phase: "contact" } as const;
    expect(isPointPlacementRoom(room) && room.validatePlacement(question)).toMatchObject({
      scope: "posed-core-and-real-target-support",
    });
    if (id === "plant") await water(home);
    else expectResting(home, id, anchor);
    expect(driver.release()).toBe(true);
    expect(home.at).toEqual(anchor.approach);
  });
});

it("finds the living room's sofa square to its back for a sidecar, too", async () => {
  const { room } = await moveIntoMeasured(sampleRoom("living"));
  expect(room.anchors.seats.find(({ key }) => key === "1")?.yaw).toBeCloseTo(0, 1);
});
