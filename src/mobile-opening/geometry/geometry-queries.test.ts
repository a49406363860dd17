/*
 * Puts the geometry queries to random clouds of triangles and to small fixed scenes. For the
 * clouds, the expected answers come from slower ways that share no index with the queries: a loop
 * over world triangles, three.js' own raycaster and octree test, or another library's tree. The
 * cloud tests draw from one seeded random stream in the order in which they run, so a test run
 * alone sees other numbers than in the full run. The fixed scenes after them pin down edge cases,
 * such as changes within a batch, shared edges, closed bodies and allowed depths, where the right
 * answer can be worked out by hand.
 */
import {
  BackSide,
  Box3,
  BoxGeometry,
  BufferAttribute,
  BufferGeometry,
  DoubleSide,
  FrontSide,
  Group,
  type Material,
  Mesh,
  MeshBasicMaterial,
  Ray,
  Raycaster,
  Triangle,
  Vector3,
} from "three";
import { Capsule } from "three/addons/math/Capsule.js";
import { Octree } from "three/addons/math/Octree.js";
import { MeshBVH } from "three-mesh-bvh";
import { describe, expect, test } from "vitest";
import { between, createRandom, pick, type Random } from "../../../sample-world/random.ts";
import { createBedGeometryQueries } from "./bed-geometry.ts";
import { createGeometryQueries } from "./geometry-queries.ts";
import type { GeometryObject } from "./mesh-registry.ts";
import { finiteSegmentTriangleContact } from "./segment-contact.ts";

/**
 * Draws x, y and z in this order from the stream, so another order or an extra draw changes
 * whatever follows under the same seed.
 */
const point = (random: Random, size: number) =>
  new Vector3(
    between(random, -size, size),
    between(random, -size, size),
    between(random, -size, size),
  );

/** A cloud of triangles that stands anywhere, mirrored or not. */
function scatter(random: Random, triangles: number, material: Material): Mesh {
  // Corners lie up to 0.3 from a centre that is up to 0.7 out on each axis, so the mesh's own
  // coordinates stay within 1.
  const corners = Array.from({ length: triangles }, () => {
    const centre = point(random, 0.7);
    return [0, 1, 2].flatMap(() => point(random, 0.3).add(centre).toArray());
  });
  const geometry = new BufferGeometry();
  geometry.setAttribute("position", new BufferAttribute(new Float32Array(corners.flat()), 3));
  // This index counts straight up, so both forms hold the same triangles in the same order, and
  // `worldTriangles` may read the positions in threes without looking at it.
  if (random() < 0.5) geometry.setIndex([...Array(triangles * 3).keys()]);
  const mesh = new Mesh(geometry, material);
  mesh.position.copy(point(random, 3));
  mesh.rotation.set(random() * 7, random() * 7, 0);
  // A factor of -1 mirrors the mesh and turns its winding round; 1.7 and 0.6 stretch the axes
  // unevenly, so that lengths in the mesh are not lengths in the world.
  mesh.scale.set(pick(random, [1, -1, 1.7]), 1, pick(random, [1, 0.6]));
  return mesh;
}

function createCloud(random: Random) {
  const sides = [FrontSide, BackSide, DoubleSide].map((side) => new MeshBasicMaterial({ side }));
  const meshes = Array.from({ length: 40 }, () =>
    scatter(random, pick(random, [1, 20, 300]), pick(random, sides)),
  );
  const root = new Group().add(...meshes);
  // The offset of the parent makes world matrices differ from local ones, so an answer worked out
  // from a mesh's local matrix alone would be wrong.
  root.position.set(0.3, 0.1, -0.2);
  // The expected answers read `matrixWorld` directly, so it has to be current before any of them
  // is worked out.
  root.updateMatrixWorld();
  const objects = meshes.map(
    (mesh, at): GeometryObject => ({
      id: `mesh-${at}`,
      kind: at % 2 ? "furniture" : "architecture",
      nodes: [mesh],
      standable: at % 3 === 0,
    }),
  );
  return { meshes, objects, geometry: createGeometryQueries(objects) };
}

