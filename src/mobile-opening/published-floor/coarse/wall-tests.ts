import { Box3, type Mesh, Ray, Vector3 } from "three";
import {
  AROUND,
  isOverPlan,
  MeshTriangleIndex,
  type Plan,
} from "../../geometry/presence-geometry-runtime.ts";
import { meshBounds } from "./band-triangles.ts";

/** A point that sees a wall's back from no farther than this is inside it; metres. */
const THICKEST_WALL = 0.3;
const DOWN = new Vector3(0, -1, 0);
/** Where the ground is sought: a ray may fall through a seam between boards, or between four tiles. */
const GROUND_PROBES = [new Vector3(), new Vector3(0.02, 0, 0.013), new Vector3(-0.013, 0, 0.02)];
const SIDEWAYS = AROUND.slice(0, 4).map(([x, z]) => new Vector3(x, 0, z));

/** Tests of bare points against the building. A mesh is indexed when a test first comes near it. */
export function createWallTests(architecture: readonly Mesh[], bounds: Plan) {
  const walls = architecture.map((mesh): { mesh: Mesh; box: Box3; index?: MeshTriangleIndex } => ({
    mesh,
    box: meshBounds(mesh),
  }));

  function firstHit(origin: Vector3, direction: Vector3, far: number) {
    const ray = new Ray(origin, direction);
    const path = new Box3().setFromPoints([origin, ray.at(far, new Vector3())]);
    let first: { distance: number; isBack: boolean } | undefined;
    for (const wall of walls) {
      if (!wall.box.intersectsBox(path)) continue;
      wall.index ??= MeshTriangleIndex.build(wall.mesh, wall.mesh.matrixWorld.clone(), false);
      const hit = wall.index.nearest(ray, first?.distance ?? far);
      if (!hit) continue;
      const isBack = wall.index.surfaceNormal(hit.face, new Vector3()).dot(direction) > 0;
      first = { distance: hit.distance, isBack };
    }
    return first;
  }

  function isInside(point: Vector3): boolean {
    if (!isOverPlan(bounds, point)) return false;
    if (!walls.length) return true;
    const depth = point.y - bounds.min.y + 0.01;
    return (
      GROUND_PROBES.some((off) => firstHit(point.clone().add(off), DOWN, depth)) &&
      !SIDEWAYS.some((way) => firstHit(point, way, THICKEST_WALL)?.isBack)
    );
  }

  function staysInside(from: Vector3, to: Vector3): boolean {
    if (!isInside(from) || !isInside(to)) return false;
    const length = from.distanceTo(to);
    return length === 0 || !firstHit(from, to.clone().sub(from).divideScalar(length), length);
  }

  return { isInside, staysInside };
}
