/*
 * Tests the shared triangle cache and the ray queries on it: budget limits, eviction, preparation
 * in slices and changes during it. Flat sheets with a known number of triangles make the totals
 * exact, and a counting clock makes slices end after a fixed number of readings.
 */
import { Mesh, PlaneGeometry, Ray, Vector3 } from "three";
import { expect, it } from "vitest";
import { finish } from "../geometry/presence-geometry-runtime.ts";
import { createSurfaceFrameCache, createSurfaceFrameQuery } from "./presence-surface-frame.ts";

const sheet = (triangles: number) => new Mesh(new PlaneGeometry(1, 1, triangles / 2, 1));

it.each([0, 1.5, 2_000_001])("refuses a budget of %d triangles", (maxCachedTriangles) => {
  expect(() => createSurfaceFrameCache({ maxCachedTriangles })).toThrow(RangeError);
});

it("drops the oldest index for a new one, and none for a mesh beyond the budget", () => {
  const cache = createSurfaceFrameCache({ maxCachedTriangles: 1000 });
  // After 400 and 300, the 500 would make 1200, so the 400 goes and 800 remain. The 1002 exceeds
  // the whole budget and evicts nothing.
  const meshes = [sheet(400), sheet(300), sheet(500), sheet(1002)];
  const query = createSurfaceFrameQuery({ meshes, cache });
  finish(query.prepareSteps());
  expect(cache.cachedTriangles).toBe(800);
  // Asking indexes the missing sheets again, and evictions go round until 300 and 500 are left
  // once more.
  query.nearest(new Ray());
  expect(cache.cachedTriangles).toBe(800);
});

it("counts a geometry once that two queries prepare side by side, and measures each mesh in its place", () => {
  const cache = createSurfaceFrameCache();
  const wall = sheet(6000);
  const shelf = wall
    .clone()
    .translateY(2)
    .rotateX(-Math.PI / 2);
  let time = 0;
  // The clock gains 1 per reading, so a slice of 2 ends after two build steps.
  const [first, second] = [wall, shelf].map((mesh) =>
    createSurfaceFrameQuery({ meshes: [mesh], cache, now: () => time++ }),
  );
  const begun = first.prepareSteps();
  expect(begun.next().done).toBe(false);
  finish(second.prepareSteps());
  finish(begun);
  expect(cache.cachedTriangles).toBe(6000);
  const down = new Ray(new Vector3(0.1, 3, 0.2), new Vector3(0, -1, 0));
  expect(second.nearest(down)).toMatchObject({
    distance: expect.closeTo(1),
    normal: { y: expect.closeTo(1) },
  });
  // The wall is parallel to the ray, and the shelf at distance 1 lies beyond 0.9.
  expect([first.nearest(down), second.nearest(down, 0.9)]).toEqual([null, null]);
});

it("ends when a mesh moves between two slices", () => {
  const [cache, mesh] = [createSurfaceFrameCache(), sheet(6000)];
  let time = 0;
  const steps = createSurfaceFrameQuery({
    meshes: [mesh],
    cache,
    now: () => time++,
  }).prepareSteps();
  steps.next();
  mesh.position.x = 1;
  expect(() => steps.next()).toThrow("Surface preparation source changed");
  expect(cache.cachedTriangles).toBe(0);
});
