import { type Object3D, Ray, Triangle, Vector3 } from "three";
import { readTriangle, triangleCount } from "../../geometry/mesh-triangles.ts";
import { roomMeshes } from "../../geometry/room-meshes.ts";
import type { RoomCutaway } from "../../room-files/room-manifest.ts";
import { isShownFrom } from "../../scene/static-room.ts";
import { physicalMeshes } from "./camera-geometry.ts";
import { worldBox } from "./camera-sight.ts";

const BUDGET_MS = 4;
const BUDGET_TRIANGLES = 96_000;

export interface LightVisibilityRequest {
  root: Object3D;
  eye: Vector3;
  /** The centres of the lights. */
  sources: readonly Vector3[];
  cutaway?: RoomCutaway;
  now?(): number;
}

/**
 * For glows and the like: whether each light is in sight, without building an index. The lights share
 * a small budget, and one whose share runs out counts as hidden.
 */
export function lightSourcesVisible(request: LightVisibilityRequest): boolean[] {
  const { root, eye, sources, cutaway, now = () => performance.now() } = request;
  root.updateWorldMatrix(true, true);
  const shown = roomMeshes(root).filter((mesh) => isShownFrom(mesh, eye, cutaway));
  const meshes = shown.flatMap(physicalMeshes);
  const [triangle, hit] = [new Triangle(), new Vector3()];
  return sources.map((source) => {
    const ray = new Ray(eye, source.clone().sub(eye).normalize());
    const reach = eye.distanceTo(source);
    const deadline = now() + BUDGET_MS / sources.length;
    let left = BUDGET_TRIANGLES / sources.length;
    for (const mesh of meshes.filter((each) => ray.intersectsBox(worldBox(each)))) {
      for (let face = triangleCount(mesh) - 1; face >= 0; face -= 1) {
        left -= 1;
        if (left < 0 || (face % 256 === 0 && now() > deadline)) return false;
        const { a, b, c } = readTriangle(mesh, face, mesh.matrixWorld, triangle);
        if (ray.intersectTriangle(a, b, c, false, hit) && hit.distanceTo(eye) < reach) return false;
      }
    }
    return true;
  });
}
