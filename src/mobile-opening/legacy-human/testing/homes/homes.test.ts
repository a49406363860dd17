/*
 * Visits generated homes with both engines and then tests the judge that decides what counts as a
 * fault. The visits expect no finding with a `fault`; refusals alone do not fail them. The judge
 * is tried on made-up positions in one home and on single pieces in others, since the visits are
 * worth no more than its verdicts. Homes are named by seed, so a change in the order of random
 * draws in the generator can move or remove the pieces that the later tests look up.
 */
import { Vector3 } from "three";
import { expect, test } from "vitest";
import {
  PRESCRIBED,
  visitHome as visitAdaptively,
} from "../../../presence/engines/adaptive/testing/visit-home.ts";
import { createActor } from "../test-resident.ts";
import { makeHome } from "./home.ts";
import { createJudge } from "./judge/judge.ts";
import type { BedTruth } from "./piece.ts";
import { visitHome } from "./visit.ts";

/** `npm run homes` visits as many as one has time for, and others each time. */
const SEEDS = [12, 40, 60, 67];

test.each(SEEDS)("nothing goes wrong in odd home %i", async (seed) => {
  const findings = await visitHome(seed, ["beds", "seats", "plants"]);
  expect(findings.filter(({ fault }) => fault)).toEqual([]);
  // An empty list would pass the check above, so this makes sure that the visit looked at
  // something.
  expect(findings.length).toBeGreaterThan(1);
});

test("nothing goes wrong in an odd home with the adaptive engine", async () => {
  const { findings } = await visitAdaptively(12, [], "same level");
  expect(findings.filter(({ fault }) => fault)).toEqual([]);
});

test("the judge minds who stands on the ceiling, in the bed or in the garden", () => {
  const home = makeHome(3);
  const judge = createJudge(home);
  const bed = home.pieces.find(({ truth }) => truth?.kind === "bed")!;
  const truth = bed.truth as BedTruth;
  // The mattress is kept in the bed's own frame; `place` brings its centre into the home, and
  // `setY(0)` puts the actor's feet at floor height inside the bed.
  const inBed = truth.mattress.getCenter(new Vector3()).applyMatrix4(bed.place).setY(0);
  const free = judge.floor.reach(new Vector3(1.2, 0, 1.5), 0.3)[0];
  const faultAt = (place: Vector3) => judge.stands(createActor(place), place);
  // The control: the same judge has to accept a free spot, or the faults below would prove
  // nothing.
  expect(faultAt(free)).toBeUndefined();
  expect(faultAt(free.clone().setY(2.6))).toBe("stands 260 cm above the floor");
  expect(faultAt(inBed)).toMatch(`in ${bed.form}`);
  expect(faultAt(new Vector3(-1, 0, 1))).toBe("stands outside the house");
  // Being at the bed is not enough: an actor at floor height within it has to be refused as lying
  // there.
  expect(judge.lies(createActor(inBed), bed, truth)).toBeDefined();
});

// An `excuse` of undefined means that the judge finds no reason for a refusal, so an engine that
// refuses there is at fault. `from` is where the way to the piece starts, with a common default.
test.each([
  { seed: 100, form: "dining chair", excuse: undefined },
  { seed: 100, form: "chair pushed in", excuse: "no room for a body" },
  { seed: 101, form: "double without a headboard", excuse: "no raised head end" },
  { seed: 101, form: "branches in a vase", excuse: "no way there" },
  { seed: 115, form: "many cushions", excuse: "cushions under the back" },
  { seed: 126, form: "iron bars", excuse: undefined },
  { seed: 134, form: "bed out of a cabinet", excuse: undefined },
  { seed: 6118, form: "round bed", excuse: "no way there", from: [4.1, 0, 1.7] as const },
  { seed: 6174, form: "boards at head and side", excuse: "no way there", from: [4, 0, 2] as const },
  { seed: 107, form: "bar stool with a back", excuse: undefined },
  { seed: 6021, form: "bar stool with a back", excuse: "too high to get down from" },
  { seed: 6038, form: "cactus", excuse: "no way there", from: [4, 0, 4] as const },
])(
  "the judge excuses a refusal in home $seed: $form, $excuse",
  ({ seed, form, excuse, from = [3.6, 0, 2.2] }) => {
    const home = makeHome(seed);
    // Takes the first piece of that form. If the seed no longer yields one, the test breaks here
    // and not in the judge.
    const piece = home.pieces.find((each) => each.form === form)!;
    expect(createJudge(home, PRESCRIBED).excuseFor(new Vector3(...from), piece)).toBe(excuse);
  },
);
