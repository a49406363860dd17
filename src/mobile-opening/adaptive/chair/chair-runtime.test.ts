import { Box3 } from "three";
import { expect, test } from "vitest";
import type { AdaptiveRoom } from "../../room-model/presence-room.ts";
import { jointAt } from "../contact-pose/testing/sample-resident.ts";
import { CAFE_CHAIR16 } from "./chair-port.ts";
import {
  CHAIR_ACTOR_SCOPE,
  type ChairContext,
  type ChairRuntimeOptions,
  createChairRuntime,
  pureChairNight,
} from "./chair-runtime.ts";
import { openStudio, runUntil } from "./testing/loose-chair.ts";

const [NIGHT, DAY] = [CAFE_CHAIR16.state, "day_open_off"];

function runtimeIn(
  { context, character, motion, pacing }: Awaited<ReturnType<typeof openStudio>>,
  options: Partial<ChairRuntimeOptions> = {},
) {
  return createChairRuntime({
    getContext: () => context,
    getActor: () => ({ character, motion, modelSha256: CHAIR_ACTOR_SCOPE.modelSha256 }),
    room: pacing,
    ...options,
  });
}

test.each([
  [NIGHT, NIGHT, 0.5, true],
  [NIGHT, DAY, 0, true],
  [DAY, NIGHT, 1, true],
  [NIGHT, DAY, 0.5, false],
  [DAY, NIGHT, 0, false],
  [NIGHT, NIGHT, Number.NaN, false],
])("light from %s to %s at %d is pure night: %s", (from, to, mix, isPure) => {
  expect(pureChairNight({ lightingState: NIGHT, lightingSample: { from, to, mix } })).toBe(isPure);
});

test("pulls, sits on the pulled chair, and puts it back when day breaks", async () => {
  const studio = await openStudio();
  const views: (AdaptiveRoom | null)[] = [];
  const runtime = runtimeIn(studio, { onView: (view) => views.push(view) });
  const chair = studio.root.children.find(({ userData }) => userData.sourceInstance === 16)!;
  const box = () => new Box3().setFromObject(chair);
  const home = box();
  const isIdle = () => !runtime.snapshot().busy;

  expect(await runtime.pull()).toBe(true);
  await runUntil(runtime, isIdle);
  expect(runtime.snapshot()).toMatchObject({ phase: "complete", error: null });
  const [view] = views;
  const piece = view?.furniture.find(({ key }) => key === "16");
  expect(piece?.bounds.max.z).toBeCloseTo(home.max.z - 0.24, 3);
  expect(view?.anchors.seats.map(({ key }) => key)).toEqual(["1"]);

  studio.context.furnitureBusy = true;
  expect(await runtime.sit()).toBe(false);
  expect(runtime.snapshot().reason).toBe("chair-other-owner");
  studio.context.furnitureBusy = false;
  expect([runtime.validate(), runtime.snapshot().reason]).toEqual([true, null]);

  expect(await runtime.sit()).toBe(true);
  await runUntil(runtime, ({ phase }) => phase === "sit-contact");
  expect(box().containsPoint(jointAt(studio.character, "Hips"))).toBe(true);
  runtime.cancel();
  await runUntil(runtime, isIdle);
  expect(runtime.snapshot().phase).toBe("complete");

  studio.context.lightingState = DAY;
  expect(runtime.validate()).toBe(false);
  expect([box(), views.at(-1)]).toEqual([home, null]);
});

test("says why it refuses", async () => {
  const studio = await openStudio({ loose: false });
  const { character, motion, context } = studio;
  const within = (changes: ChairContext) => ({ getContext: () => ({ ...context, ...changes }) });
  const refusals: [Partial<ChairRuntimeOptions>, string][] = [
    // The piece with the chair's key is a plant.
    [{}, "chair-source-revision-unavailable"],
    [within({ blocked: true }), "chair-context-blocked"],
    [within({ lightingState: DAY }), "chair-lighting-unsupported"],
    [{ hasPets: () => true }, "chair-pets-present"],
    [
      { getActor: () => ({ character, motion, modelSha256: "0" }) },
      "chair-actor-source-unverified",
    ],
  ];
  for (const [options, error] of refusals) {
    const runtime = runtimeIn(studio, options);
    expect(await runtime.pull()).toBe(false);
    expect(runtime.snapshot()).toMatchObject({ error, busy: false, message: expect.any(String) });
  }
});
