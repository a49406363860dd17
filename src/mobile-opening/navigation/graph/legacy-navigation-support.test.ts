import { Vector3 } from "three";
import { expect, it } from "vitest";
import { block, boxRoom } from "../../room-model/testing/box-room.ts";
import { surveyRoom } from "../room-ground.ts";
import {
  inspectLegacyNavigationFloor,
  qualifyLegacyNavigationPoint,
} from "./legacy-navigation-support.ts";

/** A crack of 4 mm at x = 0, a hole beyond z = 1.5, and two platforms. */
const { root, bounds } = boxRoom(
  [block(1, [-1.9, 0, -1.9], [-1.1, 0.25, -1.1]), block(2, [1.1, 0, -1.9], [1.9, 0.29, -1.1])],
  {
    floors: [block(-1, [-2, -0.1, -2], [-0.002, 0, 2]), block(-1, [0.002, -0.1, -2], [2, 0, 1.2])],
  },
);
const { support } = surveyRoom(root, bounds, [], {});

it.each([
  [-1, 0, "direct-step", 0],
  [-1.5, -1.5, "direct-step", 0.25],
  [0, 0, "bounded-architecture-seam", 0],
  [1.5, -1.5, undefined, undefined],
  [-1.8, 0, undefined, undefined],
  [1, 1.6, undefined, undefined],
])("qualifies the sample at %d, %d as %s", (x, z, qualification, supportY) => {
  const sample = qualifyLegacyNavigationPoint(support, bounds, 0, x, z);
  expect(sample).toEqual(
    qualification
      ? expect.objectContaining({ qualification, supportY: expect.closeTo(supportY!) })
      : null,
  );
});

it.each<[number[], boolean, object]>([
  [[-1, 0.05, 0], false, { qualification: "direct-standing" }],
  [[-1, 0.1, 0], false, { reason: "legacy-root-body-or-height" }],
  [[-1, 0.1, 0], true, { status: "supported" }],
  [[-1, -0.04, 0], false, { reason: "legacy-root-no-floor" }],
  [[0, 0.006, 0], false, { qualification: "bounded-architecture-seam" }],
  [[1, 0.006, 1.6], true, { reason: "legacy-root-no-floor" }],
])("judges a root at %j, passing: %s", (point, traversal, verdict) => {
  const question = { floorY: 0, traversal };
  expect(inspectLegacyNavigationFloor(support, new Vector3(...point), question)).toMatchObject(
    verdict,
  );
});