/** The triangles as they stand in the world, one by one. */
function* worldTriangles({ geometry, matrixWorld }: Mesh) {
  // Takes three positions in a row as a triangle and ignores an index, which holds for the meshes
  // of `scatter` but not for a box with shared vertices.
  const { position } = geometry.attributes;
  for (let first = 0; first < position.count; first += 3) {
    const corners = [0, 1, 2].map((corner) =>
      new Vector3().fromBufferAttribute(position, first + corner).applyMatrix4(matrixWorld),
    );
    // A negative determinant means that the matrix mirrors. Swapping the last two corners then
    // keeps the normal on the side that was the front before, which both the test for level
    // surfaces and the octree's test depend on.
    const [a, b, c] = matrixWorld.determinant() < 0 ? [0, 2, 1] : [0, 1, 2];
    yield new Triangle(corners[a], corners[b], corners[c]);
  }
}

describe("answers are those of looking at every triangle", () => {
  // An unset, zero or non-numeric SEED gives 1. The seed stands in the tests' names, so a failing
  // run can be repeated.
  const seed = Number(process.env.SEED) || 1;
  const random = createRandom(seed);
  const { meshes, objects, geometry } = createCloud(random);

  test(`nearest hits, seed ${seed}`, () => {
    // Building a MeshBVH may rearrange the index of its geometry, so each tree gets a copy and the
    // meshes under test stay as they are.
    const trees = meshes.map(({ geometry }) => new MeshBVH(geometry.clone()));
    for (let count = 0; count < 1500; count += 1) {
      const [origin, desired] = [point(random, 6), point(random, 4)];
      const length = origin.distanceTo(desired);
      const distances = trees.map((tree, at) => {
        const { matrixWorld } = meshes[at];
        // The ray goes into the mesh's own space, where its direction is normalised again. The
        // distance found there is no world distance once the mesh is scaled, so the hit is carried
        // back and measured from the origin in the world.
        const ray = new Ray(origin.clone(), desired.clone().sub(origin).normalize());
        const hit = tree.raycastFirst(ray.applyMatrix4(matrixWorld.clone().invert()), DoubleSide);
        return hit?.point.applyMatrix4(matrixWorld).distanceTo(origin) ?? Number.POSITIVE_INFINITY;
      });
      const nearest = Math.min(...distances);
      // 99 stands for no hit on both sides. The two points are at most about 17.3 apart (10 on
      // each axis), so no real distance can be taken for it. A hit beyond `desired` counts as
      // none.
      expect(geometry.rayDistance(origin, desired) ?? 99).toBeCloseTo(
        nearest <= length ? nearest : 99,
        5,
      );
    }
  });

  test(`what the renderer picks, seed ${seed}`, () => {
    // A cloud of its own, since the groups and draw ranges set below would change what the other
    // tests see.
    const { meshes, geometry } = createCloud(random);
    for (const mesh of meshes.slice(0, 20)) {
      // Groups and draw range count corners, not triangles. Together they leave corners 15 to 614:
      // triangles 5 to 9 show their front, triangles 10 to 204 their back, and a mesh of one
      // triangle shows nothing. All this is set after the queries were created, so they can't rely
      // on the state at creation.
      mesh.geometry.addGroup(0, 30, 0);
      mesh.geometry.addGroup(30, 900, 1);
      mesh.geometry.setDrawRange(15, 600);
      mesh.material = [FrontSide, BackSide].map((side) => new MeshBasicMaterial({ side }));
    }
    const keys = meshes.map(({ uuid }) => uuid);
    for (let count = 0; count < 500; count += 1) {
      const [origin, desired] = [point(random, 6), point(random, 4)];
      const direction = desired.clone().sub(origin).normalize();
      const [hit] = new Raycaster(origin, direction, 0, 9).intersectObjects(meshes, false);
      // `toBe` allows no rounding: the distance has to equal the raycaster's to the last bit.
      expect(geometry.targetRayDistance(origin, desired, keys, 9)).toBe(hit?.distance ?? null);
    }
  });

  test(`surfaces below, with triangles laid out for it or not, seed ${seed}`, () => {
    const target = new Vector3();
    // A laid-out triangle takes 80 bytes, so a mesh of 300 needs 24,000 and no more than four of
    // that size fit. The same cloud is thus answered partly from laid-out rows and partly from the
    // meshes' vertices.
    const laidOut = createBedGeometryQueries(objects, { maxCachedTriangleBytes: 100_000 });
    for (let count = 0; count < 500; count += 1) {
      const { x, z } = point(random, 4);
      const ray = new Ray(new Vector3(x, 3, z), new Vector3(0, -1, 0));
      const expected = objects.flatMap(({ id, kind, standable, nodes }) =>
        [...worldTriangles(nodes[0] as Mesh)].flatMap((triangle) => {
          // Both faces count as hits here; the normal then drops those that look down or are
          // steeper than 60 degrees. `target` is shared by all triangles, so its height has to be
          // copied out before the next one.
          const hit = ray.intersectTriangle(triangle.a, triangle.b, triangle.c, false, target);
          const isLevel = triangle.getNormal(new Vector3()).y >= 0.5;
          return hit && isLevel && standable && hit.y >= -2 ? [{ y: hit.y, id, kind }] : [];
        }),
      );
      // Highest first. The sort is stable, so surfaces at the same height stay in the order of
      // their objects.
      expected.sort((a, b) => b.y - a.y);
      expect(geometry.down(x, z, 3, -2, false, 0.5)).toEqual(expected);
      expect(laidOut.down(x, z, 3, -2, false, 0.5)).toEqual(expected);
      // The last argument asks for the highest surface alone, which has to be the first of the
      // full list.
      expect(geometry.down(x, z, 3, -2, false, 0.5, true)).toEqual(expected.slice(0, 1));
    }
    // Some meshes found no room.
    expect(laidOut.cachedTriangleBytes).toBeGreaterThan(50_000);
    // The lower bound proves that laid-out triangles took part at all, this one that the budget
    // holds.
    expect(laidOut.cachedTriangleBytes).toBeLessThanOrEqual(100_000);
  });

  test(`the way from a segment to a triangle, seed ${seed}`, () => {
    for (let count = 0; count < 200; count += 1) {
      const [start, end, ...corners] = Array.from({ length: 5 }, () => point(random, 1));
      const triangle = new Triangle(...corners);
      // Samples the segment at every thousandth. It is at most 3.47 long, so the nearest sample
      // lies within 0.0018 of the best point and its distance is off by no more than that, well
      // inside the 0.005 that two digits allow.
      const distances = Array.from({ length: 1001 }, (_, at) => {
        const sample = start.clone().lerp(end, at / 1000);
        return triangle.closestPointToPoint(sample, new Vector3()).distanceTo(sample);
      });
      const { distance } = finiteSegmentTriangleContact(start, end, triangle)!;
      expect(distance).toBeCloseTo(Math.min(...distances), 2);
    }
  });

  test(`room for a capsule, seed ${seed}`, () => {
    // Stays empty: it only lends its test of one capsule against one triangle.
    const octree = new Octree();
    const boxes = meshes.map((mesh) => new Box3().setFromObject(mesh));
    const triangles = meshes.flatMap((mesh) => [...worldTriangles(mesh)]);
    const answers = { true: 0, false: 0 };
    for (let count = 0; count < 2000; count += 1) {
      const start = point(random, 4);
      const capsule = new Capsule(start, start.clone().add(point(random, 2)), random() * 0.3);
      const middle = capsule.getCenter(new Vector3());
      // Inside a box, the cloud might count as closed around the point.
      if (boxes.some((box) => box.containsPoint(middle))) continue;
      // A triangle blocks when it is more than 0.04 deep by both measures: the octree's depth, and
      // the radius less the exact distance to the capsule's axis. With a radius of 0.2, an axis
      // 0.15 away is 0.05 deep and blocks; at 0.17 it doesn't.
      const isClear = !triangles.some((triangle) => {
        const contact = octree.triangleCapsuleIntersect(capsule, triangle);
        if (!contact || contact.depth <= 0.04) return false;
        const exact = finiteSegmentTriangleContact(capsule.start, capsule.end, triangle);
        return !exact || capsule.radius - exact.distance > 0.04;
      });
      expect(geometry.capsuleClear(capsule.start, capsule.end, capsule.radius, 0.04)).toBe(isClear);
      answers[`${isClear}`] += 1;
    }
    // Without enough of both answers, a query that always gives the same one could pass.
    expect(Math.min(answers.true, answers.false)).toBeGreaterThan(10);
  });
});

