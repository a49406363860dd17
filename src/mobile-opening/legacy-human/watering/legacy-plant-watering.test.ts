import { readFileSync } from "node:fs";
import { type Mesh, Scene, Vector3 } from "three";
import { expect, test, vi } from "vitest";
import { openSampleRoom } from "../../../../sample-world/testing/sample-room.ts";
import { CAN_FILE } from "../../body/plant-care/watering/can-model.ts";
import { wateringPropContacts } from "../../body/plant-care/watering/presence-watering-prop.ts";
import type { ActionAnchor } from "../../room-model/action-request.ts";
import { collectFurniture } from "../../room-model/room-furniture.ts";
import { createLegacyHumanMotion } from "../motion/legacy-human-motion.ts";
import type { MotionFrame } from "../motion/motion-types.ts";
import { createActor, FRAME, jointOf, onFloor } from "../testing/test-resident.ts";

const CAN = readFileSync(`public/${CAN_FILE}`);
const PLANTS = {
  fig: { room: "living", key: "5", station: onFloor(-2.08, -1.34), soil: [-2.2, 0.3, -1.72] },
  low: { room: "living", key: "17", station: onFloor(-1.96, 1.64), soil: [-2.3, 0.29, 1.72] },
  chest: { room: "bedroom", key: "19", station: onFloor(-1.65, 1.55), soil: [-2.08, 0.9, 1.72] },
} as const;

/** A resident at a plant's station, whose can is on its way. */
function atPlant(name: keyof typeof PLANTS = "low", answer = async () => new Response(CAN)) {
  const { room, key, station } = PLANTS[name];
  const { root } = openSampleRoom(room);
  const item = collectFurniture(root, []).find((piece) => piece.key === key)!;
  const anchor: ActionAnchor = { ...item, approach: station, yaw: 0 };
  const actor = createActor(station);
  const scene = new Scene().add(root, actor.root);
  const fetchResource = vi.fn(answer);
  let onChange = () => {};
  const loaded = new Promise<void>((resolve) => (onChange = resolve));
  const motion = createLegacyHumanMotion(actor, {
    plantWatering: { roomRoot: root, fetchResource, onChange },
  });
  actor.root.quaternion.copy(motion.targetOrientation(anchor, "plant")!);
  const request = { id: "plant", anchor };
  let time = 0;

  function run(seconds: number, { dt = FRAME, ...more }: Partial<MotionFrame> = {}) {
    for (let frame = 0; frame < Math.max(1, Math.round(seconds / dt)); frame += 1) {
      motion.animate({ dt, time: (time += dt), id: "plant", anchor, request, ...more });
    }
    return motion.diagnostics.plantWatering!;
  }
  const can = () => scene.getObjectByName("legacy-watering-can")!;
  const water = () => scene.getObjectByName("presence-watering-stream")!;
  run(0);
  return { actor, anchor, motion, request, root, scene, fetchResource, loaded, run, can, water };
}

