import { expect, it } from "vitest";
import { KEYS, moveIn, plainRoom } from "../testing/furnished-home.ts";
import { jointOf, onFloor } from "../testing/test-resident.ts";

const JOINTS = ["Hips", "LeftLeg", "RightLeg", "LeftFoot", "RightFoot"];

it.each([
  ["its foot", onFloor(0, 2)],
  ["its head", onFloor(0, -2.7)],
  ["straight ahead", onFloor(-2.5, -1.1)],
])("gets into a bed over its edge and out again, coming from %s", async (_, start) => {
  const { requests, driver, character, at, until } = await moveIn(plainRoom(), "walk");
  at.copy(start);
  expect(await requests.start({ id: "sleep", key: KEYS.bed }, { wait: true })).toBe(true);
  const mattress = requests.request!.anchor!.bounds.clone();
  mattress.max.y = 0.5;
  mattress.expandByScalar(-0.03);
  function isDone(phase: string): boolean {
    for (const name of JOINTS) {
      const joint = jointOf(character, name);
      expect(mattress.containsPoint(joint), `${name} at ${joint.toArray()}`).toBe(false);
      expect(joint.y, name).toBeGreaterThan(0.04);
    }
    return driver.state.phase === phase;
  }
  until(({ phase }) => phase === "enter");
  until(() => isDone("contact"));
  expect(driver.state.entryFallback).toBeNull();
  driver.release();
  until(() => isDone("free"));
});
