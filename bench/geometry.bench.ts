import { chromium } from "playwright";
import {
  Box3,
  BoxGeometry,
  BufferAttribute,
  BufferGeometry,
  DoubleSide,
  Group,
  Matrix4,
  Mesh,
  MeshBasicMaterial,
  type Object3D,
  Raycaster,
  TorusKnotGeometry,
  Vector3,
} from "three";
import { acceleratedRaycast, MeshBVH } from "three-mesh-bvh";
import { bundleClassic } from "../build/bundle.ts";
import { findChromium } from "../build/chromium.ts";
import { between, createRandom } from "../sample-world/random.ts";
import { openSampleRoom } from "../sample-world/testing/sample-room.ts";
import { createGeometryQueries } from "../src/mobile-opening/geometry/geometry-queries.ts";
import { MeshTriangleIndex } from "../src/mobile-opening/geometry/indexing/triangle-index.ts";
import { createSurfaceSupport } from "../src/mobile-opening/geometry/presence-geometry-runtime.ts";
import { type BenchLine, leastOfThree, type Measurement, type OwnRatio } from "./compare.ts";
import type { SliceTrial } from "./geometry.page.ts";

/** A million triangles that lie in every direction. */
const { attributes, index } = new TorusKnotGeometry(2, 0.6, 2500, 200);
const bigMesh = () => {
  const geometry = new BufferGeometry().setAttribute("position", attributes.position);
  // The reference sorts the faces in place; each build gets its own.
  return new Mesh(geometry.setIndex(new BufferAttribute(index!.array.slice(), 1)));
};

const random = createRandom(1);
const point = (size: number) =>
  new Vector3(between(random, -size, size), between(random, 0, 2), between(random, -size, size));
const ways = Array.from({ length: 500 }, () => [point(2.2), point(2.2)] as const);

/** The same ways through the same meshes, each side with its own tree over them. */
function firstHit(name: string, root: Object3D): Measurement {
  root.updateMatrixWorld(true);
  const meshes: Mesh[] = [];
  root.traverse((node) => {
    if (node instanceof Mesh) meshes.push(node);
  });
  const queries = createGeometryQueries([{ kind: "furniture", nodes: [root], standable: false }]);
  const accelerated = meshes.map((mesh) => {
    const copy = new Mesh(mesh.geometry.clone(), new MeshBasicMaterial({ side: DoubleSide }));
    copy.matrixWorld.copy(mesh.matrixWorld);
    copy.raycast = acceleratedRaycast;
    Object.assign(copy.geometry, { boundsTree: new MeshBVH(copy.geometry) });
    return copy;
  });
  const raycaster = Object.assign(new Raycaster(), { firstHitOnly: true });
  const direction = new Vector3();
  const ask = (answer: (from: Vector3, to: Vector3) => number | null | undefined) =>
    ways.map(([from, to]) => answer(from, to) ?? 0);
  const ours = () => queries.batch(() => ask(queries.rayDistance));
  const reference = () =>
    ask((from, to) => {
      raycaster.far = from.distanceTo(to);
      raycaster.set(from, direction.subVectors(to, from).normalize());
      return raycaster.intersectObjects(accelerated, false)[0]?.distance;
    });
  const [found, expected] = [ours(), reference()];
  if (found.some((distance, at) => Math.abs(distance - expected[at]) > 1e-4)) {
    throw new Error(`${name}: the two sides disagree`);
  }
  return { name, atMost: 1, ours, reference };
}

/** Asks for the floor all over a small room that has many meshes far away. */
function floorSamples(farMeshes: number): () => unknown {
  const shape = new BoxGeometry();
  const box = (size: number, x: number, y: number, z: number) => {
    const mesh = new Mesh(shape);
    mesh.scale.setScalar(size);
    mesh.position.set(x, y, z);
    return mesh;
  };
  const floor = box(5, 0, -2.5, 0);
  const near = Array.from({ length: 10 }, (_, at) =>
    box(0.5, Math.sin(at) * 2, 0.25, Math.cos(at) * 2),
  );
  const far = Array.from({ length: farMeshes }, (_, at) => box(1, 20 + (at % 50), 1, 20 + at / 50));
  const root = new Group().add(floor, ...near, ...far);
  const support = createSurfaceSupport(
    [
      { id: "floor", kind: "architecture", nodes: [floor], standable: true },
      { id: "objects", kind: "furniture", nodes: [root], standable: false },
    ],
    new Box3().setFromObject(root),
  );
  const places = ways.map(([{ x, z }]) => [x, z] as const);
  return () =>
    support.seatGeometry.batch(() => places.map(([x, z]) => support.findStepSupport(x, z, 0)));
}

const [pageScript, workerScript] = await Promise.all([
  bundleClassic("bench/geometry.page.ts", {}),
  bundleClassic("src/mobile-opening/geometry/geometry-index-worker.ts", {}),
]);
const browser = await chromium.launch({ executablePath: findChromium() });

/** Ends everything that this file has started. */
export const close = () => browser.close();

const SLICE_BUDGET_MS = 8;

/** A million triangles. Each trial has a new page: nothing is indexed yet, and no code is warm. */
function longestSlice(name: string, trial: SliceTrial): OwnRatio {
  return {
    name: `geometry-longest-slice-${name}`,
    atMost: 1,
    rounds: 5,
    ratio: () =>
      leastOfThree(async () => {
        const page = await browser.newPage();
        await page.addScriptTag({ content: pageScript });
        const longest = page.evaluate((trial) => longestSliceMs(trial), trial);
        return (await longest.finally(() => page.close())) / SLICE_BUDGET_MS;
      }),
  };
}

export default [
  {
    name: "geometry-index-build",
    atMost: 2,
    ours: () => MeshTriangleIndex.build(bigMesh(), new Matrix4(), false),
    reference: () => new MeshBVH(bigMesh().geometry),
  },
  firstHit("geometry-first-hit", bigMesh()),
  firstHit("geometry-first-hit-in-room", openSampleRoom("living").root),
  ...[500, 2000].map((meshes) => ({
    name: `geometry-far-meshes-${meshes}`,
    // Flat, but for the noise: a search through every mesh would give 10 and 40.
    atMost: 1.2,
    ours: floorSamples(meshes),
    reference: floorSamples(50),
  })),
  longestSlice("with-worker", { meshes: 1, workerScript }),
  longestSlice("without-worker", { meshes: 1 }),
  longestSlice("many-meshes", { meshes: 2000 }),
] satisfies BenchLine[];