/**
 * A unit cube around its position, so its top is at 0.5 and its sides are half a metre out.
 */
const box = (x = 0) => {
  const mesh = new Mesh(new BoxGeometry());
  mesh.position.x = x;
  return mesh;
};
/**
 * Ids are the places in the list, "0" first. A mesh passed twice becomes two objects that share
 * it.
 */
const queriesOf = (...nodes: Mesh[]) =>
  createGeometryQueries(
    nodes.map((node, at) => ({ id: `${at}`, kind: "furniture", nodes: [node], standable: true })),
  );
/** An index of this many triangles, which all are the first vertex. */
const faces = (triangles: number) => new BufferAttribute(new Uint8Array(triangles * 3), 1);

test("what hangs below a mesh is its object's, unless that stands alone", () => {
  // The pillow is a child of the bed and an object of its own, so both could claim it. At x = 2
  // the line down meets the pillow alone, as the bed ends at 0.5; one id in the answer also shows
  // that it isn't counted twice.
  const [bed, pillow] = [box(), box(2)];
  bed.add(pillow);
  const idOfPillow = (alone: boolean) => {
    const object = (id: string, node: Mesh): GeometryObject => ({
      id,
      kind: "furniture",
      nodes: [node],
      alone,
      standable: false,
    });
    const geometry = createGeometryQueries([object("bed", bed), object("pillow", pillow)]);
    return geometry.surfaceDown(2, 0.2, 9, -9).map(({ id }) => id);
  };
  expect([idOfPillow(false), idOfPillow(true)]).toEqual([["bed"], ["pillow"]]);
});

