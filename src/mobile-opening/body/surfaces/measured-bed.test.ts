import { Box3, Group, type Mesh, Vector3 } from "three";
import { expect, test } from "vitest";
import { createRandom } from "../../../../sample-world/random.ts";
import { finish } from "../../geometry/presence-geometry-runtime.ts";
import { BED_FORMS } from "../../legacy-human/testing/homes/beds.ts";
import type { BedTruth } from "../../legacy-human/testing/homes/piece.ts";
import { block } from "../../room-model/testing/box-room.ts";
import { type BedQuestion, type MeasuredBed, measureBedSteps } from "./measured-bed.ts";

function measure(nodes: readonly Mesh[], yaw = 0, question?: BedQuestion) {
  const turned = new Group().add(...nodes).rotateY(yaw);
  const bounds = new Box3().setFromObject(turned, true);
  const bed = finish(measureBedSteps({ nodes, bounds }, question));
  if (!bed) return null;
  turned.worldToLocal(bed.centre);
  return { ...bed, head: bed.head.applyAxisAngle(new Vector3(0, 1, 0), -yaw) };
}

const FORMS = BED_FORMS.map((form, at) => [form(createRandom(at)).form, form] as const);

test.each(FORMS)("%s", (_, form) => {
  for (const [seed, yaw] of [0, 0.4, 0.8, 1.9, 3].entries()) {
    const { parts, truth } = form(createRandom(100 + seed));
    const { heads, mattress } = truth as BedTruth;
    const bed = measure(parts, yaw);
    expect(bed === null).toBe(heads.length === 0);
    if (!bed) continue;
    const { head, centre, surface } = bed;
    expect(Math.max(...heads.map((way) => way.dot(head)))).toBeGreaterThan(0.98);
    expect(mattress.distanceToPoint(centre)).toBeLessThan(0.03);
    expect(Math.abs(surface - mattress.max.y)).toBeLessThan(0.05);
  }
});

/** 2 by 2.1 metres, its head towards -z; the folded duvet lies at the foot end. */
const made = (things: Mesh[] = []) => [block(1, [-1, 0, -1.05], [1, 0.5, 1.05]), ...things];
const pillow = (x: number) => block(1, [x - 0.35, 0.45, -1], [x + 0.35, 0.6, -0.6]);
const duvet = block(1, [-1, 0.45, 0.5], [1, 0.58, 1.05]);
const headboard = block(1, [-1, 0, -1.1], [1, 0.9, -1.05]);

test("takes the nearer of two pillows, and the pillows' end rather than a folded duvet's", () => {
  const nodes = made([pillow(-0.5), pillow(0.5), duvet, headboard]);
  for (const side of [-1, 1]) {
    const bed = measure(nodes, 0, { near: new Vector3(3 * side, 0, 0) }) as MeasuredBed;
    expect(bed.head.z).toBeCloseTo(-1);
    expect(bed.centre.x).toBeCloseTo(0.5 * side, 0);
    expect(bed.isHeadTold).toBe(true);
  }
});

test("sees pillows on the bare mattress that rise no higher than the duvet beyond them", () => {
  const quilt = block(1, [-1, 0.45, -0.5], [1, 0.6, 1.05]);
  expect(measure(made([pillow(-0.5), pillow(0.5), quilt]))).toMatchObject({
    isHeadTold: true,
    head: { z: expect.closeTo(-1) },
  });
});

test("has no room for a body over the gap between two mattresses", () => {
  const base = block(1, [-1, 0, -1.05], [1, 0.3, 1.05]);
  const halves = [-1, 0.04].map((x) => block(1, [x, 0.3, -1.05], [x + 0.96, 0.5, 1.05]));
  const { fitsAt, head } = measure([base, ...halves]) as MeasuredBed;
  expect([0, 0.5].map((x) => fitsAt(new Vector3(x, 0.5, 0), head))).toEqual([false, true]);
});

test("takes the edge of a roof for no headboard", () => {
  const roof = block(1, [-1.1, 1.9, -1.05], [1, 1.95, 1.05]);
  const bed = measure(made([pillow(-0.5), pillow(0.5), roof]), 0.06);
  expect(bed).toMatchObject({ isHeadTold: true, head: { z: expect.closeTo(-1, 1) } });
});

test("finds no place in a bed that is too high, too small or bare", () => {
  expect(measure(made())).toMatchObject({ isHeadTold: false });
  expect(measure(made(), 0, { floorY: -1 })).toBeNull();
  expect(measure([block(1, [-0.4, 0, -0.6], [0.4, 0.5, 0.6])])).toBeNull();
  expect(measure([block(1, [-1, 0, -1], [1, 0.03, 1])])).toBeNull();
  expect(measure(made(), 0, { head: new Vector3(1, 0, 0) })).toMatchObject({ surface: 0.5 });
});
