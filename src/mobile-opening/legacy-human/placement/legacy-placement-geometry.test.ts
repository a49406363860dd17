/*
 * Builds flat meshes with a known number of triangles and runs the wrapped prepare on them. The
 * cases cover when a worker is asked for, what the observer keeps of past preparations, and how a
 * wait tied to two signals ends. Worker factories are stubs, so only the decision to call them is
 * tested.
 */
import { Group, Mesh, PlaneGeometry } from "three";
import { expect, it, vi } from "vitest";
import { abortableDelay } from "../../../lib/abort.ts";
import { createGeometryQueries } from "../../geometry/presence-geometry-runtime.ts";
import {
  installLegacyPlacementGeometryWorker,
  observeLegacyPlacementGeometryPreparation,
  yieldLegacyPlacementPreparation,
} from "./legacy-placement-geometry.ts";

/**
 * A plane of count / 20 by 10 segments has two triangles a segment: 1500 gives 75 × 10 × 2. Counts
 * should therefore be multiples of 20.
 */
function sheets(...triangles: number[]) {
  const nodes = triangles.map((count) => new Mesh(new PlaneGeometry(1, 1, count / 20, 10)));
  const root = new Group().add(...nodes);
  return {
    root,
    geometry: createGeometryQueries([{ kind: "furniture", nodes, standable: false }]),
  };
}

// The sizes are added up: 3500 stays below the limit of 4096 and 4500 passes it. In the last two
// rows the caller's explicit wish beats the size.
it.each([
  [[1500, 2000], undefined, 0],
  [[1500, 3000], undefined, 1],
  [[20], true, 1],
  [[5000], false, 0],
])("indexes %o triangles (worker wanted: %s) with %i workers", async (sizes, useWorker, calls) => {
  const { root, geometry } = sheets(...sizes);
  const workerFactory = vi.fn(() => null);
  const remove = installLegacyPlacementGeometryWorker(geometry, { root, workerFactory });
  // Installing again for the same root must not wrap twice, so the first remover comes back.
  expect(installLegacyPlacementGeometryWorker(geometry, { root })).toBe(remove);
  await geometry.prepare({ useWorker, yieldControl() {} });
  expect(workerFactory).toHaveBeenCalledTimes(calls);
});

it("keeps the last eight preparations, and tells an abort from a failure", async () => {
  const { geometry } = sheets(20);
  const { snapshot } = observeLegacyPlacementGeometryPreparation(geometry);
  const onProgress = vi.fn();
  for (let call = 0; call < 8; call += 1) await geometry.prepare({ onProgress });
  await expect(geometry.prepare({ signal: AbortSignal.abort() })).rejects.toThrow();
  await expect(geometry.prepare({ meshKeys: ["none"] })).rejects.toThrow(RangeError);
  const { calls, recent } = snapshot();
  // Ten calls were made and eight rows are kept, so the oldest is number 3. Progress was passed
  // only to the eight calls that succeed.
  expect([calls, recent.length, onProgress.mock.calls.length]).toEqual([10, 8, 8]);
  expect(recent[0]).toMatchObject({ sequence: 3, triangles: 20, cooperativeSeen: true });
  expect(recent.slice(5).map(({ status }) => status)).toEqual(["complete", "aborted", "failed"]);
});

it.each([0, 1])("stops waiting when signal %i of two aborts", async (which) => {
  const owners = [new AbortController(), new AbortController()];
  // The delay is far longer than a test may run, so only an abort can end it.
  const wait = (signal?: AbortSignal | null) => abortableDelay(1e9, signal);
  const waiting = yieldLegacyPlacementPreparation(wait, owners[0].signal, owners[1].signal);
  owners[which].abort();
  await expect(waiting).rejects.toMatchObject({ name: "AbortError" });
  // The link goes one way: the other owner's signal must stay untouched.
  expect(owners[1 - which].signal.aborted).toBe(false);
});