describe("a room that changes", () => {
  test("is seen as it is by every query, but only once in a batch", () => {
    const [parent, still, moving] = [new Group(), box(), box(3)];
    parent.add(moving);
    const geometry = queriesOf(still, moving);
    const top = (x: number) => geometry.down(x, 0.2, 9, -9, true, 0.9, true)[0]?.y;
    expect([top(0), top(3), geometry.getRevision()]).toEqual([0.5, 0.5, 0]);
    // Moves the mesh through its parent, so its own position stays the same and the world matrix
    // alone tells.
    parent.position.y = 1;
    geometry.batch(() => {
      expect(top(3)).toBe(1.5);
      // Moved after the batch has taken its state: the box is still found at 3 and not yet at 6.
      // The first query after the batch sees it, which makes revision 2.
      moving.position.x = 6;
      expect([top(3), top(6)]).toEqual([1.5, undefined]);
    });
    expect([top(3), top(6), geometry.getRevision()]).toEqual([undefined, 1.5, 2]);
    const range = geometry.verticalRange();
    // The same object comes back as long as nothing changed, so callers may compare by identity.
    expect(geometry.verticalRange()).toBe(range);
    expect(range).toEqual({ min: -0.5, max: 1.5 });
    // Writing to the array alone gives no sign; `needsUpdate` raises the attribute's version.
    (still.geometry.attributes.position as BufferAttribute).setY(0, 7).needsUpdate = true;
    expect([geometry.verticalRange().max, geometry.getRevision()]).toEqual([7, 3]);
  });

  test("goes on failing in a batch once it is too big", () => {
    const mesh = box();
    const geometry = queriesOf(mesh);
    const original = mesh.geometry.index;
    mesh.geometry.setIndex(faces(6_000_001));
    geometry.batch(() => {
      // Asked twice because the first failure must not leave the batch looking up to date, or the
      // second query would answer from a stale state.
      for (const _ of [1, 2]) {
        expect(() => geometry.down(0, 0, 9, -9)).toThrow("空间真实碰撞几何超出安全预算");
      }
    });
    mesh.geometry.setIndex(original);
    expect(geometry.down(0.1, 0.2, 9, -9)).toHaveLength(1);
  });

  test("may have six million triangles", () => {
    const mesh = box();
    mesh.geometry.setIndex(faces(6_000_000));
    // A mesh listed twice counts once and just fits. The twelve triangles of another box exceed
    // the limit.
    expect(queriesOf(mesh, mesh).triangles).toBe(6_000_000);
    expect(() => queriesOf(mesh, box())).toThrow("空间真实碰撞几何超出安全预算");
  });
});

