import { Box3, Vector3 } from "three";
import { describe, expect, it, vi } from "vitest";
import { openForeignPerson } from "../../../../../sample-world/testing/foreign-person.ts";
import { Character } from "../../../../lib/game/character/character.ts";
import { SIDES } from "../../../../lib/game/character/character-rig.ts";
import { createPresenceReach } from "../../../body/pose/presence-reach.ts";
import { yawRotation } from "../../../body/standing.ts";
import { createFurnitureContactSurface } from "../../../body/surfaces/furniture-contact-surface.ts";
import { pieceGeometry } from "../../../body/surfaces/piece-geometry.ts";
import { block } from "../../../room-model/testing/box-room.ts";
import type { ContactAnchor } from "../anchors.ts";
import type { ContactFrame } from "../motion-frame.ts";
import { FRAME, jointAt, poseOf, sampleCharacter } from "../testing/sample-resident.ts";
import { posedVertices } from "../testing/slow-check.ts";
import { HEAD_MARGIN, type HeadFit, NO_BED_WORK, searchAngle } from "./head-angle.ts";
import { measureHeadSupport } from "./head-samples.ts";
import { createAdaptiveFurnitureContact } from "./presence-adaptive-contact.ts";
import { createPresenceSurfaceHandContact } from "./presence-surface-hand-contact.ts";

function surfaceOf(...corners: [Parameters<typeof block>[1], Parameters<typeof block>[2]]) {
  const nodes = [block(1, ...corners)];
  return createFurnitureContactSurface({ key: "1", nodes }, pieceGeometry(nodes))!;
}

/** Somebody who stands at a counter, whose edge is `edge` metres ahead. */
async function atCounter(edge: number, top = 1.05) {
  const character = await sampleCharacter();
  const contact = createAdaptiveFurnitureContact(character, createPresenceReach(character));
  const anchor = {
    key: "3",
    deskSurface: surfaceOf([-0.6, top - 0.03, edge], [0.6, top, edge + 0.6]),
  } as ContactAnchor;
  function play(frames: number, frame: Partial<ContactFrame> = {}) {
    for (let played = 0; played < frames; played += 1) {
      contact.restore();
      contact.apply({ id: "relax", anchor, dt: FRAME, transition: null, walking: false, ...frame });
    }
    return contact.diagnostic;
  }
  return { character, contact, play };
}

describe("hands on a desk", () => {
  it("lays both palms flat on it, and takes them off again", async () => {
    const { character, contact, play } = await atCounter(0.18);
    const before = poseOf(character);
    expect(play(30)).toMatchObject({ status: "contact", lean: 0, overlayApplied: true });
    for (const side of SIDES) {
      const palm = posedVertices(character).filter(({ bone }) => bone.startsWith(`${side}Hand`));
      const gaps = palm.map(({ at }) => at.y - 1.05);
      expect(Math.min(...gaps)).toBeGreaterThan(0);
      expect(Math.min(...gaps)).toBeLessThan(0.012);
      expect(Math.max(...gaps)).toBeLessThan(0.065);
    }
    contact.restore();
    expect(poseOf(character)).toEqual(before);
  });

  it("leans towards one that is just out of reach, a little every frame", async () => {
    const { play } = await atCounter(0.38);
    expect(play(1)).toMatchObject({ status: "settling", lean: expect.closeTo(1.2 * FRAME) });
    expect(play(30)).toMatchObject({ status: "contact" });
  });

  it.each([
    [0.7, 1.05, "missing-hand-footprint-support"],
    [0.55, 0.6, "arm-envelope-exceeded"],
  ])("refuses one %f m ahead and %f m high, and leaves the pose", async (edge, top, reason) => {
    const { character, play } = await atCounter(edge, top);
    const before = poseOf(character);
    expect(play(1)).toMatchObject({ reason, actionUnsupported: true, overlayApplied: false });
    expect(poseOf(character)).toEqual(before);
  });

  it("waits for the way in, and knows when the body isn't the one it measured", async () => {
    const { character, play } = await atCounter(0.18);
    expect(play(1, { transition: { entering: true, progress: 0.3 } })).toBeNull();
    character.root.scale.setScalar(1.01);
    expect(play(1)?.reason).toBe("contact-identity-invalidated");
  });

  it("measures the same hands whichever way the actor faces", async () => {
    const { character, contact } = await atCounter(0.18);
    character.root.quaternion.copy(yawRotation(2));
    const turned = createAdaptiveFurnitureContact(character, createPresenceReach(character));
    const { maxX, source } = contact.measurements.handFootprints.Left!;
    expect(source).toBe("weighted-hand-envelope");
    expect(turned.measurements.handFootprints.Left?.maxX).toBeCloseTo(maxX, 5);
  });
});

it("lifts a hand out of the furniture that it hangs into, and leaves the other", async () => {
  const character = await sampleCharacter();
  const hands = createPresenceSurfaceHandContact(character, createPresenceReach(character));
  const [left, right] = SIDES.map((side) => jointAt(character, `${side}Hand`));
  const top = left.y - 0.08;
  const seatSurface = surfaceOf([0.12, 0, -0.4], [0.8, top, 0.4]);
  expect(hands.apply({ seatSurface } as ContactAnchor).status).toBe("posed");
  const hand = posedVertices(character).filter(({ bone }) => bone.startsWith("LeftHand"));
  expect(Math.min(...hand.map(({ at }) => at.y))).toBeGreaterThan(top - 0.008);
  expect(jointAt(character, "RightHand")).toEqual(right);
});

it("lays the head on a pillow, not into the air behind its edge", () => {
  const bend = (angle: number): HeadFit => {
    const minGap = angle < -0.1 ? 0.15 : 0.5 * (angle - 0.2);
    return { angle, lift: 0, hits: 20, minGap };
  };
  const search = { height: 1.7, dt: FRAME, work: { ...NO_BED_WORK }, bend, liftPelvis: vi.fn() };
  expect(searchAngle(search, 0).minGap).toBeCloseTo(HEAD_MARGIN, 3);
});

it("finds the head of a person whose bones are in centimetres", async () => {
  const [own, foreign] = await Promise.all(
    [1, 0.01].map(async (unit) => {
      const { gltf } = await openForeignPerson({ unit });
      const places = measureHeadSupport(new Character(gltf, true)).map(({ local }) => local);
      return new Box3().setFromPoints(places).getSize(new Vector3());
    }),
  );
  expect(own.y).toBeGreaterThan(0.1);
  expect(foreign.distanceTo(own)).toBeLessThan(1e-4);
});