test.each(["fig", "low", "chest"] as const)(
  "%s: still soles, can in hand, water in the pot",
  async (name) => {
    const { actor, motion, request, loaded, run, can, water } = atPlant(name);
    const token = { sequence: 1, sessionId: "s", id: "plant", targetKey: PLANTS[name].key };
    motion.bindPlantWateringRequest(request, token);
    await loaded;
    const soles = () =>
      ["LeftFoot", "LeftToeBase", "RightFoot", "RightToeBase"].map((bone) => jointOf(actor, bone));
    const planted = soles();
    const phases = new Map<string, number>();
    let wet = 0;
    for (let frame = 1; frame <= 150; frame += 1) {
      const fact = run(FRAME);
      if (!phases.has(fact.phase)) phases.set(fact.phase, frame * FRAME);
      for (const [at, point] of soles().entries())
        expect(point.distanceTo(planted[at])).toBeLessThan(0.001);
      const handle = can().localToWorld(wateringPropContacts().grip);
      expect(handle.distanceTo(jointOf(actor, "RightHand"))).toBeLessThan(0.1);
      if (!fact.qualified) continue;
      const end = (water().children[0] as Mesh).getVertexPosition(197, new Vector3());
      const offset = end.sub(new Vector3(...PLANTS[name].soil));
      if (Math.abs(offset.y) < 0.03 && offset.length() < (name === "chest" ? 0.05 : 0.13))
        wet += FRAME;
    }
    expect(wet).toBeGreaterThan(1.4);
    expect([...phases.keys()]).toEqual(["prepare", "pour", "retract", "completed"]);
    expect(phases.get("pour")).toBeCloseTo(0.82, 1);
    const done = { phase: "completed", completed: true, reason: null, requestToken: token };
    expect(run(1)).toMatchObject({ ...done, targetKey: token.targetKey, streamVisible: false });
    motion.cancelPlantWatering("released");
    expect(motion.diagnostics.plantWatering).toMatchObject(done);
    expect(can().visible).toBe(false);
  },
);

test("half-second frames end a watering, except under reduced motion", async () => {
  const { loaded, run, anchor } = atPlant();
  await loaded;
  expect(run(6, { dt: 0.6, reducedMotion: true }).phase).toBe("completed");
  const request = { id: "plant", anchor };
  expect(run(0.5, { dt: 0.5, request })).toMatchObject({
    reason: "watering-time-discontinuity",
    contactSeconds: 0,
  });
  expect(run(5, { request }).phase).toBe("unavailable");
});

test("a plant that moves ends it", async () => {
  const { loaded, run, anchor, water } = atPlant();
  await loaded;
  expect(run(2).streamVisible).toBe(true);
  anchor.nodes[0].position.x += 0.001;
  expect(run(0)).toMatchObject({ phase: "unavailable", reason: "watering-target-changed" });
  expect(water().visible).toBe(false);
});

test("water that can't get there fails after seven seconds", async () => {
  const { actor, loaded, run } = atPlant();
  await loaded;
  actor.root.position.x += 1.2;
  expect(run(6.9)).toMatchObject({ phase: "pour", streamVisible: true, qualified: false });
  expect(run(1.2)).toMatchObject({
    phase: "failed",
    completed: false,
    reason: "water-contact-not-qualified",
  });
});

test("leaving at full pour tips the can back on the way", async () => {
  const { motion, loaded, run, can } = atPlant();
  await loaded;
  run(2);
  motion.cancelPlantWatering("request-replaced");
  expect(motion.diagnostics.plantWatering).toMatchObject({
    phase: "cancelled",
    reason: "request-replaced",
  });
  const tilts = [0, 0.5, 1].map((progress) => {
    run(0, { transition: { progress, entering: false } });
    return Math.asin(can().matrixWorld.elements[1] / (can().scale.x || 1));
  });
  expect(tilts).toEqual([1, 0.5, 0].map((tilt) => expect.closeTo(tilt, 3)));
});

test.each([
  ["prop-http-404", () => new Response(null, { status: 404 })],
  ["prop-source-hash-mismatch", () => new Response(CAN.subarray(1))],
])("%s is told for good, and nothing is poured", async (reason, answer) => {
  const { loaded, run, fetchResource, can } = atPlant("low", async () => answer());
  expect(run(1).reason).toBe("watering-prop-loading");
  await loaded;
  expect(run(3)).toMatchObject({ phase: "unavailable", reason });
  expect(fetchResource).toHaveBeenCalledOnce();
  expect(can()).toBeUndefined();
});

test("disposing takes can and water out of the scene", async () => {
  const { actor, motion, root, scene, loaded, run } = atPlant();
  await loaded;
  run(2);
  motion.dispose();
  expect(run(0).reason).toBe("watering-owner-retired");
  expect(scene.children).toEqual([root, actor.root]);
});
