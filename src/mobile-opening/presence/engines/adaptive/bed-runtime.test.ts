import { expect, test, vi } from "vitest";
import { directResident, FRAME } from "../../../adaptive/routine/testing/directed-resident.ts";
import { blocked } from "../../../body/pose/verdict.ts";
import { openAdaptiveRoom } from "../../../room-model/testing/adaptive-room.ts";
import { createBedRoomRuntime } from "./bed-runtime.ts";

const { room } = await openAdaptiveRoom("records");

async function chooseBed() {
  const resident = await directResident(room);
  await resident.run(0.2);
  const told: string[] = [];
  const bed = createBedRoomRuntime({
    getOwner: () => ({ ...resident, room, renderedRoot: room.geometryRoot }),
    onFinish: () => told.push("finished"),
    onRefused: () => told.push("refused"),
    onChange: ({ phase }) => told.push(phase),
  });
  const until: typeof resident.until = (done) =>
    resident.until((frame) => {
      bed.observe(FRAME, frame);
      return done(frame);
    }, 60);
  expect(bed.menu()[0].run()).toBe(true);
  return { ...resident, bed, told, until };
}

test("the resident goes to bed, stays there whatever the hour, and is busy until it stands again", async () => {
  const { bed, director, root, told, until } = await chooseBed();
  await until(({ phase }) => phase === "enter");
  const beside = root.position.clone();
  await until(() => told.includes("lying"));
  expect([bed.notice, bed.menu()[0].run()]).toEqual(["躺一会儿", false]);

  director.setMinutes(12 * 60);
  let frames = 0;
  expect((await until(() => ++frames === 30)).every(({ sleeping }) => sleeping)).toBe(true);

  vi.spyOn(director, "commandInPlace").mockReturnValueOnce(false);
  expect([bed.cancel(), bed.cancel("paused"), bed.cancel()]).toEqual([false, true, false]);
  await until(() => !bed.busy);
  expect(told).toEqual(["preparing", "entering", "lying", "leaving", "idle", "finished"]);
  expect(bed.snapshot()).toMatchObject({ active: false, reason: "paused" });
  expect(root.position.distanceTo(beside)).toBeLessThan(0.04);
});

test("called back on its way, it stops without lying down", async () => {
  const { bed, told, until } = await chooseBed();
  await until(({ step }) => step > 0.01);
  bed.cancel();
  const frames = await until(() => !bed.busy);
  expect(told).toEqual(["preparing", "entering", "leaving", "idle", "finished"]);
  expect(frames.some(({ phase }) => phase === "enter")).toBe(false);
});

test("a bed without a way in is told of, and can be tried again", async () => {
  const { bed, context, told, until } = await chooseBed();
  vi.spyOn(context, "prepareRequest").mockResolvedValueOnce(blocked("no-safe-entry"));
  await until(() => !bed.busy);
  expect(bed.snapshot().reason).toBe("no-safe-entry");
  expect([bed.menu()[0].run(), bed.cancel()]).toEqual([true, true]);
  expect(told).toEqual(["preparing", "idle", "refused", "preparing", "idle"]);
});

test("stopped on its way where it can't stand, it sets out again when it is asked again", async () => {
  const { bed, told, tick, until, refuseNextFrame } = await chooseBed();
  await until(({ phase }) => phase === "approach");
  while (bed.busy) {
    refuseNextFrame();
    bed.observe(FRAME, await tick());
  }
  expect(bed.menu()[0].run()).toBe(true);
  await until(() => told.at(-1) === "entering");
});
