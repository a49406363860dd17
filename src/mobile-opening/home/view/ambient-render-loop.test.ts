import { expect, test } from "vitest";
import { createAmbientRenderLoop, type RenderRate } from "./ambient-render-loop.ts";

/** A display whose frames the test shows by hand; every frame's producer asks for the next one. */
function display({ continuous = false } = {}) {
  const state = { active: true, hidden: false, fps: 60 };
  const drawn: number[] = [];
  const reports: RenderRate[] = [];
  let ticks: ((now: number) => void)[] = [];
  let now = 0;
  const loop = createAmbientRenderLoop({
    render: () => {
      drawn.push(now);
      if (continuous) loop.draw();
    },
    active: () => state.active,
    hidden: () => state.hidden,
    getFps: () => state.fps,
    request: (callback) => ticks.push(callback),
    cancel: () => {
      ticks = [];
    },
    onReport: (rate) => reports.push(rate),
  });
  const frame = (at: number) => {
    now = at;
    for (const run of ticks.splice(0)) run(at);
  };
  return { state, drawn, reports, loop, frame, waiting: () => ticks.length > 0 };
}

test("requests are absorbed by the pending frame, and nothing is drawn without one", () => {
  const { loop, drawn, frame, waiting } = display();
  loop.draw();
  loop.draw();
  frame(0);
  frame(17);
  expect(drawn).toEqual([0]);
  expect(waiting()).toBe(false);
});

test("a fast display is sampled evenly, and a new rate takes effect at once", () => {
  const { loop, drawn, frame, state } = display({ continuous: true });
  loop.draw();
  for (let i = 0; i < 7; i++) frame((i * 1000) / 144);
  expect(drawn.map((at) => Math.round((at * 144) / 1000))).toEqual([0, 3, 5]);
  state.fps = 30;
  for (let i = 7; i < 18; i++) frame((i * 1000) / 144);
  expect(drawn.slice(3).map((at) => Math.round((at * 144) / 1000))).toEqual([7, 12, 17]);
});

test("after a pause the next frame comes at once, without a burst", () => {
  const { loop, drawn, frame } = display({ continuous: true });
  loop.draw();
  frame(0);
  for (const at of [2000, 2008, 2017]) frame(at);
  expect(drawn).toEqual([0, 2000, 2017]);
});

test("a covered or hidden page drops the request", () => {
  const { loop, drawn, frame, state, waiting } = display();
  loop.draw();
  state.active = false;
  frame(0);
  expect(waiting()).toBe(false);
  state.active = true;
  loop.draw();
  state.hidden = true;
  loop.draw();
  expect(waiting()).toBe(false);
  state.hidden = false;
  loop.draw();
  state.hidden = true;
  frame(17);
  expect(drawn).toEqual([]);
});

test("sixty intervals make one report; a reset forgets the started sample", () => {
  const { loop, frame, reports } = display({ continuous: true });
  loop.draw();
  for (let i = 0; i < 40; i++) frame(i * 20);
  loop.reset();
  loop.draw();
  for (let i = 0; i < 60; i++) frame(2000 + i * 20);
  expect(reports).toEqual([]);
  frame(3240);
  expect(reports).toMatchObject([{ p95Ms: 20 }]);
  expect(reports[0]!.fps).toBeCloseTo(60_000 / (59 * 20 + 60));
  for (let i = 1; i <= 60; i++) frame(3240 + i * 20);
  expect(reports.length).toBe(2);
});
