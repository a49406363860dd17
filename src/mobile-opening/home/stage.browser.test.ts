import { expect, onTestFinished, test, vi } from "vitest";
import type { Stage } from "./home.ts";
import { createStage } from "./stage.ts";

/** A model of as many triangles, each a mesh of its own. */
function modelOf(count: number): string {
  const none = [0, 0, 0];
  const each = <Row>(row: (at: number) => Row) => Array.from({ length: count }, (_, at) => row(at));
  return JSON.stringify({
    asset: { version: "2.0" },
    scenes: [{ nodes: each((at) => at) }],
    nodes: each((at) => ({ mesh: at })),
    meshes: each((at) => ({ name: `part-${at}`, primitives: [{ attributes: { POSITION: at } }] })),
    accessors: each(() => ({ componentType: 5126, count: 3, type: "VEC3", min: none, max: none })),
  });
}

test("a room's model is parsed with pauses, and comes whole and in order", async () => {
  const stage: Partial<Stage> = {};
  createStage(stage as Stage, document.body);
  onTestFinished(() => stage.renderer?.dispose());
  // Each look at the clock finds two milliseconds gone.
  let now = 0;
  const clock = vi.spyOn(performance, "now").mockImplementation(() => (now += 2));
  onTestFinished(() => clock.mockRestore());
  const { scheduler } = globalThis as unknown as { scheduler: { yield(): Promise<void> } };
  const pauses = vi.spyOn(scheduler, "yield");
  const { scene } = await stage.loader!.parseAsync(modelOf(40), "");
  expect(pauses.mock.calls.length).toBeGreaterThan(5);
  expect(scene.children.map(({ name }) => name)).toEqual(
    Array.from({ length: 40 }, (_, at) => `part-${at}`),
  );
});

test("a GPU that refuses the first context is asked again", () => {
  const ask = vi.spyOn(HTMLCanvasElement.prototype, "getContext").mockReturnValueOnce(null);
  onTestFinished(() => ask.mockRestore());
  const stage: Partial<Stage> = {};
  createStage(stage as Stage, document.body);
  onTestFinished(() => stage.renderer?.dispose());
  expect(stage.loader).toBeDefined();
});
