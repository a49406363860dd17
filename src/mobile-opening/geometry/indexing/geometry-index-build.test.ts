/*
 * Checks the tree of `geometryIndexBuild` against a plain recursive one that sorts whole runs,
 * with random inputs full of ties. The two have to agree in item order, boxes, links and node
 * numbers, and the result must also pass the validation. Two further tests cover corners that are
 * not numbers and the leaves that an endless ray opens.
 */
import { Matrix4, Ray, Vector3 } from "three";
import { expect, test, vi } from "vitest";
import { createRandom, type Random } from "../../../../sample-world/random.ts";
import { finish } from "../../../lib/steps.ts";
import { visitRay } from "./box-tree.ts";
import { nodeCapacity } from "./box-tree-build.ts";
import {
  type GeometryIndexData,
  type GeometryIndexInput,
  geometryIndexBuild,
} from "./geometry-index-build.ts";
import { validateGeometryIndex } from "./geometry-index-validation.ts";

/** Triangles on a coarse grid, so that many centres are equal, and perhaps a corner too many. */
function createInput(random: Random, triangles: number): GeometryIndexInput {
  // Between 2 and 10 steps across, so coordinates repeat often and ties are common.
  const grid = 2 + Math.floor(random() * 9);
  const vertices = Math.max(3, triangles >> 1);
  const positions = Float64Array.from(
    { length: vertices * 3 },
    () => Math.round((random() - 0.5) * grid) / 7,
  );
  // Up to two corners are left over; they make no triangle and have to be ignored.
  const corners = triangles * 3 + Math.floor(random() * 3);
  const faces = Uint32Array.from({ length: corners }, () => Math.floor(random() * vertices));
  const matrix = new Matrix4().makeRotationY(random() * 7);
  if (random() < 0.5) matrix.scale(new Vector3(-1, 2, 1));
  const mirrored = matrix.determinant() < 0;
  return { positions, faces, matrix: matrix.elements, mirrored, cacheVertices: random() < 0.5 };
}

/** The same tree by sorting the whole run at every node. */
function buildSlowly(input: GeometryIndexInput): GeometryIndexData {
  const { positions, faces, mirrored } = input;
  const matrix = new Matrix4().fromArray([...Array.from(input.matrix)]);
  const triangles = Math.floor(faces!.length / 3);
  // Mirrored input has its last two corners swapped. This changes the order in which the centre is
  // summed below, and with it possibly the last bit.
  const corners = Array.from({ length: triangles }, (_, triangle) =>
    (mirrored ? [0, 2, 1] : [0, 1, 2]).map((corner) =>
      new Vector3().fromArray(positions, faces![triangle * 3 + corner] * 3).applyMatrix4(matrix),
    ),
  );
  // Centres are rounded to single precision, as the build keeps them. Unrounded ones could differ
  // where the build sees a tie, and the order would come out differently.
  const centres = corners.map(([a, b, c]) =>
    new Vector3()
      .add(a)
      .add(b)
      .add(c)
      .multiplyScalar(1 / 3)
      .toArray()
      .map(Math.fround),
  );
  const bounds = new Float64Array(nodeCapacity(triangles) * 6);
  const links = new Int32Array(nodeCapacity(triangles) * 4).fill(-1);
  let order = corners.map((_, triangle) => triangle);
  let used = 0;
  // Takes its number before its children do, so nodes are numbered depth first with the left half
  // ahead of the right.
  function node(start: number, end: number): number {
    const id = used++;
    const points = order.slice(start, end).flatMap((triangle) => corners[triangle]);
    const low = [0, 1, 2].map((axis) => Math.min(...points.map((p) => p.getComponent(axis))));
    const high = [0, 1, 2].map((axis) => Math.max(...points.map((p) => p.getComponent(axis))));
    // Adding 0 turns -0 into 0, which `toEqual` tells apart.
    bounds.set(
      [...low, ...high].map((value) => value + 0),
      id * 6,
    );
    if (end - start <= 24) {
      links.set([-1, -1, start, end], id * 4);
      return id;
    }
    const size = high.map((value, axis) => value - low[axis]);
    // The first of equal sizes wins: x before y before z, as in the build.
    const axis = size.indexOf(Math.max(...size));
    // The sort is stable, so triangles with equal centres keep the order that the nodes above gave
    // them. The build has to reproduce this without sorting each run anew.
    const run = order.slice(start, end).sort((a, b) => centres[a][axis] - centres[b][axis]);
    order = [...order.slice(0, start), ...run, ...order.slice(end)];
    const middle = Math.floor((start + end) / 2);
    links[id * 4] = node(start, middle);
    links[id * 4 + 1] = node(middle, end);
    return id;
  }
  if (triangles) node(0, triangles);
  return { order: Uint32Array.from(order), bounds, links, used };
}

test("a tree is the one that sorting every node gives", () => {
  const seed = Number(process.env.SEED) || 1;
  const random = createRandom(seed);
  // The small sizes lie around the leaf limit of 24: 25 splits into 12 and 13, 49 into 24 and 25,
  // of which the latter splits again, and 97 ends in leaves of 24, 24, 24, 12 and 13.
  for (const triangles of [0, 1, 24, 25, 49, 97, 98, 100, 700, 3000, ...Array(20).fill(300)]) {
    const input = createInput(random, triangles);
    const expected = buildSlowly(input);
    // `worldVertices` depends on `cacheVertices` and has no counterpart in the slow tree, so it is
    // left out of the comparison.
    const { worldVertices, ...data } = finish(geometryIndexBuild(input));
    expect(data, `seed ${seed}`).toEqual(expected);
    const shape = { triangles, positionFloats: input.positions.length };
    expect(() => finish(validateGeometryIndex({ ...data, worldVertices }, shape))).not.toThrow();
  }
});

test("corners that are no numbers cost no triangle its place", () => {
  const random = createRandom(1);
  for (let round = 0; round < 10; round += 1) {
    const input = createInput(random, 3000);
    // About one triangle in six gets such a corner. NaN fails every comparison, so a sort could
    // drop or repeat items; 3000 different numbers show that each is still there.
    input.positions = input.positions.map(() => (random() < 0.02 ? Number.NaN : random()));
    expect(new Set(finish(geometryIndexBuild(input)).order).size).toBe(3000);
  }
});

test("a ray without an end opens only the leaves on its way", () => {
  // A row of triangles along x, which the ray crosses where its halves meet.
  const corners = Array.from({ length: 2400 }, (_, x) => [x, 0, 0, x + 1, 0, 0, x, 1, 0]);
  const positions = new Float64Array(corners.flat());
  const { elements: matrix } = new Matrix4();
  const tree = finish(
    geometryIndexBuild({ positions, matrix, mirrored: false, cacheVertices: false }),
  );
  // At x = 1200 the ray touches the last box of the left half and the first of the right.
  const ray = new Ray(new Vector3(1200, 0.9, -1), new Vector3(0, 0, 1));
  // Answering infinity never shortens the ray, so distance prunes nothing. The boxes it misses,
  // whose entry is infinite too, must still stay closed: 2 of 128 leaves are opened.
  const visit = vi.fn(() => Infinity);
  visitRay(tree, ray, Infinity, visit);
  expect(visit).toHaveBeenCalledTimes(2);
});
