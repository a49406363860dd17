import { Box3, Quaternion, Vector3 } from "three";
import { expect, it } from "vitest";
import { block } from "../../room-model/testing/box-room.ts";
import { KEYS, moveIn, plainRoom } from "../testing/furnished-home.ts";
import { benchRoom, jointOf, onFloor, startResident } from "../testing/test-resident.ts";

const JOINTS = ["Hips", "LeftLeg", "RightLeg", "LeftFoot", "RightFoot"];

it.each([
  ["its foot", onFloor(0, 2)],
  ["its head", onFloor(0, -2.7)],
  ["straight ahead", onFloor(-2.5, -1.1)],
])("gets into a bed over its edge and out again, coming from %s", async (_, start) => {
  const { requests, driver, character, at, run, until } = await moveIn(plainRoom(), "walk");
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
  run(0.5);
  for (const hand of ["LeftHand", "RightHand"])
    expect(jointOf(character, hand).y, "hangs in the air").toBeLessThan(0.56);
  driver.release();
  until(() => isDone("free"));
});

it.each([
  ["after sleeping with shut eyes", 3],
  ["when called back halfway", 0.4],
])("takes a stored bed over its edge too, and leaves it so %s", (_, seconds) => {
  const { room, seat } = benchRoom();
  const bounds = new Box3(new Vector3(0.6, 0, -0.5), new Vector3(2, 0.5, 1.7));
  const bed = {
    ...seat,
    bounds,
    nodes: [block(6, [0.6, 0, -0.5], [2, 0.5, 1.7])],
    category: "床",
    position: new Vector3(1.3, 0.62, 1.5),
    approach: onFloor(0.25, 0.6),
    yaw: Math.PI / 2,
    quaternion: new Quaternion().setFromAxisAngle(new Vector3(1, 0, 0), -Math.PI / 2),
  };
  const anchors = { ...room.anchors, beds: [bed] };
  const { character, driver, until, walkTo } = startResident({ ...room, anchors });
  const mattress = bounds.clone().expandByScalar(-0.03);
  const lid = character.bones.LeftEyelid!.quaternion;
  const open = lid.clone();
  let hips: Vector3 | undefined;
  function isSound(): true {
    for (const name of JOINTS)
      expect(mattress.containsPoint(jointOf(character, name)), name).toBe(false);
    expect(jointOf(character, "Hips").distanceTo(hips ?? jointOf(character, "Hips"))).toBeLessThan(
      0.12,
    );
    hips = jointOf(character, "Hips");
    return true;
  }
  expect(driver.dispatch({ id: "sleep", anchor: bed, manual: true }).reason).toBeFalsy();
  until(({ phase }) => phase === "enter");
  let frames = 30 * seconds;
  until(() => isSound() && --frames <= 0);
  if (driver.state.phase === "contact") expect(lid.angleTo(open)).toBeGreaterThan(0.5);
  walkTo(onFloor(-1, 0));
  until(({ phase }) => isSound() && phase === "free");
  expect(lid.angleTo(open)).toBeLessThan(0.05);
});