describe("surfaces", () => {
  // A square of 4 m at height 0, whose two triangles share the diagonal from (-2, -2) to (2, 2). A
  // line through (1, 1) therefore meets both.
  const corners = new Float32Array([-2, 0, -2, -2, 0, 2, 2, 0, 2, 2, 0, -2]);
  const level = new BufferGeometry().setIndex([0, 1, 2, 0, 2, 3]);
  const floor = new Mesh(level.setAttribute("position", new BufferAttribute(corners, 3)));
  const table = box();
  // Mirrors the box without changing its outline, so that the winding has to be corrected in what
  // the queries return.
  table.scale.x = -1;
  const geometry = queriesOf(floor, table);

  test("of one mesh at one height are one", () => {
    expect(geometry.down(1, 1, 1, -1)).toHaveLength(2);
    expect(geometry.surfaceDown(1, 1, 1, -1)).toMatchObject([{ y: 0, id: "0", normalY: 1 }]);
    // A clone shares the geometry but is another mesh, so its surface at the same height stays
    // separate.
    expect(queriesOf(floor, floor.clone()).surfaceDown(1, 1, 1, -1)).toHaveLength(2);
    expect(geometry.surfaceDown(0.1, 0.2, 1, -1).map(({ y }) => y)).toEqual([0.5, 0]);
    expect(geometry.surfaceDown(0.1, 0.2, 1, -1, { maxHits: 1 }).map(({ y }) => y)).toEqual([0.5]);
    expect(geometry.surfaceDown(0.1, 0.2, 1, -1, { maxHits: 0 })).toEqual([]);
    const requests = [{ minNormalY: 1 }, { withTriangleWitness: true }];
    // Answers come one for each request, in their order, with null where nothing fits: no unit
    // normal can reach a height of 2.
    const hits = geometry.surfaceDownByNormals(0.1, 0.2, 1, -1, requests, { objectId: "1" });
    expect(hits.map((hit) => hit?.y)).toEqual([0.5, 0.5]);
    expect(geometry.surfaceDownByNormals(0, 0, 1, -1, [{ minNormalY: 2 }])).toEqual([null]);
  });

  test("name the triangle that proves them", () => {
    const [{ triangleWitness }] = geometry.surfaceDown(0.1, 0.2, 1, -1, {
      withTriangleWitness: true,
    });
    const { triangle, barycentric, vertexOrder, position } = triangleWitness!;
    const { index, attributes } = table.geometry;
    const point = new Vector3();
    // Rebuilds the point from the stored data alone. Weight `at` belongs to the stored corner
    // `vertexOrder[at]`, so for the mirrored table the second weight goes with the third corner.
    vertexOrder.forEach((corner, at) => {
      const vertex = index!.getX(triangle * 3 + corner);
      const stored = new Vector3().fromBufferAttribute(attributes.position, vertex);
      point.addScaledVector(stored.applyMatrix4(table.matrixWorld), barycentric[at]);
    });
    expect(vertexOrder).toEqual([0, 2, 1]);
    expect(point.distanceTo(new Vector3(...position))).toBeLessThan(1e-12);
  });

  // Each row gives the mesh, the origin's height, the target's height and the boundary between
  // them. The table's top is at 0.5: from 0.1 the way starts inside, from 0.9 in the air, and from
  // 0.5 on the surface itself. The floor encloses nothing, so it can't tell inside from outside,
  // and between 0.9 and 0.8 there is no surface.
  test.each([
    [table, 0.1, 0.9, { y: 0.5, originState: "occupied", ambiguous: false }],
    [table, 0.9, 0.1, { y: 0.5, originState: "air", ambiguous: false }],
    [table, 0.5, 0.9, { y: 0.5, originState: "ambiguous" }],
    [floor, 0.9, -0.1, { originState: "ambiguous" }],
    [table, 0.9, 0.8, null],
  ])("bound what is inside (%#)", ({ uuid }, originY, targetY, expected) => {
    const boundary = geometry.verticalBoundary(0.1, 0.2, originY, targetY, uuid);
    if (expected) expect(boundary).toMatchObject(expected);
    else expect(boundary).toBeNull();
  });
});

test("a body is not clear inside a closed cupboard, even if that is inside out", () => {
  const cupboard = new Mesh(new BoxGeometry(2, 3, 2));
  const geometry = queriesOf(cupboard);
  // The walls stand at x = 1. The centre touches none of them and still isn't clear; 0.1 outside
  // is too close, 0.3 is far enough.
  const at = (x: number) => geometry.bodyClear(x, 0, -1);
  expect([at(0), at(1.1), at(1.3)]).toEqual([false, false, true]);
  cupboard.scale.z = -1;
  // Mirroring alone leaves the faces outward, since the winding is corrected for it. Reversing the
  // index turns each triangle round, so now they look inward.
  cupboard.geometry.index!.array.reverse();
  cupboard.geometry.index!.needsUpdate = true;
  expect([at(0), at(1.3)]).toEqual([false, true]);
});

