import { Mesh, TorusKnotGeometry } from "three";
import { expect, test } from "vitest";
import { finish } from "../../lib/steps.ts";
import { geometryIndexBuild } from "./indexing/geometry-index-build.ts";
import { buildGeometryIndexInWorker } from "./indexing/geometry-worker-request.ts";
import { preparationBudget, runWithin } from "./indexing/preparation-budget.ts";
import { copyIndexInput } from "./indexing/triangle-index.ts";
import { createPresenceGeometryWorker } from "./presence-geometry-worker.ts";

test("an index has the same bytes from the worker, in slices and at once", async () => {
  const mesh = new Mesh(new TorusKnotGeometry(2, 0.6, 400, 60));
  mesh.rotation.set(1, 2, 3);
  mesh.updateMatrixWorld();
  const copy = () => finish(copyIndexInput(mesh, mesh.matrixWorld, true));
  const budget = preparationBudget({ budgetMs: 1 });
  const worker = createPresenceGeometryWorker()!;
  const atOnce = finish(geometryIndexBuild(copy()));
  const patient = { workerTimeoutMs: 60_000 };
  expect(await buildGeometryIndexInWorker(worker, copy(), patient, budget)).toEqual(atOnce);
  expect(await runWithin(geometryIndexBuild(copy()), budget)).toEqual(atOnce);
  worker.terminate();
});
