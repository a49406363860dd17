import { Object3D, Vector3 } from "three";
import { expect, test } from "vitest";
import { createPresenceLoadingDiagnostics } from "./presence-loading-diagnostics.ts";
import { createPublishedRouteInputDiagnostics } from "./published-route-input-diagnostics.ts";

const viewportAt = (search: string) =>
  ({ dataset: {}, ownerDocument: { defaultView: { location: { search } } } }) as HTMLElement;

test("the loading trace keeps known stages under the owner that began them, and sums the yields", () => {
  expect(createPresenceLoadingDiagnostics({ viewport: viewportAt("?other") })).toBeUndefined();
  const viewport = viewportAt("?presenceTasks");
  const owner = { generation: 1 };
  const getOwner = () => owner;
  const emit = createPresenceLoadingDiagnostics({ viewport, getOwner, limit: 2 })!.observer(
    "human",
  );
  const finish = emit.begin("resource-wait");
  emit({ stage: "unheard-of", edge: "sample" });
  for (const wallMs of [2, 5])
    emit({ stage: "preparation-yield", edge: "end", wallMs, outcome: "ready" });
  owner.generation = 2;
  finish("ready", { bytes: 9, url: "https://private.example" });
  finish("failed");
  emit.sample("gpu-warmup");

  const json = viewport.dataset.presenceLoadingStages!;
  expect(json).not.toContain("private");
  expect(JSON.parse(json)).toMatchObject({
    droppedEvents: 1,
    yieldAggregates: [{ count: 2, totalWallMs: 7, maxWallMs: 5, ready: 2 }],
    events: [
      { edge: "end", generation: 1, ownerChanged: true, outcome: "ready", bytes: 9 },
      { stage: "gpu-warmup", generation: 2 },
    ],
  });
});

test("route inputs are sampled in the background, always under a tap, and pass through unchanged", () => {
  const viewport = viewportAt("");
  const root = new Object3D();
  new Object3D().add(root).scale.setScalar(2);
  const inputs = createPublishedRouteInputDiagnostics({
    enabled: true,
    viewport,
    getCharacter: () => ({ root, height: 1.66, disposed: false }),
    getPetStatus: () => ({}),
    now: () => 0,
  });
  const rows = Array.from({ length: 40 }, () => ({ position: new Vector3() }));
  const read = inputs.wrap(() => rows);
  expect([read(), read()]).toEqual([rows, rows]);
  const pending = new Error("pet-placement-pending");
  const failing = inputs.wrap(() => {
    throw pending;
  });
  expect(() => inputs.run("ground-dispatch", 7, failing)).toThrow(pending);

  expect(JSON.parse(viewport.dataset.presenceRouteInputs!)).toMatchObject({
    providerCalls: 3,
    samples: [
      { call: 1, occupants: { truncated: 8 }, actor: { worldScale: [2, 2, 2] } },
      { call: 3, scope: "ground-dispatch", tapSequence: 7, errorCategory: pending.message },
    ],
  });
  expect(root.matrixWorld.getMaxScaleOnAxis()).toBe(1);
});
