/*
 * Runs the watering controllers frame by frame in sample rooms and checks what they report and
 * leave behind. atPlant poses a resident at a plant with the hand at the can's hold, and its run
 * feeds a controller frames from one clock that goes on across calls, so later steps of a test
 * depend on earlier ones. stationAmong instead builds a room from boxes and asks only where the
 * body would stand. Both rely on the approach hint that a controller made with motion puts on the
 * character.
 */
import { readFileSync } from "node:fs";
import { Box3, type Mesh, Scene, Vector3 } from "three";
import { describe, expect, test } from "vitest";
import { CATEGORY } from "../../../body/furniture-categories.ts";
import { CAN_FILE } from "../../../body/plant-care/watering/can-model.ts";
import {
  openAdaptiveBoxRoom,
  openAdaptiveRoom,
} from "../../../room-model/testing/adaptive-room.ts";
import { block } from "../../../room-model/testing/box-room.ts";
import { openResident } from "../testing/sample-resident.ts";
import { createPresenceWatering } from "./presence-watering.ts";
import type { WateringOptions, WateringUpdate } from "./watering/watering-types.ts";

/** At the living room's low plant, posed with the can's hold. */
async function atPlant(
  fetchResource = async () => new Response(readFileSync(`public/${CAN_FILE}`)),
) {
  const { room, context } = await openAdaptiveRoom("living");
  const { character, motion, play } = await openResident(room);
  const scene = new Scene().add(character.root);
  const options = {
    ...{ character, scene, fetchResource, enabled: true },
    ...{ roomRoot: context.root!, floorGeometry: room.actionGeometry, navigationGraph: room.graph },
  } satisfies WateringOptions;
  const qualified = createPresenceWatering({ ...options, motion });
  await qualified.prepare();
  const anchor = room.anchors.plants.find(({ key }) => key === "17")!;
  // wateringApproach exists here because the enabled controller above installed it; the preview
  // installs no such hint.
  character.root.position.copy(character.wateringApproach!(anchor)!);
  character.root.lookAt(anchor.bounds.getCenter(new Vector3()).setY(character.root.position.y));
  play({ id: "plant", anchor }, 20);
  // One token object serves for the frames of a test, since a visit goes on or is recognised as
  // done only for the identical token.
  const state = { id: "plant", phase: "contact", requestToken: {} };
  const frame = { state, anchor, contactDiagnostic: motion.contactDiagnostic };
  let time = 0;
  /** The last snapshot after so many seconds. */
  function run<Shot>(
    controller: { update(frame: WateringUpdate): Shot },
    seconds: number,
    changes: Partial<WateringUpdate> = {},
  ) {
    const { dt = 0.1 } = changes;
    // Two seconds at the default 0.1 make 20 frames. Changes are spread last, so a given time
    // replaces the clock's value in the frame while the shared clock still moves on.
    const shots = Array.from({ length: Math.round(seconds / dt) }, () =>
      controller.update({ ...frame, dt, time: (time += dt), ...changes }),
    );
    return shots.at(-1)!;
  }
  return { character, scene, options, qualified, anchor, run };
}

describe("the qualified controller", () => {
  test("starts anew after a pause, keeps what it completed, and leaves nothing behind", async () => {
    const { character, scene, qualified, run } = await atPlant();
    expect(run(qualified, 2).status).toBe("watering");
    qualified.clear("paused");
    expect(qualified.snapshot()).toMatchObject({
      propVisible: false,
      fact: { phase: "cancelled", reason: "paused" },
    });
    // The pause ended the visit, so the same request begins again with no water counted.
    expect(run(qualified, 0.1).fact).toMatchObject({ phase: "prepare", contactSeconds: 0 });
    expect(run(qualified, 6, { dt: 0.5, reducedMotion: true }).fact?.phase).toBe("completed");
    qualified.clear("paused");
    expect(qualified.snapshot().fact?.phase).toBe("completed");
    // The finished fact matches this token and plant, so the can is held again without a second
    // pour.
    expect(run(qualified, 2)).toMatchObject({ status: "holding", fact: { phase: "completed" } });
    qualified.dispose();
    expect(scene.children).toEqual([character.root]);
    expect(character.wateringApproach).toBeUndefined();
  });

  test("pours nothing from a hand that is elsewhere", async () => {
    const { character, qualified, run } = await atPlant();
    character.root.position.x += 0.15;
    const fact = { phase: "unavailable", reason: "body-contact-error", contactSeconds: 0 };
    expect(run(qualified, 3)).toMatchObject({ propVisible: false, fact });
  });

  test("tells of a can that never came", async () => {
    const { qualified, run } = await atPlant(async () => new Response(null, { status: 404 }));
    expect(run(qualified, 1).fact).toMatchObject({
      phase: "unavailable",
      reason: "prop-load-failed",
    });
  });
});

