import { Euler, Group, Quaternion, Raycaster, Vector3 } from "three";
import { describe, expect, test } from "vitest";
import { openSampleRoom } from "../../../../sample-world/testing/sample-room.ts";
import { skinnedMeshes } from "../../../lib/game/character/character-rig.ts";
import { updateWorld } from "../../../lib/game/character/rig-space.ts";
import type { ActionAnchor } from "../../room-model/action-request.ts";
import type { FurnitureItem, ResidentRoom } from "../../room-model/resident-room.ts";
import { collectFurniture } from "../../room-model/room-furniture.ts";
import { block } from "../../room-model/testing/box-room.ts";
import { createLegacyHumanMotion } from "../motion/legacy-human-motion.ts";
import type { PreparedPlacement } from "../motion/motion-types.ts";
import type { PlacementDiagnostics } from "../placement/placement-types.ts";
import { createActor, jointOf, onFloor, scriptedPointRoom } from "../testing/test-resident.ts";
import { createLegacyBedContactRetry } from "./legacy-bed-contact-retry.ts";
import {
  createLegacyBedHeadSupport,
  createLegacyBedSupport,
  raiseHead,
} from "./legacy-bed-support.ts";
import { bedOf, mattress } from "./test-beds.ts";

/** On the back, with the head towards −z. */
function lyingOn(bed: FurnitureItem, surface = 0.5) {
  const { x, z } = bed.bounds.getCenter(new Vector3());
  const quaternion = new Quaternion().setFromEuler(new Euler(-Math.PI / 2, 0, 0));
  const position = new Vector3(x, surface + 0.13, z + 0.83);
  return {
    ...bed,
    approach: onFloor(1, 0),
    yaw: 0,
    surface,
    quaternion,
    position,
  } satisfies ActionAnchor;
}

test("on the sample bed the back touches the duvet, though the pillows stand high", () => {
  const bed = lyingOn(
    collectFurniture(openSampleRoom("bedroom").root, []).find(({ key }) => key === "1")!,
    0.46,
  );
  const actor = createActor();
  const fit = createLegacyBedSupport(actor).fit(bed, bed.position)!;
  actor.root.position.copy(fit.position);
  actor.root.quaternion.copy(bed.quaternion);
  updateWorld(actor.root);
  const firstHit = (from: Vector3, up: number, meshes: typeof bed.nodes) =>
    new Raycaster(from, new Vector3(0, up, 0)).intersectObjects(meshes)[0].point.y;
  for (const bone of ["Hips", "Spine2"]) {
    const joint = jointOf(actor, bone);
    const back = firstHit(joint.clone().setY(0), 1, skinnedMeshes(actor.root));
    expect(Math.abs(back - firstHit(joint, -1, bed.nodes))).toBeLessThan(0.03);
  }
  expect(actor.root.position.z).toBeLessThan(bed.bounds.max.z);
  raiseHead(actor, fit.headBend!);
  const gaps = [0.06, 0.1, 0.14].map((along) => {
    const inHead = jointOf(actor, "Head").add(new Vector3(0, 0, -along));
    const skin = firstHit(inHead.clone().setY(0), 1, skinnedMeshes(actor.root));
    return skin - firstHit(inHead.setY(2), -1, bed.nodes);
  });
  expect(Math.abs(Math.min(...gaps)), "the head is on the pillow").toBeLessThan(0.06);
});

test("legs over the edge need a partial fit, or that of head and torso; a changed skin gets none", () => {
  const short = lyingOn(bedOf([mattress()]).bed);
  short.nodes = [block(1, [-0.7, 0, -1], [0.7, 0.5, 0.25])];
  const actor = createActor();
  const support = createLegacyBedSupport(actor);
  const headSupport = createLegacyBedHeadSupport(actor);
  expect(support.fit(short, short.position)).toBeNull();
  expect(support.fit(short, short.position, { allowPartial: true })?.correctionY).toBeLessThan(0);
  expect(headSupport.fit(short, short.position)).not.toBeNull();
  actor.rest.get(actor.bones.Spine!)!.position.y += 0.01;
  expect(support.fit(short, short.position, { allowPartial: true })).toBeNull();
  expect(headSupport.fit(short, short.position)).toBeNull();
});

