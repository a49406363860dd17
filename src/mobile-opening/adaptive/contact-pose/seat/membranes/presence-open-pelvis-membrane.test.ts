import { CylinderGeometry, Vector3 } from "three";
import { describe, expect, it } from "vitest";
import type { Triple } from "../../../../../lib/numbers.ts";
import {
  enumerateOriginalOpenPelvisMembranes,
  type MembraneSearch,
} from "./presence-open-pelvis-membrane.ts";

const NONE = { Left: 0, Right: 0, pelvis: 0, torso: 0, head: 0, other: 0 };

/** A left thigh, and a flap of two triangles `rear` metres behind it. Neither has an index. */
function search({
  rear = 0.15,
  hasThigh = true,
  hard = -1,
  ...rest
}: Partial<MembraneSearch> & { rear?: number; hasThigh?: boolean; hard?: number }) {
  const [a, b, c, d]: Triple[] = [
    [0.05, 0.88, -rear],
    [0.15, 0.88, -rear],
    [0.1, 0.78, -rear],
    [0.1, 0.95, -rear],
  ];
  const flap = [a, b, c, b, a, d].map((neutral) => ({
    neutral,
    weights: { ...NONE, Left: 0.4, pelvis: 0.6 },
  }));
  const { position } = new CylinderGeometry(0.07, 0.07, 0.4, 8, 4)
    .translate(0.1, 0.7, 0)
    .toNonIndexed().attributes;
  const thigh = Array.from({ length: hasThigh ? position.count : 0 }, (_, at) => ({
    neutral: new Vector3().fromBufferAttribute(position, at).toArray(),
    weights: { ...NONE, Left: 1 },
  }));
  const rows = [...flap, ...thigh].map((row, index) => ({
    ...row,
    index,
    hardOwnerWeight: Number(index === hard),
  }));
  const refusals: string[] = [];
  const found = enumerateOriginalOpenPelvisMembranes({
    rows,
    geometry: {},
    hip: new Vector3(0, 0.9, 0),
    joints: { Left: new Vector3(0.1, 0.9, 0) },
    knees: { Left: new Vector3(0.1, 0.5, 0) },
    hipSpan: 0.12,
    upper: 0.4,
    onDiagnostic: ({ reason, tip }) => tip === 2 && refusals.push(reason),
    ...rest,
  });
  return { found, refusals };
}

describe("open sheets behind the pelvis", () => {
  it("names a flap's vertices below the hips, those of its seam included", () => {
    const { found } = search({});
    expect([...found.keys()].sort()).toEqual([0, 1, 2, 3, 4]);
    expect(found.get(2)).toMatchObject({
      coreSide: "Left",
      attachmentReach: expect.closeTo(0.1),
      sourceCoreRadius: expect.closeTo(0.07),
      depthReach: expect.closeTo(0.08),
    });
  });

  it.each([
    [{ hasThigh: false }, ["no-independent-original-thigh-core"]],
    [{ rear: 0.065 }, ["within-original-core-envelope"]],
    [{ rear: 0.06 }, ["not-open-waist-attached-owner"]],
    [{ rear: 0 }, ["outside-finite-trailing-waist"]],
    [{ hard: 4 }, []],
    [{ protectedIndices: new Set([3]) }, []],
  ])("names none with %o", (scene, reasons) => {
    const { found, refusals } = search(scene);
    expect([found.size, refusals]).toEqual([0, reasons]);
  });
});