/** Where one stands to water a pot at this height among other things. */
async function stationAmong(things: Mesh[], from = 0) {
  const pot = block(1, [-0.15, from, -1.15], [0.15, from + 0.3, -0.85]);
  const { room, context } = await openAdaptiveBoxRoom([pot, ...things], {
    categories: { 1: CATEGORY.plant },
  });
  const { character, motion } = await openResident(room);
  const { actionGeometry: floorGeometry, graph: navigationGraph } = room;
  const options = { character, motion, floorGeometry, navigationGraph, enabled: true };
  // Made only for its side effect: given motion, it hangs the approach hint on the character.
  createPresenceWatering({ ...options, roomRoot: context.root!, scene: new Scene() });
  return character.wateringApproach!(room.anchors.plants[0]);
}

test.each([
  { where: "on a floor cushion", min: [-1, 0, -1.6], max: [1, 0.13, -0.6], gap: 0.1 },
  {
    where: "with the head in a shelf",
    min: [-0.27, 1.35, -1.27],
    max: [0.27, 1.5, -0.73],
    gap: 0.36,
  },
] as const)("nobody waters $where", async ({ min, max, gap }) => {
  const thing = block(2, [...min], [...max]);
  const station = (await stationAmong([thing]))!;
  // Setting the station to the box's lowest height leaves only the horizontal distance: a station
  // at z -0.3, in front of the cushion's edge at -0.6, would be 0.3 away.
  expect(new Box3().setFromObject(thing).distanceToPoint(station.setY(min[1]))).toBeGreaterThan(
    gap,
  );
});

test.each([
  { where: "on a platform", width: 2, depth: 2, y: 0.156 },
  { where: "on a low table", width: 0.6, depth: 0.4, y: 0.006 },
])("a plant $where is watered from where one stands", async ({ width, depth, y }) => {
  const carrier = block(2, [-width, 0, -1 - depth], [width, 0.15, depth - 1]);
  // toBeCloseTo allows 0.005 by default, enough to tell the platform's top at 0.15 from the floor:
  // one stands on the platform but beside the table.
  expect((await stationAmong([carrier], 0.15))?.y).toBeCloseTo(y);
});

test("the preview pours in its cycle, behind all its gates", async () => {
  const { options, anchor, run } = await atPlant();
  expect(run(createPresenceWatering(options), 0.1)).toMatchObject({
    status: "unavailable",
    propVisible: false,
  });
  const preview = createPresenceWatering({ ...options, unsafeGripPreview: true });
  expect(run(preview, 0.1).reason).toBe("prop-loading");
  await preview.settled;
  expect(run(preview, 0.1)).toMatchObject({ previewState: "holding", tilt: 0 });
  // The clock goes from 0.3 to 2.8, where the cycle is at full tilt.
  const pouring = run(preview, 2.5);
  expect(pouring).toMatchObject({
    status: "unqualified-preview",
    previewState: "watering",
    flow: 1,
  });
  expect(pouring.plantDisplacement).toBeGreaterThan(0.001);

  // A null reason marks a gate that stops the water but leaves the can in the hand.
  const gates: [Partial<WateringUpdate>, string | null][] = [
    [{ reducedMotion: true }, null],
    [{ state: { id: "plant", phase: "approach" } }, "approach"],
    [{ active: false }, "hidden"],
    [{ contactDiagnostic: { handError: 0.07, footError: 0 } }, "body-contact-error"],
    [{ contactDiagnostic: { handError: 0, footError: 0.03 } }, "body-contact-error"],
    [{ time: 1 }, "time-discontinuity"],
  ];
  for (const [changes, reason] of gates) {
    expect(run(preview, 0.1, changes)).toMatchObject({
      reason,
      streamVisible: false,
      propVisible: !reason,
    });
  }
  // Two frames are needed. The last gate set the preview's clock to 1, so the first frame here, at
  // 3.5, is refused as another jump and the second is shown.
  run(preview, 0.2);
  anchor.nodes[0].position.x += 0.001;
  anchor.nodes[0].updateMatrix();
  expect(run(preview, 0.1).reason).toBe("plant-replaced-or-moved");
  // The refused frame dropped the old measurements, so this one measures the plant where it now
  // is.
  expect(run(preview, 0.1).propVisible).toBe(true);
  preview.dispose();
  expect(run(preview, 0.1).status).toBe("disposed");
});