describe("the contact retry", () => {
  /** Settles on a bed whose room objects to the pose and proposes the lift. */
  function settleOnBed({
    parent = new Group(),
    isListed = true,
    objects = true,
    opens = true,
  } = {}) {
    const anchor = lyingOn(bedOf([mattress()]).bed);
    const character = createActor();
    parent.add(character.root);
    const notes: Partial<PlacementDiagnostics> = { lastBedPlacement: { key: "1", correctionY: 0 } };
    const proposal = {
      status: "ready",
      kind: "owned-bed-core-local-contact",
      offsetY: 0.03,
      key: "1",
    };
    const room = {
      ...scriptedPointRoom(false, () => objects),
      placementOnly: true,
      movementPolicy: "placement",
      anchors: { beds: isListed ? [anchor] : [] },
      diagnostics: notes,
      prepareBedContactRetry: () => ({ ...proposal, bodySegment: ["Hips", "Spine"] }),
    } as unknown as ResidentRoom;
    const retry = createLegacyBedContactRetry({
      character,
      room,
      motion: createLegacyHumanMotion(character),
    });
    const restore = opens ? retry.motion.checkpoint() : () => {};
    const placement = retry.motion.preparePlacement(anchor, "sleep") as PreparedPlacement;
    character.root.position.copy(placement.position);
    const result = retry.motion.settle({ id: "sleep", anchor, placement });
    const lift = character.root.position.y - placement.position.y;
    return { anchor, character, notes, retry, restore, result, lift };
  }

  test("lifts once, and commits when the director holds that bed", () => {
    const { anchor, notes, retry, result, lift } = settleOnBed();
    expect(lift).toBeCloseTo(0.03, 9);
    expect(result).toMatchObject({ placement: { bedPlacement: { contactOffsetY: 0.03 } } });
    expect(retry.motion.soundFrame.mode).toBe("sleep:1");
    const other = { ...anchor };
    retry.finish({ anchor: other, current: { id: "sleep", anchor: other } });
    expect(retry.diagnostics.last?.status).toBe("pending-final-contact");
    for (const _ of [1, 2]) retry.finish({ anchor, current: { id: "sleep", anchor } });
    expect(retry.diagnostics).toMatchObject({ attempts: 1, applied: 1 });
    expect(notes.lastBedContactRetry).toMatchObject({ status: "contact", appliedOffsetY: 0.03 });
    retry.motion.settle({ id: "sleep", anchor, ...result });
    expect(retry.diagnostics.attempts).toBe(1);
  });

  test("is rolled back with its transaction", () => {
    const { character, notes, restore } = settleOnBed();
    expect(notes.lastBedPlacement).toHaveProperty("contactOffsetY", 0.03);
    restore();
    expect(character.root.position).toEqual(onFloor(0, 0));
    expect(notes.lastBedPlacement).toEqual({ key: "1", correctionY: 0 });
    expect(notes.lastBedContactRetry).toMatchObject({ status: "rolled-back", appliedOffsetY: 0 });
  });

  const doubled = new Group();
  doubled.scale.y = 2;
  test.each([
    ["a parent of double height", { parent: doubled }, 0.015],
    ["a leaning parent", { parent: new Group().rotateZ(0.001) }, 0],
    ["a variant", { isListed: false }, 0],
    ["a pose that is accepted", { objects: false }, 0],
    ["no transaction", { opens: false }, 0],
  ])("%s", (_, options, lift) => {
    expect(settleOnBed(options)).toMatchObject({
      lift: expect.closeTo(lift, 9),
      result: { status: "supported" },
    });
  });
});
