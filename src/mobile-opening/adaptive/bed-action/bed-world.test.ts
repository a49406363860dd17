import { Box3, BoxGeometry, Group, Mesh, Vector3 } from "three";
import { describe, expect, test } from "vitest";
import { finish } from "../../geometry/presence-geometry-runtime.ts";
import { createBedWorldFromSnapshot } from "./bed-world.ts";
import { runBedPreparation } from "./preparation.ts";
import { realBedObjects } from "./real-bed.ts";
import type { VertexTest } from "./skin-sampler.ts";
import { bedGeometryHash } from "./track.ts";
import {
  type BedSnapshotMesh,
  type BedWorldSource,
  createBedWorldSnapshotSteps,
  type SnapshotProgress,
} from "./world-snapshot.ts";

/** A box in the middle of the room, as wide as it is deep. */
function slab(bottom: number, top: number, side: number, sourceInstance: number): Mesh {
  const mesh = new Mesh(new BoxGeometry(side, top - bottom, side));
  mesh.position.y = (bottom + top) / 2;
  mesh.userData = { source_instance: sourceInstance };
  return mesh;
}

function openRoom(change: Partial<BedWorldSource> = {}) {
  const [floor, bed] = [slab(-0.1, 0, 6, -1), slab(0.1, 0.5, 2, 0)];
  const scene = new Group().add(floor, bed);
  const source: BedWorldSource = {
    objects: realBedObjects(scene),
    bedId: "room-0",
    revision: "r1",
    region: new Box3(new Vector3(-2, -0.2, -2), new Vector3(2, 3, 2)),
    from: new Vector3(0, 0, 1.5),
    to: new Vector3(0, 0.5, 0),
    kneeCentre: new Vector3(0, 0.5, -0.3),
    yaw: Math.PI,
    floorY: 0,
    ...change,
  };
  return { scene, floor, bed, source, copy: () => finish(createBedWorldSnapshotSteps(source)) };
}

/** A body that is one point. */
const bodyAt = (...point: [number, number, number]) => ({
  skin: {
    everyVertex: (test: VertexTest) => ({
      clear: test(new Vector3(...point), new Mesh() as never, 0),
      visited: 1,
    }),
  },
});

test("objects are named after what their meshes belong to", () => {
  const scene = new Group().add(slab(0, 1, 1, -3), slab(0, 1, 1, 1.5), new Mesh());
  expect(realBedObjects(scene).map(({ id, kind, standable }) => [id, kind, standable])).toEqual([
    ["room--3", "architecture", true],
    ["room-1.5", "furniture", false],
  ]);
});

describe("a copied bed", () => {
  test("answers as the room would, in a worker too", () => {
    const { snapshot, transferables } = openRoom().copy();
    const world = createBedWorldFromSnapshot(
      structuredClone(snapshot, { transfer: transferables }),
    );
    expect(world.surface.sample(0.3, 0.2)).toMatchObject({ y: expect.closeTo(0.5), id: "room-0" });
    expect(world.surface.sample(1.5, 0)).toBeNull();
    expect(world.world.supportAt(new Vector3(0, 0.5, 0))).toMatchObject({ id: "room-0" });
    expect(world.world.supportAt(new Vector3(0.9, 0.5, 0))).toBeNull();
    expect(world.world.supportEvidence()?.samples.at(-1)?.hit).toBeNull();
  });

  test("lets a body lie on it, not in it or under the floor", () => {
    const world = createBedWorldFromSnapshot(openRoom().copy().snapshot);
    const isClear = (...point: [number, number, number]) => world.poseClear(null, bodyAt(...point));
    expect([isClear(0.1, 0.6, 0.2), isClear(0.1, 0.499, 0.2)]).toEqual([true, true]);
    expect(isClear(0.1, 0.3, 0.2)).toBe(false);
    expect(world.lastCollision?.environment).toMatchObject({ id: "room-0" });
    expect([isClear(1.5, -0.001, 0), isClear(1.5, -0.15, 0), isClear(3, 1, 0)]).toEqual([
      true,
      false,
      false,
    ]);
    world.invalidate();
    expect([isClear(0.1, 0.6, 0.2), world.surface.sample(0, 0)]).toEqual([false, null]);
  });

  test("remembers its latest samples, those without a surface too", () => {
    const { snapshot } = openRoom().copy();
    const world = createBedWorldFromSnapshot(snapshot, { surfaceCacheEntries: 2 });
    for (const x of [0, 5, 5, 0.1, 0]) world.surface.sample(x, 0);
    const counts = { requests: 5, hits: 1, misses: 4, evictions: 2, entries: 2, limit: 2 };
    expect(world.queryMetrics).toEqual(counts);
  });

  test("is out of date once the room changes, but known by its triangles", async () => {
    const { bed, copy } = openRoom();
    const { snapshot, isCurrent } = copy();
    expect(isCurrent()).toBe(true);
    bed.position.x = 1e-9;
    expect(isCurrent()).toBe(false);
    const again = openRoom({ revision: "r2" }).copy().snapshot;
    expect(again.signature).not.toBe(snapshot.signature);
    expect(await bedGeometryHash(again)).toBe(await bedGeometryHash(snapshot));
    expect(await bedGeometryHash(copy().snapshot)).not.toBe(await bedGeometryHash(snapshot));
  });

  test("is out of date if the room changed while it was copied", () => {
    const { floor, source } = openRoom();
    const steps = createBedWorldSnapshotSteps(source);
    while ((steps.next().value as SnapshotProgress).stage !== "snapshot-indices");
    floor.geometry.translate(0, 0.1, 0);
    expect(finish(steps).isCurrent()).toBe(false);
  });

  test.each<[string, Partial<BedWorldSource>]>([
    ["Invalid bed world snapshot input", { yaw: Number.NaN }],
    ["bed-world-needs-real-bed-and-floor", { bedId: "room-7" }],
    [
      "bed-world-snapshot-budget-exceeded",
      { limits: { meshes: 1, vertices: 1e6, triangles: 1e6, bytes: 1e9 } },
    ],
  ])("fails with %s", (message, change) => {
    expect(openRoom(change).copy).toThrow(message);
  });

  test.each<[string, (mesh: BedSnapshotMesh, all: unknown[]) => unknown]>([
    ["Invalid bed world mesh", (_, all) => all.push(null)],
    ["Invalid bed world triangle data", ({ indices }) => indices.fill(99, 0, 1)],
    ["Invalid bed world triangle data", ({ positions }) => positions.fill(501, 0, 1)],
    ["Invalid bed world mesh", (mesh) => Object.assign(mesh, { matrix: [] })],
  ])("that arrives spoilt is refused: %s (%#)", (message, spoil) => {
    const { snapshot } = openRoom().copy();
    spoil(snapshot.meshes[0], snapshot.meshes);
    expect(() => createBedWorldFromSnapshot(snapshot)).toThrow(message);
  });
});

test("a preparation rests whenever its budget is used up, and ends when it is replaced", async () => {
  let now = 0;
  let isCurrent = true;
  function* work() {
    for (let step = 0; step < 6; step += 1) {
      now += 3;
      yield step;
    }
    return "done";
  }
  const options = { now: () => now, yieldTask: async () => {}, isCurrent: () => isCurrent };
  const { value, metrics } = await runBedPreparation(work(), options);
  expect(value).toBe("done");
  expect(metrics).toMatchObject({ chunks: 7, yields: 3, maxChunkMs: 3, budgetOverruns: 0 });
  isCurrent = false;
  await expect(runBedPreparation(work(), options)).rejects.toThrow("Preparation replaced");
});