describe("a capsule may reach deeper into", () => {
  // Its top is at 0.45 m, its front at z = 0.5.
  const seat = box();
  seat.position.y = -0.05;
  const { capsuleClear } = queriesOf(seat);

  test.each([
    [{}, true],
    [{ objectId: "another" }, false],
    [{ surfaceY: 0.49 }, false],
    [{ clearance: 0.03 }, false],
  ])("the surface that it rests on, %o", (change, isClear) => {
    const support = { objectId: "0", surfaceY: 0.45, clearance: 0.01, ...change };
    // The capsule's lowest point is 0.47 - 0.07 = 0.40, so it reaches 0.05 into the seat, far more
    // than the 0.012 allowed elsewhere. Its axis stays 0.02 above the surface, which satisfies a
    // clearance of 0.01 but not one of 0.03.
    const [from, to] = [new Vector3(0, 0.47, 0), new Vector3(0.2, 0.48, 0)];
    expect(capsuleClear(from, to, 0.07, 0.012, support)).toBe(isClear);
  });

  // Up to 0.04 is allowed anywhere. The front allows a little more, 0.043 but not 0.046, near its
  // middle and for its own object. With the floor at -0.25 the seat is 0.70 high, and even 0.039
  // is refused.
  test.each([
    [0.039, 0.4, {}, true],
    [0.043, 0.1, {}, true],
    [0.043, 0.4, {}, false],
    [0.046, 0.1, {}, false],
    [0.043, 0.1, { objectId: "another" }, false],
    [0.039, 0.1, { floorY: -0.25 }, false],
  ])("the front of its low seat: %d m deep, %d m aside, %o", (depth, x, change, isClear) => {
    const [origin, forward] = [new Vector3(0, 0.45, 0), new Vector3(0, 0, 1)];
    const front = { objectId: "0", origin, forward, surfaceY: 0.45, floorY: 0, ...change };
    // Puts the capsule's surface `depth` behind the front: for 0.043 the axis is at z = 0.512, and
    // 0.055 further in is 0.457.
    const [knee, foot] = [0.3, 0.2].map((y) => new Vector3(x, y, 0.555 - depth));
    expect(capsuleClear(knee, foot, 0.055, 0.04, null, front)).toBe(isClear);
  });
});

test("beside a recorded bed action a point may graze a solid from any side", () => {
  const geometry = createBedGeometryQueries([
    { kind: "furniture", nodes: [box()], standable: false },
  ]);
  for (const side of [0, 1, 2].flatMap((axis) => [-1, 1].map((sign) => ({ axis, sign })))) {
    // Moves one coordinate to `depth` inside the chosen face; the other two keep the point well
    // within the box.
    const isClear = (depth: number) =>
      geometry.pointClear(
        new Vector3(0.1, 0.2, 0.3).setComponent(side.axis, side.sign * (0.5 - depth)),
      );
    expect([0, 0.001, 0.003].map(isClear), JSON.stringify(side)).toEqual([true, true, false]);
  }
});

test.each([
  ["+x", 0, false],
  ["-x", 6, true],
  ["+z", 24, false],
  ["-z", 30, true],
])("a recorded bed action looks for a way out of solids ahead only: %s", (_, side, isClear) => {
  const shell = new BoxGeometry(2, 2, 2);
  // BoxGeometry lists six corners a face in the order +x, -x, +y, -y, +z, -z, so the top starts at
  // 12. Both runs are copied before `setIndex` replaces the index.
  const [face, top] = [side, 12].map((first) => [...shell.index!.array.slice(first, first + 6)]);
  const nodes = [new Mesh(shell.setIndex([...face, ...top]))];
  const geometry = createBedGeometryQueries([{ kind: "furniture", nodes, standable: false }]);
  // The capsule stays far from both faces, so the answer depends solely on whether it counts as
  // enclosed. The top is there in each row; it takes a face towards +x or +z as well to make the
  // place closed.
  const [low, high] = [new Vector3(0.1, -0.1, 0.2), new Vector3(0.1, 0.1, 0.2)];
  expect(geometry.capsuleClear(low, high, 0.1)).toBe(isClear);
  // A radius that is no number gives false even where the place is clear.
  expect(geometry.capsuleClear(low, high, Number.NaN)).toBe(false);
});
